import { listen, tell } from '../../../page-kit/channels'
import { redraw } from '../../../page-kit/redraw'

listen('picture-convert', async ({ bytes, wish }) => {
  try {
    const { picture, width, height } = await redraw(new Blob([bytes]), wish)
    tell('picture-converted', { width, height, bytes: new Uint8Array(await picture.arrayBuffer()) })
  } catch (error) {
    console.warn('[pictures] not converted:', error)
    tell('picture-converted', null)
  }
})
