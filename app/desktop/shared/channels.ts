import type * as broadcast from '../../broadcast/shared/channels'
import type * as classData from '../../class-data/shared/channels'
import type * as classTools from '../../class-tools/shared/channels'
import type * as connection from '../../connection/shared/channels'
import type * as dashboard from '../../dashboard/shared/channels'
import type * as media from '../../media/shared/channels'
import type * as speech from '../../speech/shared/channels'
import type * as wallpaper from '../../wallpaper/shared/channels'
import type * as widgets from '../../widgets/shared/channels'
import type * as desktop from './desktop-channels'

// Every message channel of the client, joined from its features. A message carries at most one value.
export type Requests = desktop.Requests &
  connection.Requests &
  dashboard.Requests &
  wallpaper.Requests &
  widgets.Requests &
  classData.Requests &
  broadcast.Requests &
  media.Requests &
  speech.Requests
export type Messages = desktop.Messages &
  connection.Messages &
  dashboard.Messages &
  widgets.Messages &
  classData.Messages &
  classTools.Messages &
  broadcast.Messages &
  media.Messages &
  speech.Messages
export type Pushes = desktop.Pushes &
  connection.Pushes &
  dashboard.Pushes &
  widgets.Pushes &
  classData.Pushes &
  classTools.Pushes &
  broadcast.Pushes &
  media.Pushes &
  speech.Pushes
