/*
 * Shows the main process's message boxes and file dialogs as layers drawn with lit-html, and sends
 * back what the user decides. A 'dialog' message makes a record and its layer, 'folder' messages
 * fill in a listing, and each change of either draws the whole template again from the record. An
 * answer only goes out over the line: the layer stays until 'dialogGone' or clearDialogs takes it
 * away.
 */
import { html, render } from 'lit-html'
import { type DialogAnswer, type FileBox, type FolderEntry, type MessageBox, refusal } from '../wire'
import { hear, tell } from './line'
import { heightOf, views, whenWindowsChange } from './windows'

// Message boxes and file dialogs of the main process, above the window they belong to.

interface Shown {
  id: number
  /**
   * Zero when the dialog belongs to no window.
   */
  parent: number
  box: MessageBox | FileBox
  element: HTMLElement
  checked: boolean
  folder: string
  entries: FolderEntry[]
  /**
   * Bare names within `folder`, not paths, so they mean nothing once another folder is shown.
   */
  chosen: string[]
}

const dialogs = new Map<number, Shown>()
const place = document.getElementById('dialogs') as HTMLElement
const signs: Record<string, string> = { question: '?', warning: '!', error: '×', info: 'i' }

hear('dialog', (id, parent, box) => {
  // A screen that has just arrived may hear of a box twice.
  forget(id)
  const element = document.createElement('div')
  element.className = 'dialog-layer'
  element.addEventListener('keydown', ({ key }) => key === 'Escape' && answer(shown, refusal(box)))
  const shown: Shown = { id, parent, box, element, checked: box.kind === 'message' && box.checked, folder: '', entries: [], chosen: [] }
  dialogs.set(id, shown)
  place.append(element)
  draw(shown)
  // Escape is heard on the layer itself, so the focus has to be inside it for the key to arrive.
  element.querySelector<HTMLElement>('[data-default]')?.focus()
})
hear('folder', (id, folder, entries) => {
  const shown = dialogs.get(id)
  // A listing may arrive after its dialog has gone.
  if (!shown) return
  Object.assign(shown, { folder, entries, chosen: [] })
  draw(shown)
})
hear('dialogGone', forget)
whenWindowsChange(() => {
  for (const shown of dialogs.values()) settle(shown)
})

function forget(id: number) {
  dialogs.get(id)?.element.remove()
  dialogs.delete(id)
}
export function clearDialogs() {
  for (const id of [...dialogs.keys()]) forget(id)
}

function answer({ id }: Shown, given: DialogAnswer) {
  tell('answered', id, given)
}

/** Lays a dialog over its window, which waits for it, or over the whole screen when it has no window. */
function settle({ parent, element }: Shown) {
  // The window's inline style is copied as text, units included, so this has to run again whenever
  // windows move or change their order.
  const window = views.get(parent)?.element
  element.style.zIndex = String(parent ? heightOf(parent) + 5 : 99_000)
  const { left, top, width, height } = window?.style ?? { left: '0', top: '0', width: '100vw', height: '100vh' }
  Object.assign(element.style, { left, top, width, height })
}

function draw(shown: Shown) {
  settle(shown)
  render(shown.box.kind === 'message' ? messageBox(shown, shown.box) : fileBox(shown, shown.box), shown.element)
}

function messageBox(shown: Shown, { type, title, message, detail, buttons, defaultId, checkbox }: MessageBox) {
  const choose = (button: number) => answer(shown, { button, checked: shown.checked })
  return html`<div role="alertdialog" class="dialog ${type}" aria-label=${title || message}>
    <h2>${title}</h2>
    <div class="said">${signs[type] ? html`<i>${signs[type]}</i>` : ''}<div><p>${message}</p>${detail ? html`<small>${detail}</small>` : ''}</div></div>
    ${checkbox ? html`<label><input type="checkbox" .checked=${shown.checked} @change=${() => (shown.checked = !shown.checked)}>${checkbox}</label>` : ''}
    <footer>${buttons.map((text, index) => html`<button ?data-default=${index === defaultId} @click=${() => choose(index)}>${text}</button>`)}</footer>
  </div>`
}

/**
 * The handlers below keep `folder` and `chosen` as they were at this drawing; a change to the
 * record reaches them only through another draw.
 */
function fileBox(shown: Shown, { kind, title, name, button, chooseFolders, several }: FileBox) {
  const { folder, entries, chosen } = shown
  // One closing separator is dropped first: '/' and 'a.txt' give '/a.txt', not '//a.txt'.
  const inFolder = (name: string) => `${folder.replace(/[\\/]$/, '')}/${name}`
  // '/work/a' leads up to '/work', and '/work' to an empty string, which becomes '/'.
  const up = folder.replace(/[\\/][^\\/]*$/, '') || '/'
  const browse = (path: string) => tell('browse', shown.id, path)
  const finish = () => {
    const typed = shown.element.querySelector<HTMLInputElement>('input[name=name]')?.value
    // When folders are sought and none is picked, the open folder itself is the answer. With no
    // path at all nothing is sent and the dialog stays.
    const paths = kind === 'save' ? (typed ? [inFolder(typed)] : []) : chosen.length ? chosen.map(inFolder) : chooseFolders ? [folder] : []
    if (paths.length) answer(shown, { paths })
  }
  // When files are sought, one click opens a folder; when folders are sought, it picks the folder,
  // and a double click opens it.
  const choose = (entry: FolderEntry) => {
    if (entry.folder !== chooseFolders) return entry.folder ? browse(inFolder(entry.name)) : pick(entry.name)
    pick(entry.name)
  }
  const pick = (name: string) => {
    // With several allowed, a click toggles: 'a' on ['a', 'b'] leaves ['b']. Otherwise the new
    // name replaces the old.
    shown.chosen = several && !chosen.includes(name) ? [...chosen, name] : several ? chosen.filter((other) => other !== name) : [name]
    const input = shown.element.querySelector<HTMLInputElement>('input[name=name]')
    // Set by hand, because the template's own value for the field stays the same and lit-html
    // skips unchanged values. For the same reason a typed name outlives a redraw.
    if (input) input.value = name
    draw(shown)
  }
  return html`<div role="dialog" class="dialog files" aria-label=${title}>
    <h2>${title}</h2>
    <div class="path"><button @click=${() => browse(up)}>↑</button><span>${folder}</span></div>
    <ul>${entries.map(
      (entry) => html`<li><button class=${chosen.includes(entry.name) ? 'chosen' : ''} @click=${() => choose(entry)}
        @dblclick=${() => entry.folder && browse(inFolder(entry.name))}>${entry.name}${entry.folder ? '/' : ''}</button></li>`,
    )}</ul>
    ${kind === 'save' ? html`<input name="name" aria-label="文件名" value=${name}>` : ''}
    <footer><button @click=${() => answer(shown, refusal(shown.box))}>取消</button><button data-default @click=${finish}>${button}</button></footer>
  </div>`
}
