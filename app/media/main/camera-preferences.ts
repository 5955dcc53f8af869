import { basename } from 'node:path'
import type { Core } from '../../desktop/main/core'
import { localPath } from '../../desktop/main/senders'
import { refuse } from '../../desktop/shared/outcome'
import { cameraPages, cameraUseOf, changePreferences, lockedCameraDevices } from '../shared/camera-preference'

/**
 * Answers pages which camera they are to open. A page is told only its own, since its address tells what it is for; 设置中心 reads
 * and changes all.
 */
export function registerCameraPreferences({ channels, senders, settings }: Pick<Core, 'channels' | 'senders' | 'settings'>): void {
  const unreadable = '无法读取本机摄像头设置'
  channels.answer(
    'get-camera-preference',
    senders.page(...cameraPages),
    (mode, { url }) => {
      const use = cameraUseOf(basename(localPath(url), '.html'), mode ?? new URL(url).searchParams.get('mode'))
      if (!use) refuse(unreadable)
      return settings.get(lockedCameraDevices)[use] ?? null
    },
    unreadable,
  )
  channels.answer('get-camera-preferences', senders.page('settings'), () => settings.get(lockedCameraDevices), '请从设置中心读取摄像头设置')
  channels.answer(
    'save-camera-preferences',
    senders.page('settings'),
    (changes) => {
      const next = changePreferences(settings.get(lockedCameraDevices), changes)
      settings.set(lockedCameraDevices, next)
      return next
    },
    '请从设置中心修改摄像头',
  )
}
