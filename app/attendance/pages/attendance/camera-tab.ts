import { ask } from '../../../page-kit/channels'

/** The page of the camera's roll call is there only while its tab is: whoever leaves it gives the camera back. */
export function createCameraTab(frame: HTMLIFrameElement) {
  const page = ask('get-smart-attendance-page')
  let isShown = false

  return (show: boolean): void => {
    if (show === isShown) return
    isShown = show
    page.then(
      (address) => isShown === show && frame.contentWindow?.location.replace(show ? `${address}?embedded=1` : 'about:blank'),
      (error) => console.error('[attendance]', error),
    )
  }
}
