import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'

/** One way to run the counting program: as a program of its own, or as a script that a Python runs. */
export interface Runner {
  type: 'exe' | 'bundled-python' | 'python'
  command: string
  args: readonly string[]
}

export interface CountingProgramPlace {
  platform: NodeJS.Platform
  environment: NodeJS.ProcessEnv
  homeFolder: string
  appFolder: string
  /** Where the installer puts what is too large for the program's own folder. */
  resourcesFolder: string | undefined
}

/** Without this script nothing runs: a build either has all of the program or nothing. */
const WORKER_SCRIPT = ['ai-worker', 'person_count_worker.py']

/** The models with which the program finds people. */
export const models = {
  seats: 'smart_attendance_people_1280x640.onnx',
  person: 'yolov8m_person.onnx',
  headFused: 'yolov11_phd_s.onnx',
  fallback: 'yolox_nano.onnx',
} as const

export type Model = keyof typeof models

/** Where the program, its models and the seats of known classes lie. Any of them may be missing. */
export function createCountingProgram({ platform, environment, homeFolder, appFolder, resourcesFolder }: CountingProgramPlace) {
  /**
   * Finds a file that belongs to the counting program; undefined if there is none. In a finished build, the client's own folder is an
   * archive, from which nothing can be run.
   */
  const find = (...path: string[]) =>
    [resourcesFolder, appFolder].flatMap((folder) => (folder ? join(folder, ...path) : [])).find((file) => existsSync(file))
  const findModel = (model: Model) => find('models', models[model])

  return {
    script: () => find(...WORKER_SCRIPT),
    findModel,
    /** The model that `detectorMode` asks for, or the next best. */
    chooseModel(detectorMode: string): Model {
      const choices: Model[] = [
        ...(detectorMode === 'p2pnet' ? (['seats'] as const) : []),
        ...(detectorMode === 'head-fused' ? (['headFused'] as const) : []),
        'person',
        'headFused',
      ]
      return choices.find(findModel) ?? 'fallback'
    },
    /** The class id comes from elsewhere, and must not lead to any other file. */
    seatLayoutOf: (classId: string) => find('models', 'seat-layouts', `${/^[\w-]+$/.test(classId) ? classId : 'default'}.json`),

    /** The ways to run the program, best first. Whether there is a Python shows when it is tried. */
    runners(script: string): Runner[] {
      const isWindows = platform === 'win32'
      const named = (...names: string[]) => names.map((name) => environment[name]?.trim()).find(Boolean)
      const python = (command: string, ...args: string[]): Runner => ({ type: 'python', command, args: [...args, script] })
      const own = named('LOCAL_AI_PYTHON', 'SMART_ATTENDANCE_PYTHON')
      const programs = isWindows
        ? [named('LOCAL_AI_WORKER', 'SMART_ATTENDANCE_WORKER'), find('ai-runtime', 'person_count_worker', 'person_count_worker.exe')]
        : []
      const bundled = platform === 'linux' && find('ai-runtime', 'python', 'bin', 'python3.10')
      return [
        ...programs.flatMap((command): Runner[] => (command && existsSync(command) ? [{ type: 'exe', command, args: [] }] : [])),
        ...(bundled ? [{ type: 'bundled-python' as const, command: bundled, args: [script] }] : []),
        ...(own ? [python(own)] : []),
        ...(isWindows
          ? [
              python(join(homeFolder, 'AppData', 'Local', 'Programs', 'Python', 'Python312', 'python.exe')),
              python('py', '-3'),
              python('python'),
            ]
          : [python('python3'), python('python')]),
      ]
    },
  }
}

/** Says how the program was run, for whoever has to find out why it counts as it does. */
export const describeRunner = ({ type, command }: Runner) => ({
  worker: type === 'exe' ? basename(command) : WORKER_SCRIPT.at(-1),
  runtimeType: type,
  runner: command,
  ...(type === 'python' && { python: command }),
})
