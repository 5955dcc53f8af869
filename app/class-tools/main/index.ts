/*
 * Sets up the random call and ties it to the rest of the app: a quick action opens its popup, and
 * the end of a login closes it.
 */
import { dialog, screen } from 'electron'
import type { ClassData } from '../../class-data/main'
import type { Connection } from '../../connection/main/connection'
import type { Core } from '../../desktop/main/core'
import { createTrayRandomCall } from './tray-random-call'

/** What a teacher does with the class at hand. */
export function createClassTools(core: Core, { connection, classData }: { connection: Connection; classData: ClassData }): void {
  const { showTrayRandomCallPopup, close } = createTrayRandomCall({ core, connection, classData, screen, dialog })
  // The popup holds the names of the class that was logged in.
  connection.onLogin('left', close)
  core.quickActions.offer({ id: 'random', label: '随机点名', icon: 'dice', trayPlace: 1, run: showTrayRandomCallPopup })
}
