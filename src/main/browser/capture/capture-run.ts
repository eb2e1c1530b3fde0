import { TOOL_TIMEOUT_POLICY } from '../../../shared/tool-timeout-policy.ts';
import { untilAborted } from '../../tool-execution/until-aborted.ts';
import { BrowserActionError } from '../contracts.ts';

/** The one command that taking pictures needs: of a debug session, or of what stands before one. */
export interface CaptureSession {
  send(method: string, params?: object): Promise<any>;
}

/** One picture on its way. No command outlasts it: the page of a hidden window never answers. */
export interface CaptureRun {
  readonly signal: AbortSignal;
  /** From 0 at the start to 1 at the deadline. */
  elapsed(): number;
  send(method: string, params?: object): Promise<any>;
}

export async function runBrowserCapture<T>(
  session: CaptureSession,
  { signal, timeoutMs = TOOL_TIMEOUT_POLICY.browserCaptureMs }: { signal?: AbortSignal; timeoutMs?: number },
  work: (run: CaptureRun) => Promise<T>,
): Promise<T> {
  const start = performance.now();
  const ending = new AbortController();
  const late = () =>
    new BrowserActionError('screenshot-timeout', 'the tab did not return an image within the capture deadline');
  const timer = setTimeout(() => ending.abort(late()), timeoutMs);
  const run = signal ? AbortSignal.any([signal, ending.signal]) : ending.signal;
  try {
    run.throwIfAborted();
    return await work({
      signal: run,
      elapsed: () => (performance.now() - start) / timeoutMs,
      send: (method, params) => untilAborted(run, session.send(method, params)),
    });
  } finally {
    clearTimeout(timer);
    ending.abort(new BrowserActionError('cancelled', 'the capture operation ended'));
  }
}
