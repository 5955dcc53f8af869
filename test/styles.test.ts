import assert from 'node:assert/strict'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { openScreenBrowser } from './screen-browser'

const browser = openScreenBrowser()
after(async () => (await browser).close())

const folder = 'dist/app/renderer'

test('the browser of classroom PCs knows every style of the pages: it drops others without a word', async () => {
  const page = await (await browser).newPage()
  const unknown = new Map<string, string>()
  for (const file of readdirSync(folder).filter((name) => name.endsWith('.css'))) {
    for (const style of await page.evaluate(findUnknown, stylesIn(readFileSync(join(folder, file), 'utf8')))) unknown.set(style, file)
  }
  assert.deepEqual([...unknown], [])
  // This only says something if the browser can tell unknown styles.
  assert.deepEqual(await page.evaluate(findUnknown, stylesIn('p:nobody { color: red; --two: 2wide; width: calc(1px + var(--two)) }')), [
    'p:nobody',
    'width: calc(1px + 2wide)',
  ])
})

interface Styles {
  /** The text before each block: selectors and conditions. */
  heads: string[]
  declarations: [property: string, value: string][]
}

function stylesIn(css: string): Styles {
  const plain = css
    .replace(/\/\*[\s\S]*?\*\//g, '')
    .replace(/url\((?:"[^"]*"|[^)"]*)\)/g, 'url(x)')
    // Not styles, but what a variable may hold.
    .replace(/(@property --[\w-]+)\s*\{[^}]*\}/g, '')
  const heads = [...plain.matchAll(/([^{};]+)\{/g)].map(([, head = '']) => head.trim())
  const declarations = [...plain.matchAll(/([\w-]+):([^{};]+)(?=[;}])/g)].map(
    ([, property = '', value = '']) => [property, value.trim().replace(/\s+/g, ' ')] as [string, string],
  )
  // With a variable in it, a browser takes any value.
  const variables = new Map([...declarations].reverse())
  const filled = (value: string): string =>
    value.replace(/var\((--[\w-]+)\)/g, (whole, name) => (variables.has(name) ? filled(variables.get(name) as string) : whole))
  return {
    heads: [...new Set(heads)].filter((head) => !/^(from|to|[\d.]+%)/.test(head)),
    declarations: declarations.filter(([property]) => !property.startsWith('--')).map(([property, value]) => [property, filled(value)]),
  }
}

/** Runs in the browser. */
function findUnknown({ heads, declarations }: Styles): string[] {
  const sheet = new CSSStyleSheet()
  const isKnown = (head: string) => {
    sheet.replaceSync(`${head} {}`)
    return sheet.cssRules.length === 1
  }
  return [
    ...heads.filter((head) => !isKnown(head)),
    ...declarations.filter(([property, value]) => !CSS.supports(property, value.replace('!important', ''))).map((said) => said.join(': ')),
  ]
}
