/*
 * Prepares a picture from a path or from raw bytes by handing it to a child process and checking
 * the reply. Both entry points build a validated job and pass it to one function that joins the
 * caller's signal with a deadline, waits for a slot, runs the child and gives the slot back. The
 * count of running jobs and the queue belong to the module, so all callers share them. Whatever
 * goes wrong with the child first is kept as the failure and thrown once the child has ended.
 */
import { buildSafeChildEnv } from '../../shell-analysis/shells/child-environment.ts';
import { childScriptPath } from '../../managed-children/child-script.ts';
import { spawnManagedChild, stopManagedChild } from '../../managed-children/managed-children.ts';
import { isRecord } from '../../../shared/is-record.ts';
import {
  type ImagePreparationJob,
  ImagePreparationLimits,
  type ImagePreparationOptions,
  imagePreparationPathJob,
  imagePreparationStdinJob,
  type PreparedImage,
  preparedImage,
} from '../../../shared/image-preparation.ts';
import { TOOL_TIMEOUT_POLICY } from '../../../shared/tool-timeout-policy.ts';

// Pictures from anywhere are decoded in a child process, one at a time. What it answers is checked like anything else that
// comes from outside.

const limits = ImagePreparationLimits;

type ReadScope = Extract<ImagePreparationJob, { scope: object }>['scope'];
type AskedOptions = { [K in keyof ImagePreparationOptions]?: ImagePreparationOptions[K] | undefined };

export const prepareImageFile = async (
  path: string,
  scope: ReadScope,
  options: AskedOptions,
  signal?: AbortSignal,
): Promise<PreparedImage> =>
  prepareImageWithDeadline(imagePreparationPathJob.parse({ path, options, scope }), undefined, signal);

export async function prepareImageBytes(
  bytes: Uint8Array,
  options: AskedOptions,
  signal?: AbortSignal,
): Promise<PreparedImage> {
  // The type holds only at compile time; a caller that passes something else, such as a string, is
  // stopped here.
  if (!(bytes instanceof Uint8Array)) throw new Error('invalid-image: Image input must be raw bytes.');
  if (bytes.length === 0 || bytes.length > limits.maxInputBytes) {
    throw new Error(`image-input-limit: Image source must contain 1-${limits.maxInputBytes} bytes.`);
  }
  // The length travels with the job, so the child can tell whether all the bytes arrived.
  const job = imagePreparationStdinJob.parse({ source: 'stdin', inputBytes: bytes.length, options });
  return prepareImageWithDeadline(job, bytes, signal);
}

const cancelled = () => new Error('image-cancelled: Image preparation was cancelled.');

/** The time covers the wait for a place, too. */
async function prepareImageWithDeadline(
  job: ImagePreparationJob,
  bytes: Uint8Array | undefined,
  signal: AbortSignal | undefined,
): Promise<PreparedImage> {
  // Cancelling and running out of time end in the same signal. Only the first abort sets its
  // reason, so the error names what came first.
  const controller = new AbortController();
  const onAbort = () => controller.abort(cancelled());
  // A signal that has already fired does not fire again for a new listener, so this case is
  // handled by hand.
  if (signal?.aborted) onAbort();
  signal?.addEventListener('abort', onAbort, { once: true });
  const timer = setTimeout(() => {
    const advice = 'Image preparation exceeded its total deadline. Try a smaller source image.';
    controller.abort(new Error(`image-processing-timeout: ${advice}`));
  }, TOOL_TIMEOUT_POLICY.imagePreparationMs);
  try {
    const release = await acquireImageSlot(controller.signal);
    try {
      // The `await` holds the slot until the child has ended; a bare `return` would release it at
      // once.
      return await runImagePreparationChild(job, bytes, controller.signal);
    } finally {
      release();
    }
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', onAbort);
  }
}

let running = 0;
const waiting: (() => void)[] = [];

/** The place of a finished picture goes to the one that has waited longest. */
export async function acquireImageSlot(signal: AbortSignal): Promise<() => void> {
  signal.throwIfAborted();
  // With someone waiting, the place changes hands and `running` stays as it is; it drops only when
  // the queue is empty. Newcomers therefore cannot slip in ahead of the queue. Call it once per
  // slot: a second call would hand out a place that does not exist.
  const release = () => {
    const next = waiting.shift();
    if (next) next();
    else running -= 1;
  };
  if (running < limits.concurrentJobs) {
    running += 1;
    return release;
  }
  if (waiting.length >= limits.queuedJobs) {
    throw new Error('image-busy: Image preparation queue is full. Retry after the current image calls finish.');
  }
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  waiting.push(resolve);
  const onAbort = () => {
    const place = waiting.indexOf(resolve);
    if (place === -1) return; // it has its place already, and will see the signal itself
    // Leaving the queue matters as much as the error: a release would otherwise give the place to
    // a caller that is gone, and nobody would give it back.
    waiting.splice(place, 1);
    reject(signal.reason as Error);
  };
  signal.addEventListener('abort', onAbort, { once: true });
  try {
    await promise;
  } finally {
    signal.removeEventListener('abort', onAbort);
  }
  return release;
}

