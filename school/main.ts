import { startSchool } from './school'

// Runs the school alone: `npx tsx school/main.ts [port]`.
startSchool({ port: Number(process.argv[2] ?? 0) }).then(
  (school) => {
    console.log(`School server   ${school.origin}`)
    console.log(`Gateway         ${school.gatewayUrl}`)
    console.log(`Teacher's desk  ${school.deskUrl}`)
    for (const { name, passPhrase } of school.classes) console.log(`Pass phrase     ${name} ${passPhrase}`)
    for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => school.stop())
  },
  (error: Error) => {
    console.error(`The school could not start: ${error.message}`)
    process.exitCode = 1
  },
)
