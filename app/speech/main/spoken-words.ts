/** With the word that mostly stands before it, and without the comma behind it, at which the voice pauses. */
const WEB_ADDRESS = /(?:网址[:：]?\s*)?(?:https?:\/\/|www\.)[^\s"<>\u0080-\uffff]*[\w/]/gi

/** What a voice is given of a text. It would spell a web address, letter by letter. */
export const spokenWords = (text: string): string =>
  // No program can be handed a text that holds the character which ends texts.
  text.replace(/\0/g, '').replace(WEB_ADDRESS, '网址')
