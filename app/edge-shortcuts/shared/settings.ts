import { setting, switchSetting } from '../../desktop/shared/setting'
import { normalize } from './edge-shortcuts-model'

export const edgeShortcuts = setting('edgeShortcuts', normalize)
/** For whoever only asks whether the handle is in use. */
export const edgeShortcutsEnabled = switchSetting('edgeShortcuts.enabled', true)
