import { ask } from './channels'
import type { Typeset } from './typesetter'

/** Put there by the typesetter's script. */
declare const typesetFormula: Typeset

const LONGEST_FORMULA = 1000
const KEPT_FORMULAS = 128

let findTypesetter = () => ask('get-typesetter-url')
let typesetter: 'not asked for' | 'loading' | 'ready' = 'not asked for'
/** Pages draw the same questions again and again. The oldest formula comes first. */
const typeset = new Map<string, HTMLElement>()

/** For an isolated page, whose bridge has an operation of its own for the channel `get-typesetter-url`. */
export function findTypesetterBy(find: () => Promise<string>): void {
  findTypesetter = find
}

/**
 * Shows a text with the formulas in it, such as `$x^2$`. Until the page has what sets formulas they stand as they were
 * written; draw the texts again at the document's event `desktop-question-math-ready`.
 */
export function renderDesktopQuestionText(element: Element, value: unknown): void {
  const text = String(value ?? '')
  element.textContent = text
  const parts = splitFormulas(text)
  if (!parts.some((part) => typeof part !== 'string')) return
  if (typesetter === 'ready') element.replaceChildren(...parts.map((part) => (typeof part === 'string' ? part : draw(part))))
  else if (typesetter === 'not asked for') void loadTypesetter()
}

interface Formula {
  tex: string
  display: boolean
  /** With what it stood between. */
  source: string
}

const FORMULA = /\\\((.*?)\\\)|\\\[(.*?)\\\]|\$\$(.*?)\$\$|\$([^$\r\n]+)\$/gs

/** A text as what stands between its formulas, and these. */
function splitFormulas(text: string): (string | Formula)[] {
  const parts: (string | Formula)[] = []
  let end = 0
  for (const { 0: source, 1: round, 2: square, 3: double, 4: single, index = 0 } of text.matchAll(FORMULA)) {
    parts.push(text.slice(end, index), {
      tex: round ?? square ?? double ?? single ?? '',
      display: (square ?? double) !== undefined,
      source,
    })
    end = index + source.length
  }
  return [...parts, text.slice(end)].filter((part) => part !== '')
}

function draw({ tex, display, source }: Formula): Node | string {
  if (tex.length > LONGEST_FORMULA) return source
  const key = `${display} ${tex}`
  let drawn = typeset.get(key)
  if (!drawn) {
    try {
      drawn = typesetFormula(tex, display)
    } catch {
      return source
    }
    const [oldest] = typeset.keys()
    if (typeset.size >= KEPT_FORMULAS && oldest !== undefined) typeset.delete(oldest)
    typeset.set(key, drawn)
  }
  return drawn.cloneNode(true)
}

/** Tried once: where it fails, formulas stay as they were written. */
async function loadTypesetter(): Promise<void> {
  typesetter = 'loading'
  try {
    const script = document.createElement('script')
    script.src = await findTypesetter()
    await new Promise((resolve, reject) => {
      script.onload = resolve
      script.onerror = reject
      document.head.append(script)
    })
    if (typeof typesetFormula !== 'function') throw new Error('the script has failed')
  } catch (error) {
    console.warn('[formulas] not typeset:', error)
    return
  }
  typesetter = 'ready'
  document.dispatchEvent(new Event('desktop-question-math-ready', { bubbles: true }))
}
