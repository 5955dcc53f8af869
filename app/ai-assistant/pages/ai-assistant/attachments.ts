import { html, render } from 'lit-html'
import { orThrow } from '../../../desktop/shared/outcome'
import { ask, textForPeople } from '../../../page-kit/channels'
import { showMessage } from '../../../page-kit/dialogs'
import { element } from '../../../page-kit/element'
import { icon } from '../../../page-kit/icons'
import type { AiDocumentAttachment } from '../../shared/chat'

const MAX_IMAGE_ATTACHMENTS = 6

export interface AttachedPicture {
  blob: Blob
  /** The address by which the page shows the picture. */
  url: string
}

const isPicture = ({ type }: { type: string }) => type.startsWith('image/')

/** What goes along with the next question: pictures or a document, never both. */
export function createAttachments({ changed, model }: { changed: () => void; model: () => string }) {
  const strip = element('attached')
  let pictures: readonly AttachedPicture[] = []
  let document: AiDocumentAttachment | undefined
  /** The document under way: its card covers the pictures until somebody adds one more. */
  let uploading = ''
  let newestUpload = 0
  const free = () => MAX_IMAGE_ATTACHMENTS - pictures.length

  function draw(): void {
    const shown = uploading
      ? html`<p class="document"><i class="spinner"></i><span class="one-line">正在上传文档至AI服务器，请稍候... ${uploading}</span>
          <button type="button" title="移除" aria-label="不再上传" @click=${clear}>${icon('close')}</button></p>`
      : pictures.length
        ? pictures.map(
            (picture, index) => html`
            <figure>
              <img src=${picture.url} alt=${`第 ${index + 1} 张图片`} @error=${() => refuse(picture)}>
              <button type="button" title="移除" aria-label=${`移除第 ${index + 1} 张图片`} @click=${() => remove(picture)}>${icon('close')}</button>
            </figure>`,
          )
        : document && documentCard(document)
    strip.hidden = !shown
    render(shown || null, strip)
    changed()
  }

  const documentCard = ({ filename, file_id }: AiDocumentAttachment) => html`
    <div class="document">
      ${icon('paper')}
      <span class="grow"><b class="one-line">${filename}</b><small>上传成功, 会话 ID: ${file_id.slice(0, 10)}...</small></span>
      <button type="button" title="移除" aria-label="移除文档" @click=${clear}>${icon('close')}</button>
    </div>`

  function remove(picture: AttachedPicture): void {
    pictures = pictures.filter((other) => other !== picture)
    URL.revokeObjectURL(picture.url)
    draw()
  }

  /** A file may be called a picture and be none. In a chat it would spoil every later question too. */
  function refuse(picture: AttachedPicture): void {
    if (!pictures.includes(picture)) return
    remove(picture)
    const { name = '' } = picture.blob as Partial<File>
    void showMessage(`文件 ${name} 不是图片格式，已跳过`)
  }

  function clear(): void {
    for (const { url } of pictures) URL.revokeObjectURL(url)
    pictures = []
    document = undefined
    uploading = ''
    newestUpload += 1
    draw()
  }

  function add(...blobs: Blob[]): void {
    if (!blobs.length) return
    uploading = ''
    document = undefined
    const taken = blobs.slice(0, free())
    pictures = [...pictures, ...taken.map((blob) => ({ blob, url: URL.createObjectURL(blob) }))]
    if (taken.length < blobs.length) void showMessage(`最多只能添加 ${MAX_IMAGE_ATTACHMENTS} 张图片。`)
    draw()
  }

  const full = () => showMessage(`最多只能添加 ${MAX_IMAGE_ATTACHMENTS} 张图片，请先删除部分图片。`)

  async function pick(files: readonly File[]): Promise<void> {
    const places = free()
    if (!files.length) return
    if (!places) return full()
    const taken = files.slice(0, places)
    add(...taken.filter(isPicture))
    if (files.length > places) await showMessage(`当前最多还能添加 ${places} 张图片，超出的图片已忽略。`)
    for (const file of taken) if (!isPicture(file)) await showMessage(`文件 ${file.name} 不是图片格式，已跳过`)
  }

  /** Attaches the pictures that somebody pastes. True when there were any. */
  function consumePastedImages(clipboard: DataTransfer | null): boolean {
    const items = [...(clipboard?.items ?? [])].flatMap((item) => (item.kind === 'file' && isPicture(item) ? (item.getAsFile() ?? []) : []))
    const filled = ({ size }: File) => size > 0
    const found = items.some(filled)
      ? items.filter(filled)
      : [...(clipboard?.files ?? [])].filter((file) => isPicture(file) && filled(file))
    if (!found.length) return false
    const places = free()
    if (!places) {
      void full()
      return false
    }
    add(...found.slice(0, places))
    if (found.length > places) void showMessage(`当前最多还能添加 ${places} 张图片，超出的已忽略。`)
    return true
  }

  async function upload(file: File | undefined): Promise<void> {
    if (!file) return
    const own = ++newestUpload
    uploading = file.name
    draw()
    try {
      const { name, type } = file
      const bytes = new Uint8Array(await file.arrayBuffer())
      const uploaded = orThrow(await ask('upload-ai-document', { name, type, bytes, model: model() }))
      if (own !== newestUpload) return
      clear()
      document = uploaded.document
      draw()
    } catch (error) {
      console.warn('[ai-assistant] no document:', error)
      if (own !== newestUpload) return
      clear()
      await showMessage(`文档上传失败: ${textForPeople(error) || '文件没有读出来'}`)
    }
  }

  window.document.addEventListener(
    'paste',
    (event) => {
      if (!consumePastedImages(event.clipboardData)) return
      event.preventDefault()
      event.stopPropagation()
    },
    { capture: true },
  )

  return {
    pick,
    upload,
    /** Attaches a picture that was photographed or cut out of the screen. */
    setAttachmentPreview: (picture: Blob) => add(picture),
    clearAttachmentPreview: clear,
    isEmpty: () => !pictures.length && !document,
    hasPictures: () => pictures.length > 0,
    isUploading: () => uploading !== '',
    /** Hands the attachments over to a question; the pictures' addresses stay good, since the question shows them. */
    take(): { pictures: readonly AttachedPicture[]; document?: AiDocumentAttachment } {
      const taken = { pictures, document }
      pictures = []
      document = undefined
      draw()
      return taken
    },
    /** Attaches again what was taken for a question that could not be asked. */
    giveBack(taken: { pictures: readonly AttachedPicture[]; document?: AiDocumentAttachment }): void {
      add(...taken.pictures.map(({ blob }) => blob))
      document = taken.document
      draw()
    },
  }
}
