/*
 * Runs an external program as judge: the request goes in on stdin, and the answer is what it
 * prints before it exits with code 0. One promise, ended, takes the first outcome among exit,
 * start failure, overlong output and abort, and later ones have no effect. Whatever the outcome,
 * the child is then killed and the listener removed.
 */
import type { ChildProcess } from 'node:child_process';
import { tmpdir } from 'node:os';
import { forceKillChild, spawnManagedChild } from '../../managed-children/managed-children.ts';
import { buildSafeChildEnv } from '../../shell-analysis/shells/child-environment.ts';
import { answerTooLong, MAX_JUDGE_ANSWER_BYTES } from './judge-answer.ts';
import { JudgeStageError } from './judge.ts';

const MAX_STDERR_BYTES = 16 * 1024;

export interface CommandAnswer {
  readonly stdout: string;
  readonly stderr: string;
}

/** Runs the judge without a shell, outside of any project and without the secrets of the host's own environment. */
export async function runJudgeCommand(
  [program, ...words]: readonly string[],
  environment: readonly string[],
  request: string,
  signal: AbortSignal,
): Promise<CommandAnswer> {
  signal.throwIfAborted();
  const stderr = new Collected(MAX_STDERR_BYTES);
  // Reads stderr at the moment of failure, so the error carries what the judge had printed up to
  // then.
  const failed = (kind: 'unavailable' | 'error' | 'unparseable', message: string) =>
    new JudgeStageError(kind, message, { stderr: stderr.text });
  const ended = Promise.withResolvers<string>();
  let child: ChildProcess;
  try {
    // Outside Windows the child leads a process group of its own, so that processes it started can
    // be killed with it. Only the listed variables are taken from the host's environment.
    child = spawnManagedChild(
      program!,
      words,
      {
        cwd: tmpdir(),
        env: buildSafeChildEnv(Object.fromEntries(environment.map((name) => [name, process.env[name]]))),
        stdio: 'pipe',
        windowsHide: true,
        detached: process.platform !== 'win32',
      },
      { label: 'judge:external', killProcessGroup: process.platform !== 'win32' },
    );
  } catch (error) {
    throw failed('unavailable', `external judge failed to start: ${(error as Error).message}`);
  }
  const onAbort = () => ended.reject(signal.reason as Error);
  signal.addEventListener('abort', onAbort);
  const stdout = new Collected(MAX_JUDGE_ANSWER_BYTES);
  // Overflow is ignored here: the first 16 KiB are enough for diagnosis, and a talkative judge may
  // still answer.
  child.stderr!.on('data', (bytes: Buffer) => stderr.add(bytes));
  child.stdout!.on('data', (bytes: Buffer) => {
    // An answer cut short could be misread, so too much stdout fails the run at once instead of
    // waiting for the exit.
    if (!stdout.add(bytes)) ended.reject(failed('unparseable', answerTooLong().message));
  });
  child.on('error', (error) => ended.reject(failed('unavailable', `external judge failed to start: ${error.message}`)));
  // Waits for close rather than exit, because output may still be in the pipes when the process
  // ends. A child killed by a signal has the code null and counts as an error.
  child.on('close', (code) => {
    if (code === 0) ended.resolve(stdout.text);
    else ended.reject(failed('error', `external judge exited with code ${code}`));
  });
  child.stdin!.on('error', () => undefined); // it may answer without having read everything
  child.stdin!.end(request);
  try {
    return { stdout: await ended.promise, stderr: stderr.text };
  } finally {
    signal.removeEventListener('abort', onAbort);
    void forceKillChild(child, 'the judge is no longer needed');
  }
}

class Collected {
  readonly #max: number;
  readonly #chunks: Buffer[] = [];
  #bytes = 0;

  constructor(max: number) {
    this.#max = max;
  }

  /** False when not everything fitted in. */
  add(bytes: Buffer): boolean {
    const room = this.#max - this.#bytes;
    // With a maximum of 10 bytes and 8 held, a chunk of 5 has room for 2: these are kept and the
    // result is false. Later chunks add nothing.
    const kept = bytes.subarray(0, Math.max(0, room));
    this.#chunks.push(kept);
    this.#bytes += kept.length;
    return bytes.length <= room;
  }

  get text(): string {
    // Decoded only after joining, since a character of several bytes may be split between two
    // chunks.
    return Buffer.concat(this.#chunks).toString('utf8');
  }
}
