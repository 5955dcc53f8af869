import { draw } from './state'

export const dialogNamed = (id: string) => document.getElementById(id) as HTMLDialogElement | null

/** Shows how papers are collected, and whose the next one is, as it stands now. */
export function openSettings(): void {
  draw()
  dialogNamed('stand-settings')?.showModal()
}
