#!/usr/bin/env node
// Stands in for any program of the PC: tells whoever plays the PC how it was started and what it hears, and says what it is answered.
const { readFileSync } = require('node:fs')
const { connect } = require('node:net')
const { basename, dirname, join } = require('node:path')
const { createInterface } = require('node:readline')

const [, path = '', ...args] = process.argv
const line = connect(Number(readFileSync(join(dirname(path), 'port'), 'utf8')), '127.0.0.1')
const tell = (message) => line.write(`${JSON.stringify(message)}\n`)

tell({ pid: process.pid, program: basename(path), args, environment: process.env })
process.stdin.setEncoding('utf8')
process.stdin.on('data', (input) => tell({ input }))
process.stdin.on('end', () => tell({ inputEnded: true }))

createInterface(line).on('line', (said) => {
  const { output = '', errors = '', code } = JSON.parse(said)
  process.stdout.write(output)
  process.stderr.write(errors)
  if (code !== undefined) process.exit(code)
})
line.on('error', ({ message }) => {
  console.error(`Nobody plays this PC any more: ${message}`)
  process.exit(1)
})
