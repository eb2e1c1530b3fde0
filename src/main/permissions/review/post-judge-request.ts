/*
 * Sends one JSON body to an external judge and returns the answer as text of limited size.
 * Failures on the way become a `JudgeStageError`, while an abort surfaces as the signal's own
 * reason.
 */
import { errorMessageOf } from '../../../shared/error-message.ts';
import type { HostFetch } from '../../composition/host-services.ts';
import { answerTooLong, MAX_JUDGE_ANSWER_BYTES } from './judge-answer.ts';
import { JudgeStageError } from './judge.ts';

/** A judge that leads on to another address is not the one that the user named. */
export async function postJudgeRequest(
  fetch: HostFetch,
  url: string,
  body: string,
  signal: AbortSignal,
): Promise<string> {
  const failed = (kind: 'unavailable' | 'error', what: string) => (error: unknown) => {
    // Comes first, so that a cancelled request isn't put down to the judge as a failure.
    signal.throwIfAborted();
    throw new JudgeStageError(kind, `${what}: ${errorMessageOf(error)}`);
  };
  const headers = { 'content-type': 'application/json' };
  const response = await fetch(url, { method: 'POST', headers, body, redirect: 'error', signal }).catch(
    failed('unavailable', 'external judge unreachable'),
  );
  if (!response.ok) {
    // Nobody will read this body, and trouble in discarding it must not hide the HTTP status.
    await response.body?.cancel().catch(() => undefined);
    throw new JudgeStageError('error', `external judge HTTP ${response.status}`);
  }
  return readBounded(response).catch((error: unknown) => {
    if (error instanceof JudgeStageError) throw error;
    return failed('error', 'external judge response stream failed')(error);
  });
}

async function readBounded(response: Response): Promise<string> {
  const chunks: Uint8Array[] = [];
  let bytes = 0;
  // Leaving the loop cancels what is still to come.
  for await (const chunk of response.body ?? []) {
    bytes += chunk.length;
    if (bytes > MAX_JUDGE_ANSWER_BYTES) throw answerTooLong();
    chunks.push(chunk);
  }
  // Decoded in one piece, since a character of several bytes may be split between two chunks.
  return Buffer.concat(chunks).toString('utf8');
}
