/** How many digits a code has that somebody types to unlock the PC or to leave: whoever makes one and whoever takes it agree. */
export const CODE_LENGTH = 6
