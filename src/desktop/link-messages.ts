// What passes between a bridge and the main process, on the binding and back.
export type FromPage =
  | ['invoke', id: number, channel: string, args: unknown[]]
  | ['send', channel: string, args: unknown[]]
  | ['paths', id: number, files: number, count: number]
  | ['window', news: WindowNews];

export type ToPage =
  | ['event', channel: string, args: unknown[]]
  | ['answer', id: number, value: unknown]
  | ['failed', id: number, message: string];

export type WindowNews = { kind: 'state'; focused: boolean; visible: boolean } | { kind: 'open'; url: string };
