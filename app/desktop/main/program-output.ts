/** What a program of the PC said: on a Chinese Windows some speak UTF-8 and some the code page. */
export function convertToUTF8(output: unknown, platform: NodeJS.Platform): string {
  if (!(output instanceof Uint8Array)) return String(output ?? '')
  const text = Buffer.from(output).toString('utf8')
  if (platform !== 'win32' || !text.includes('\uFFFD')) return text
  const chinese = new TextDecoder('gb18030').decode(output)
  return chinese.includes('\uFFFD') ? text : chinese
}
