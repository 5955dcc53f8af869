import { html, nothing, render } from 'lit-html'
import { addCustomTypes, LONGEST_TYPE, readCustomTypes, typeNamed } from '../../shared/violation-types'

const keyOf = (classId: string) => `tavrel_custom_violation_types:${classId || 'default'}`

/** The types of violations that a class has added; this PC keeps them, and a dialog changes them. */
export function createCustomTypes({ added, changed }: { added: (name: string) => void; changed: () => void }) {
  const dialog = document.createElement('dialog')
  dialog.className = 'custom-types'
  dialog.setAttribute('aria-label', '自定义违纪分类')
  document.body.append(dialog)
  let classId = ''
  let list: string[] = []
  let fault = ''

  dialog.onclick = ({ target }) => {
    if (target === dialog) dialog.close()
  }

  function keep(next: string[]) {
    list = next
    try {
      localStorage.setItem(keyOf(classId), JSON.stringify(list))
    } catch (error) {
      console.warn('[violations] own types not kept:', error)
    }
    changed()
  }

  function open() {
    fault = ''
    // Otherwise the field would still hold what was typed last time.
    render(nothing, dialog)
    draw()
    dialog.showModal()
    dialog.querySelector('input')?.focus()
  }

  function add(event: Event) {
    event.preventDefault()
    const entry = dialog.querySelector('input')
    const name = typeNamed(entry?.value)
    if (!name) {
      fault = '请输入自定义违纪分类名称'
      draw()
      return entry?.focus()
    }
    added(name)
    keep(addCustomTypes(list, [name]))
    dialog.close()
  }

  function remove(name: string) {
    keep(list.filter((other) => other !== name))
    draw()
  }

  function draw() {
    render(
      html`
        <header><h2>自定义违纪分类</h2><button type="button" class="window-button" aria-label="关闭" @click=${() => dialog.close()}>×</button></header>
        <form @submit=${add} novalidate>
          <input class="input" autocomplete="off" maxlength=${LONGEST_TYPE} aria-label="分类名称" placeholder="输入分类名称（如：带违禁品）">
          <button class="button">添加并选中</button>
        </form>
        <p class="fault" role="alert" ?hidden=${!fault}>${fault}</p>
        ${
          list.length
            ? html`<h3>已保存的自定义分类</h3>
              <ul>${list.map(
                (name) =>
                  html`<li><span>${name}</span><button type="button" aria-label="删除分类 ${name}" @click=${() => remove(name)}>×</button></li>`,
              )}</ul>`
            : nothing
        }`,
      dialog,
    )
  }

  return {
    get list(): readonly string[] {
      return list
    },
    open,
    /** Says whose types these are now. */
    of(next: string) {
      if (next !== classId && dialog.open) dialog.close()
      classId = next
      try {
        list = readCustomTypes(localStorage.getItem(keyOf(classId)))
      } catch {
        list = []
      }
      changed()
    },
  }
}
