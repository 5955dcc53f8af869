/*
 * Stands in for Electron's `dialog`: a request becomes a plain description of a box for the screen
 * to draw, and its promise stays pending until an answer comes. `ask` keeps the pending dialogs in
 * `open`, and whatever ends one runs through its `answer`: the screen's reply, paths from
 * `answerFileDialog`, or the closing of its window. Folder listings are read from the disk here
 * and sent as the screen browses. The map does not depend on the screen, so a new one is told of
 * the open dialogs again.
 */
import { readdirSync, statSync } from 'node:fs'
import { basename, dirname, isAbsolute, join } from 'node:path'
import type * as Electron from 'electron'
import { type DialogAnswer, type FileBox, type FolderEntry, type MessageBox, refusal } from '../wire'
import { app } from './app'
import { type Offered, refuseUnknown } from './offered'
import { afterReady } from './ready'
import { link } from './screen-link'
import { BrowserWindow } from './windows'

interface Open {
  id: number
  parent: number
  box: MessageBox | FileBox
  answer(answer: DialogAnswer): void
}

/**
 * Holds only dialogs still without an answer, in the order in which they opened.
 */
const open = new Map<number, Open>()
/** Answers that a test has given before their dialogs opened. */
const prepared: DialogAnswer[] = []
let nextId = 1

function ask(parent: unknown, box: MessageBox | FileBox): Promise<DialogAnswer> {
  // A prepared answer serves one file dialog, the oldest answer first, and then nothing is drawn.
  // A message box leaves the list untouched.
  const ready = box.kind !== 'message' ? prepared.shift() : undefined
  if (ready) return Promise.resolve(ready)
  return new Promise((resolve) => {
    const id = nextId++
    const window = parent instanceof BrowserWindow && !parent.isDestroyed() ? parent : undefined
    const answer = (given: DialogAnswer) => {
      // Without this, each answered dialog would leave a listener on its window. Once the entry is
      // deleted too, a second reply from the screen under this number finds nothing to answer.
      window?.off('closed', refuse)
      open.delete(id)
      link.tell('dialogGone', id)
      resolve(given)
    }
    // The parent is 0 when none was given, when it is not a `BrowserWindow`, or when it is already
    // destroyed.
    const dialog = { id, parent: window?.id ?? 0, box, answer }
    open.set(id, dialog)
    // A dialog ends with its window, unanswered.
    const refuse = () => answer(refusal(box))
    window?.once('closed', refuse)
    show(dialog)
  })
}

function show({ id, parent, box }: Open) {
  link.tell('dialog', id, parent, box)
  // The listing starts at `box.folder`, which browsing never changes, so a dialog that is shown
  // again on a new screen is back in its first folder.
  if (box.kind !== 'message') link.tell('folder', id, box.folder, entriesOf(box.folder, box))
}

/** A file dialog that is open takes the answer, else the next one. */
export function answerFileDialog(paths: string[]) {
  // A map iterates in the order of insertion, so the file dialog that has waited longest gets the
  // paths.
  const waiting = [...open.values()].find(({ box }) => box.kind !== 'message')
  if (waiting) waiting.answer({ paths })
  else prepared.push({ paths })
}

link.hear('hello', () => {
  for (const dialog of open.values()) show(dialog)
})
link.hear('answered', (id, answer) => open.get(id)?.answer(answer))
link.hear('browse', (id, path) => {
  const box = open.get(id)?.box
  if (box && box.kind !== 'message') link.tell('folder', id, path, entriesOf(path, box))
})

function entriesOf(folder: string, { extensions, chooseFolders }: FileBox): FolderEntry[] {
  try {
    return readdirSync(folder)
      .filter((name) => !name.startsWith('.'))
      .flatMap((name) => {
        // An entry that vanished after the listing counts as no folder instead of throwing. Other
        // failures of `statSync` end in the `catch`, which gives an empty list.
        const isFolder = statSync(join(folder, name), { throwIfNoEntry: false })?.isDirectory() ?? false
        // With the extension `txt`, `A.TXT` fits and `a.md` does not; without extensions every
        // file fits. Folders pass whatever their name, so that one can still walk through them.
        const fits = !extensions.length || extensions.some((extension) => name.toLowerCase().endsWith(`.${extension.toLowerCase()}`))
        return isFolder || (fits && !chooseFolders) ? [{ name, folder: isFolder }] : []
      })
      .sort((one, other) => Number(other.folder) - Number(one.folder) || one.name.localeCompare(other.name, 'zh'))
  } catch {
    return []
  }
}

