import { text } from '../../desktop/shared/read'
import { setting } from '../../desktop/shared/setting'

export const autoUpdate = setting('desktopUpdate.autoUpdate', (stored) => stored !== false)
/** Which versions the school's server is to offer this PC. */
export const updateChannel = setting('desktopUpdate.channel', (stored) => text(stored) || 'stable')
