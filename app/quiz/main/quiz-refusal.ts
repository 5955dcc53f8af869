import { Refusal } from '../../desktop/shared/outcome'

/** What a device is told as an HTTP status, and a page in words. */
export class QuizRefusal extends Refusal {
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message)
  }
}

export function refuseWith(status: number, message: string): never {
  throw new QuizRefusal(status, message)
}

/** What a device is told of an error. One that is no refusal is a fault of ours, of which the device learns nothing. */
export function replyOf(error: unknown): { status: number; message: string } {
  if (error instanceof QuizRefusal) return { status: error.status, message: error.message }
  if (error instanceof Refusal) return { status: 400, message: error.message }
  console.error('[quiz]', error)
  return { status: 500, message: '本机接收服务发生错误' }
}