type WithParent<Options> = [window: Electron.BrowserWindow, options: Options] | [options: Options]
const parted = <Options>(said: WithParent<Options>) => (said.length === 2 ? said : ([null, said[0]] as const))

function fileBox(kind: FileBox['kind'], options: Electron.OpenDialogOptions | Electron.SaveDialogOptions): FileBox {
  const { title, defaultPath = '', buttonLabel, filters = [] } = options
  const properties: string[] = options.properties ?? []
  const isFolder = kind === 'open' && statSync(defaultPath || '.', { throwIfNoEntry: false })?.isDirectory()
  // For saving, `/home/u/a.txt` gives the folder `/home/u` and the name `a.txt`. For opening, an
  // existing absolute folder is entered itself and the name stays empty. A relative or empty path
  // starts in the documents, and a folder that does not exist is replaced by the home folder
  // below.
  const folder = !isAbsolute(defaultPath) ? app.getPath('documents') : isFolder ? defaultPath : dirname(defaultPath)
  return {
    kind,
    title: title ?? (kind === 'open' ? '打开' : '另存为'),
    folder: statSync(folder, { throwIfNoEntry: false }) ? folder : app.getPath('home'),
    name: isFolder ? '' : basename(defaultPath),
    button: buttonLabel ?? (kind === 'open' ? '打开' : '保存'),
    chooseFolders: properties.includes('openDirectory'),
    several: properties.includes('multiSelections'),
    extensions: filters.some(({ extensions }) => extensions.includes('*')) ? [] : filters.flatMap(({ extensions }) => extensions),
  }
}

const offered = {
  async showMessageBox(...said: WithParent<Electron.MessageBoxOptions>): Promise<Electron.MessageBoxReturnValue> {
    const [parent, options] = parted(said)
    const buttons = options.buttons?.length ? options.buttons : ['确定']
    // Without a `cancelId`, the first button that bears a usual word of refusal is taken: `Save`,
    // `Cancel` gives 1. `findIndex` yields -1 when none matches, which `Math.max` lifts to 0.
    const answer = await ask(parent, {
      kind: 'message',
      type: options.type ?? 'none',
      title: options.title ?? '',
      message: options.message,
      detail: options.detail ?? '',
      buttons,
      defaultId: options.defaultId ?? 0,
      cancelId:
        options.cancelId ??
        Math.max(
          0,
          buttons.findIndex((text) => /^(cancel|no|取消|否)$/i.test(text)),
        ),
      checkbox: options.checkboxLabel ?? '',
      checked: options.checkboxChecked ?? false,
    })
    return 'button' in answer ? { response: answer.button, checkboxChecked: answer.checked } : { response: 0, checkboxChecked: false }
  },
  async showOpenDialog(...said: WithParent<Electron.OpenDialogOptions>): Promise<Electron.OpenDialogReturnValue> {
    const [parent, options] = parted(said)
    const answer = await ask(parent, fileBox('open', options))
    const filePaths = 'paths' in answer ? answer.paths : []
    // An answer without paths and one with an empty list both count as cancelled.
    return { canceled: filePaths.length === 0, filePaths }
  },
  async showSaveDialog(...said: WithParent<Electron.SaveDialogOptions>): Promise<Electron.SaveDialogReturnValue> {
    const [parent, options] = parted(said)
    const answer = await ask(parent, fileBox('save', options))
    const filePath = 'paths' in answer ? answer.paths[0] : undefined
    return { canceled: filePath === undefined, filePath }
  },
}

export const dialog = refuseUnknown('dialog', offered satisfies Offered<typeof offered, Electron.Dialog>, () =>
  afterReady('dialog module can only be used after app is ready'),
)