const unavailable = (reason: string) => new Error(`image-processing-unavailable: ${reason}`);

async function runImagePreparationChild(
  job: ImagePreparationJob,
  bytes: Uint8Array | undefined,
  signal: AbortSignal,
): Promise<PreparedImage> {
  // Catches an abort that arrived just as the slot was handed over; the caller's `finally` then
  // releases it.
  signal.throwIfAborted();
  const script = childScriptPath('image-preparation-child', import.meta.url);
  const child = spawnManagedChild(
    process.execPath,
    ['--disable-warning=ExperimentalWarning', script, JSON.stringify(job)],
    {
      // Where the user's secrets lie depends on the home.
      env: buildSafeChildEnv({ QOR_HOME: process.env.QOR_HOME }),
      stdio: [bytes ? 'pipe' : 'ignore', 'pipe', 'pipe'],
      windowsHide: true,
    },
    { label: 'image-preparation' },
  );
  const ended = Promise.withResolvers<number | null>();
  let failure: Error | undefined;
  let stopping: Promise<void> | undefined;
  // The first error wins and the child is stopped once. After a cancellation, a broken pipe that
  // follows from it does not replace the reason.
  const stop = (error: Error) => {
    failure ??= error;
    stopping ??= stopManagedChild(child, 'image-preparation-stop');
  };
  const onAbort = () => stop(signal.reason instanceof Error ? signal.reason : cancelled());
  signal.addEventListener('abort', onAbort, { once: true });
  // `close` comes after the output streams have ended, so the answer is complete by then; `exit`
  // can come earlier.
  child.once('close', (code) => ended.resolve(code));
  // Without a process id the child did not start, and waiting for `close` could last for ever, so
  // the wait ends here. A child that did start is stopped instead.
  child.once('error', (error) => {
    failure ??= unavailable(error.message);
    if (child.pid === undefined) ended.resolve(null);
    else stop(failure);
  });

  // Base64 takes four characters for every three bytes: 1000 bytes need 4 × 334 = 1336, plus room
  // for the other fields.
  const budget = 4 * Math.ceil(job.options.maxBytes / 3) + limits.maxResponseMetadataBytes;
  const answer: Buffer[] = [];
  let length = 0;
  child.stdout!.on('data', (chunk: Buffer) => {
    length += chunk.length;
    if (length <= budget) answer.push(chunk);
    else stop(new Error('image-response-limit: Decoder response exceeds its byte budget.'));
  });
  // Unread error output would fill its pipe and could block the child.
  child.stderr!.resume();
  if (bytes) {
    // Without a listener, a child that ends before reading all its input would raise an unhandled
    // error in this process.
    child.stdin!.on('error', (error) => stop(unavailable(`Failed to deliver image bytes: ${error.message}`)));
    child.stdin!.end(bytes);
  }

  try {
    const code = await ended.promise;
    // The slot is released after this function returns, so a child being stopped is waited for
    // first. Otherwise the next one could start beside it.
    await stopping;
    if (failure) throw failure;
    return readAnswer(Buffer.concat(answer).toString('utf8'), code, job);
  } finally {
    signal.removeEventListener('abort', onAbort);
  }
}

function readAnswer(text: string, exitCode: number | null, job: ImagePreparationJob): PreparedImage {
  if (text === '') {
    const advice = 'Repair the installed image runtime before retrying.';
    throw unavailable(`Decoder exited without a response (exit ${exitCode}). ${advice}`);
  }
  const answer: unknown = JSON.parse(text);
  if (!isRecord(answer) || !('ok' in answer)) throw new Error('Malformed decoder response');
  // The child's own error comes before the exit code, because it says more about what went wrong.
  if (answer['ok'] === false && typeof answer['error'] === 'string') throw new Error(answer['error']);
  if (exitCode !== 0 || answer['ok'] !== true || !answer['image'])
    throw new Error('Decoder exited without a valid image');
  const image = preparedImage.parse(answer['image']);
  const bytes = Buffer.from(image.data, 'base64');
  const { maxBytes, maxDimension } = job.options;
  // The reply is measured again instead of taking its numbers on their word. Decoding base64 skips
  // characters that do not belong, so encoding the bytes again and comparing shows whether the
  // text was well formed. The input length can be compared only for raw bytes, since a job with a
  // path does not carry one.
  const isWithinLimits =
    bytes.length === image.bytes &&
    image.bytes <= maxBytes &&
    bytes.toString('base64') === image.data &&
    Math.max(image.width, image.height) <= maxDimension &&
    (!('inputBytes' in job) || job.inputBytes === image.inputBytes) &&
    image.originalWidth * image.originalHeight <= limits.maxInputPixels;
  if (!isWithinLimits) throw new Error('Decoder result violates the image preparation limits');
  return image;
}
