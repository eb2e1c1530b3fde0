// The answer of a request. A payload stands beside "ok"; a failure names its case by a code, and may add what the caller
// needs to recover.
export interface IpcFailure {
  ok: false;
  error: string;
  message?: string;
}
export type IpcResult<Payload extends object = object, Recovery extends object = object> =
  | ({ ok: true } & Payload)
  | (IpcFailure & Partial<Recovery>);

export const UNAUTHORIZED_FRAME_RESULT: IpcFailure = Object.freeze({ ok: false, error: 'unauthorized-frame' });
