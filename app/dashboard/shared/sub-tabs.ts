/** What a tool has at the foot of the main window instead of its area's entries. */
export type SubTabs = { label: string; tabs: { id: string; label: string; selected: boolean }[] }
