import { randomUUID } from 'node:crypto'

interface AttachedFile {
  field: string
  name: string
  type: string
  bytes: Uint8Array
}

/** Values and one file, as the form of a web page sends them. */
export function multipart(values: Readonly<Record<string, string>>, { field, name, type, bytes }: AttachedFile) {
  // It is random, so that nothing in the parts can look like it.
  const boundary = `form-${randomUUID()}`
  const part = (disposition: string) => `--${boundary}\r\nContent-Disposition: form-data; ${disposition}\r\n`
  const body = Buffer.concat([
    ...Object.entries(values).map(([key, value]) => Buffer.from(`${part(`name="${key}"`)}\r\n${value}\r\n`)),
    Buffer.from(`${part(`name="${field}"; filename="${name.replace(/["\r\n]/g, encodeURIComponent)}"`)}Content-Type: ${type}\r\n\r\n`),
    bytes,
    Buffer.from(`\r\n--${boundary}--\r\n`),
  ])
  return { headers: { 'Content-Type': `multipart/form-data; boundary=${boundary}` }, body }
}
