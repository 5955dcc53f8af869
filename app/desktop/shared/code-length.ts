/** How many digits the codes have that unlock the PC or let people quit. All who make, check or ask for such a code use this number. */
export const CODE_LENGTH = 6
