import { randomUUID } from 'node:crypto'
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { appendFile, mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { type BackgroundFile, createBackgroundFile } from '../../desktop/main/background-file'
import type { Clock } from '../../desktop/main/clock'
import { readJson } from '../../desktop/main/files'
import { assign } from '../../desktop/shared/assign'
import { fields, firstText, list, text } from '../../desktop/shared/read'
import { type ChatMessage, type ChatSummary, NEW_CHAT, readEarlierMessages, titleOf } from '../shared/chat'

export type Chats = ReturnType<typeof createChats>

interface OpenChat {
  summary: ChatSummary
  messages: ChatMessage[]
  file: BackgroundFile
}

const CHAT = 'chat.json'
const PICTURE = /^[\w-]+\.[\w.+-]+$/

/**
 * What was talked about with models on this PC. Each chat has a folder of its own, with its pictures in it; the list is
 * kept beside them, so that nobody has to read them all.
 */
export function createChats({ clock, folder }: { clock: Clock; folder: string }) {
  const opened = new Map<string, OpenChat>()
  let known: ChatSummary[] | undefined
  let current = ''
  /** An answer is written to its own chat only. The list gets its time with the next question, or at the end. */
  let isListBehind = false
  const listFile = createBackgroundFile(join(folder, 'chats.json'), () => JSON.stringify({ current, chats: all() }))
  const folderOf = (id: string) => join(folder, id)

  /** Newest first. */
  function all(): ChatSummary[] {
    known ??= readAll()
    return known
  }

  function readAll(): ChatSummary[] {
    const stored = fields(readJson(join(folder, 'chats.json')))
    current = text(stored.current)
    const summaries = new Map(list(stored.chats).map((chat) => [firstText(chat, 'id'), chat as ChatSummary]))
    return folders()
      .map((id) => summaries.get(id) ?? summaryOf(id, readJson(join(folderOf(id), CHAT))))
      .sort(newestFirst)
  }

  function folders(): string[] {
    try {
      return readdirSync(folder).filter((name) => /^\d+$/.test(name))
    } catch {
      return []
    }
  }

  function summaryOf(id: string, stored: unknown): ChatSummary {
    const createdAt = firstText(stored, 'createdAt') || new Date(Number(id)).toISOString()
    return { id, title: firstText(stored, 'title') || NEW_CHAT, createdAt, updatedAt: firstText(stored, 'updatedAt') || createdAt }
  }

  function open(summary: ChatSummary): OpenChat {
    const path = join(folderOf(summary.id), CHAT)
    const chat: OpenChat = opened.get(summary.id) ?? {
      summary,
      messages: [...(list(fields(readJson(path)).messages) as ChatMessage[])],
      file: createBackgroundFile(path, () => JSON.stringify({ ...chat.summary, messages: chat.messages })),
    }
    opened.set(summary.id, chat)
    return chat
  }

  function find(id: unknown): OpenChat | undefined {
    const summary = all().find((chat) => chat.id === id)
    return summary && open(summary)
  }

  function begin(): OpenChat {
    const chats = all()
    // Two chats that are begun at once must not get the same id.
    const id = String(Math.max(clock.now(), Number(chats[0]?.id ?? 0) + 1))
    const at = new Date(clock.now()).toISOString()
    const chat = open({ id, title: NEW_CHAT, createdAt: at, updatedAt: at })
    chats.unshift(chat.summary)
    current = id
    void chat.file.save()
    void listFile.save()
    return chat
  }

  return {
    all,
    /** The chat in use; there always is one. */
    current(): OpenChat {
      const [newest] = all()
      return find(current) ?? (newest ? open(newest) : begin())
    },
    find,
    begin,
    choose(id: unknown): void {
      if (!find(id) || id === current) return
      current = text(id)
      void listFile.save()
    },

    async delete(id: unknown): Promise<void> {
      const chat = find(id)
      if (!chat) return
      known = all().filter(({ id: other }) => other !== id)
      opened.delete(chat.summary.id)
      if (current === id) current = known[0]?.id ?? ''
      void listFile.save()
      await chat.file.settle()
      await rm(folderOf(chat.summary.id), { recursive: true, force: true })
    },

    /** Does nothing to a chat that was deleted meanwhile. */
    add(id: string, message: ChatMessage): void {
      const chat = find(id)
      if (!chat) return
      chat.messages.push(message)
      assign(chat.summary, { title: titleOf(chat.messages), updatedAt: new Date(clock.now()).toISOString() })
      void chat.file.save()
      if (message.role === 'user') void listFile.save()
      else isListBehind = true
    },

    /** Adds bytes to a picture. Returns its name, by which a question speaks of it and more of its bytes follow. */
    async keepPicture(id: string, { type, name, bytes }: { type: string; name: string; bytes: Uint8Array }): Promise<string> {
      const known = PICTURE.test(name) ? name : pictureName(type)
      await mkdir(folderOf(id), { recursive: true })
      await appendFile(join(folderOf(id), known), bytes)
      return known
    },
    /** Where a chat's own picture lies; undefined for any other name. */
    picturePath: (id: string, name: string): string | undefined => (PICTURE.test(name) ? join(folderOf(id), name) : undefined),

    /** Keeps a chat of an earlier version. False when the disk does not take it; then it can be tried again. */
    async takeOver(stored: unknown): Promise<boolean> {
      const id = firstText(stored, 'id')
      if (!/^\d{1,15}$/.test(id)) return true
      const known = find(id)
      if (known?.messages.length) return known.file.settle()
      mkdirSync(folderOf(id), { recursive: true })
      const messages = readEarlierMessages(fields(stored).messages, (dataUrl) => {
        const [, type = '', content = ''] = /^data:(image\/[\w.+-]+);base64,(.*)$/s.exec(dataUrl) ?? []
        if (!content) return undefined
        const name = pictureName(type)
        writeFileSync(join(folderOf(id), name), Buffer.from(content, 'base64'))
        return name
      })
      const chat = known ?? open(summaryOf(id, stored))
      chat.messages.push(...messages)
      if (!known) all().push(chat.summary)
      all().sort(newestFirst)
      void listFile.save()
      return chat.file.save()
    },

    close(): void {
      if (isListBehind) void listFile.save()
      for (const { file } of opened.values()) file.close()
      listFile.close()
    },
  }
}

const newestFirst = (one: ChatSummary, other: ChatSummary) => Number(other.id) - Number(one.id)

const pictureName = (type: string) => `${randomUUID()}.${type.replace(/^image\//, '').replace(/[^\w.+-]/g, '') || 'png'}`
