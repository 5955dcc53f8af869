/** What `act` answers. Where it throws, as on a full disk, people get the message instead. */
export function unlessItFails<Answer>(message: string, act: () => Answer): Answer | { success: false; message: string } {
  try {
    return act()
  } catch (error) {
    console.error(message, error)
    return { success: false, message }
  }
}
