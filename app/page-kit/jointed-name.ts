import { html } from 'lit-html'
import { nameLines } from './name-width'

/** A name that breaks at its joint alone, and only if it does not fit. Goes with `word-break: keep-all`. */
export const jointedName = (name: string) => nameLines(name).map((part, index) => (index ? html`<wbr>${part}` : part))
