import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Features, Ground } from './ground'

type Create = (ground: Ground) => Features[keyof Features]

/**
 * Joins every feature that has a file in `features/`: `exit-approval.ts` exports the function `exitApproval`.
 * A feature that another one takes from the ground comes up before it.
 */
export function joinFeatures(base: Omit<Ground, keyof Features>): Features {
  const ground = { ...base } as Ground
  const features = {} as Record<string, unknown>
  const names = readdirSync(join(__dirname, 'features'))
    .filter((file) => /^[\w-]+\.ts$/.test(file))
    .map((file) => file.slice(0, -3))

  for (const file of names) {
    const name = file.replace(/-(\w)/g, (_, letter: string) => letter.toUpperCase())
    let state: 'waiting' | 'coming' | 'here' = 'waiting'
    Object.defineProperty(ground, name, {
      get() {
        if (state === 'coming')
          throw new Error(`The school's feature ${name} needs one that needs it: take it from the ground only when it is used`)
        if (state === 'waiting') {
          state = 'coming'
          const create = (require(`./features/${file}.ts`) as Record<string, Create | undefined>)[name]
          if (!create) throw new Error(`school/features/${file}.ts must export the function ${name}`)
          features[name] = create(ground)
          state = 'here'
        }
        return features[name]
      },
    })
  }
  for (const name of Object.getOwnPropertyNames(ground)) void ground[name as keyof Ground]
  return features as unknown as Features
}
