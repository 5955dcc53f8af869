// The least that a receiver of answers could take: a server that puts each on the disk, and then says so.
const { mkdtempSync } = require('node:fs')
const { open } = require('node:fs/promises')
const { createServer } = require('node:http')
const { tmpdir } = require('node:os')
const { join } = require('node:path')

async function main() {
  const file = await open(join(mkdtempSync(join(tmpdir(), 'bare-')), 'answers'), 'a')
  let waiting = ''
  let next
  let last = Promise.resolve()
  const write = async () => {
    next = undefined
    const lines = waiting
    waiting = ''
    await file.writeFile(lines)
    await file.datasync()
  }
  const keep = (line) => {
    waiting += `${line}\n`
    next ??= last.then(write)
    last = next
    return next
  }
  const server = createServer((request, response) => {
    let body = ''
    request.on('data', (chunk) => {
      body += chunk
    })
    request.on('end', async () => {
      const { answer } = JSON.parse(body)
      if (answer) await keep(body)
      response.end(JSON.stringify({ success: true }))
    })
  })
  server.listen(0, '127.0.0.1', () => process.send(server.address().port))
}
void main()
