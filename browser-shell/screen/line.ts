import { decode, encode, type MainMessage, type ScreenMessage, type ToMain, type ToScreen } from '../wire'

// The screen's one line to the client.

type Hearers = { [Name in keyof ToScreen]?: ToScreen[Name][] }

const hearers: Hearers = {}
let socket: WebSocket | undefined

export function tell<Name extends keyof ToMain>(name: Name, ...said: Parameters<ToMain[Name]>) {
  if (socket?.readyState === WebSocket.OPEN) socket.send(encode([name, ...said] as unknown as MainMessage))
}

export function hear<Name extends keyof ToScreen>(name: Name, hear: ToScreen[Name]) {
  const known = (hearers[name] ??= []) as ToScreen[Name][]
  known.push(hear)
}

/** Asks the client and stands still until the answer is here, for the few questions that the browser needs answered at once. */
export function askNow(name: string, ...said: unknown[]): unknown {
  const request = new XMLHttpRequest()
  request.open('POST', '/now', false)
  try {
    request.send(encode([name, ...said]))
    return request.status === 200 ? decode(request.responseText) : null
  } catch {
    return null
  }
}

/** Connects, and connects again for as long as this page is open. */
export function keepConnected({ arrived, left, replaced }: { arrived(): void; left(): void; replaced(): void }) {
  const connect = () => {
    const line = new WebSocket(`ws://${location.host}/`)
    socket = line
    line.onopen = arrived
    line.onmessage = ({ data }) => {
      const [name, ...said] = decode(data) as ScreenMessage
      for (const hear of hearers[name] ?? []) (hear as (...said: unknown[]) => void)(...said)
    }
    line.onclose = ({ code }) => {
      if (code === 4001) return replaced()
      left()
      setTimeout(connect, 300)
    }
  }
  connect()
}
