/*
 * Declares the setting edgeShortcuts with normalize, which makes any input a full record.
 */
import { setting } from '../../desktop/shared/setting'
import { normalize } from './edge-shortcuts-model'

export const edgeShortcuts = setting('edgeShortcuts', normalize)
