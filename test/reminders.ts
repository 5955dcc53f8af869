import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Room } from './room'

/** Waits until the PC has the school's reminders on its disk, one with this title among them. */
export async function remindersKept({ userData }: Room, title: string): Promise<void> {
  const folder = join(userData, 'local-recurring')
  const isKept = () =>
    existsSync(folder) &&
    readdirSync(folder).some((name) => name.endsWith('.rules') && readFileSync(join(folder, name), 'utf8').includes(title))
  while (!isKept()) await wait(50)
}
