import { readFileSync, writeFileSync } from 'node:fs'
import { openScreenBrowser } from '../test/screen-browser'

// Draws the logo's pictures anew after app/assets/logo.svg has changed: npx tsx scripts/draw-logo.ts

const logo = `data:image/svg+xml;base64,${readFileSync('app/assets/logo.svg', 'base64')}`

async function drawLogo() {
  const browser = await openScreenBrowser()
  const page = await browser.newPage()
  const draw = async (size: number) => {
    await page.setViewportSize({ width: size, height: size })
    await page.setContent(`<body style="margin:0"><img src="${logo}" width="${size}" height="${size}" style="display:block">`)
    return page.screenshot({ omitBackground: true })
  }
  const pictures: Picture[] = []
  for (const size of [16, 20, 24, 32, 48, 64, 256]) pictures.push({ size, png: await draw(size) })
  writeFileSync('app/assets/logo-rounded.ico', iconFile(pictures))
  writeFileSync('app/assets/logo-rounded.png', await draw(256))
  await browser.close()
}

type Picture = { size: number; png: Buffer }

/** Windows' icon format: a head, sixteen bytes on each picture, then the pictures. */
function iconFile(pictures: Picture[]) {
  const head = Buffer.alloc(6 + 16 * pictures.length)
  head.writeUInt16LE(1, 2)
  head.writeUInt16LE(pictures.length, 4)
  let offset = head.length
  pictures.forEach(({ size, png }, index) => {
    const entry = 6 + 16 * index
    head.writeUInt8(size % 256, entry)
    head.writeUInt8(size % 256, entry + 1)
    head.writeUInt16LE(1, entry + 4)
    head.writeUInt16LE(32, entry + 6)
    head.writeUInt32LE(png.length, entry + 8)
    head.writeUInt32LE(offset, entry + 12)
    offset += png.length
  })
  return Buffer.concat([head, ...pictures.map(({ png }) => png)])
}

void drawLogo()
