import { StringDecoder } from 'node:string_decoder';
import type { Readable } from 'node:stream';
import type { OutputCaptureMeta } from '../../shared/chat-message.ts';
import type { ToolOutputCaptureHandle } from '../sessions/contracts.ts';
import type { OutputCaptureFactory } from '../tool-execution/contracts.ts';
import { type CwdProbeMarkers, ShellCwdProbeFilter } from './cwd-probe.ts';
import type { CommandObservation, ObservedOutcome } from './observation.ts';
import { cutText, formatShellOutput, MAX_OUTPUT_CHARS, type ShellExit } from './output-text.ts';
import { createShellProgressWriter, type ProgressSink, type ProgressWriter } from './progress-writer.ts';

export interface CollectorOptions {
  readonly captureFactory?: OutputCaptureFactory;
  readonly cwdProbe?: CwdProbeMarkers;
  readonly progress?: ProgressSink;
  /** The command may be moved to the background, and takes along what it has printed. */
  readonly retainForHandoff?: boolean;
  readonly observation?: CommandObservation;
}

type Stream = 'stdout' | 'stderr';
const decoders = () => ({ stdout: new StringDecoder('utf8'), stderr: new StringDecoder('utf8') });

/** Enough for the characters that are shown, whatever they are. */
const HEAD_BYTES = 4 * MAX_OUTPUT_CHARS;
/** Errors stand at the end. */
const TAIL_BYTES = 8 * 1024;

/** Leads the output of one command to everybody who wants it. */
export class ShellOutputCollector {
  readonly #pipes: readonly Readable[];
  readonly #options: CollectorOptions;
  readonly #head = Buffer.alloc(HEAD_BYTES);
  readonly #probe: ShellCwdProbeFilter | undefined;
  readonly #progress: ProgressWriter | undefined;
  readonly #handoffDecoders = decoders();
  readonly #observationDecoders = decoders();
  #headLength = 0;
  #tail = Buffer.alloc(0);
  #omitted = 0;
  #capture: ToolOutputCaptureHandle | undefined;
  #isPaused = false;
  #isFinished = false;
  #isObserved = true;
  #retained = '';
  #isRetainedCut = false;
  #handoff: ((text: string) => void) | undefined;

  constructor(pipes: readonly Readable[], options: CollectorOptions) {
    this.#pipes = pipes;
    this.#options = options;
    this.#probe = options.cwdProbe && new ShellCwdProbeFilter(options.cwdProbe);
    this.#progress = options.progress && createShellProgressWriter(options.progress);
  }

  collect(bytes: Buffer): void {
    this.#accept('stdout', bytes);
  }

  collectStderr(bytes: Buffer): void {
    this.#accept('stderr', this.#probe?.push(bytes) ?? bytes);
  }

  get reportedCwd(): string | undefined {
    return this.#probe?.reportedCwd;
  }

  async finish(interrupted: boolean): Promise<{ outputArtifact?: OutputCaptureMeta }> {
    if (!this.#isFinished && !this.#handoff) this.#accept('stderr', this.#probe?.flush() ?? Buffer.alloc(0));
    this.#progress?.close();
    this.#isFinished = true;
    const outputArtifact = await this.#capture?.finish(interrupted);
    return outputArtifact ? { outputArtifact } : {};
  }

  abandonCapture(): void {
    this.#capture?.abandon();
  }

  handoffSnapshot(): { output: string; truncated: boolean } {
    return { output: this.#retained, truncated: this.#isRetainedCut };
  }

  handOffOutput(sink: (text: string) => void): void {
    this.#handoff = sink;
  }

  /** The command that was moved has ended. */
  finishBackground(): void {
    this.#accept('stderr', this.#probe?.flush() ?? Buffer.alloc(0));
    this.#handoff?.(this.#handoffDecoders.stdout.end() + this.#handoffDecoders.stderr.end());
    this.#handoff = undefined;
  }

  finishObservation(exitCode: number | null, outcome?: ObservedOutcome): void {
    if (!this.#isObserved) return;
    this.#isObserved = false;
    const { stdout, stderr } = this.#observationDecoders;
    const { observation } = this.#options;
    observation?.write(stdout.end() + stderr.end());
    observation?.finish(exitCode, outcome);
  }

  format(exit?: ShellExit): string {
    // A character that the end of the buffer cut is left in the decoder.
    const head = new StringDecoder('utf8').write(this.#head.subarray(0, this.#headLength));
    const shown = cutText(head, MAX_OUTPUT_CHARS);
    const hidden = Buffer.byteLength(head.slice(shown.length));
    if (hidden + this.#omitted === 0) return formatShellOutput({ head }, exit);
    const all = Buffer.concat([Buffer.from(head.slice(shown.length)), this.#tail]);
    const tail = all.subarray(Math.max(0, all.length - TAIL_BYTES));
    const from = tail.findIndex((byte) => (byte & 0xc0) !== 0x80); // not within a character
    const omittedBytes = hidden + this.#omitted - tail.length;
    if (omittedBytes <= 0) return formatShellOutput({ head: shown + all.toString('utf8') }, exit);
    return formatShellOutput({ head: shown, tail: tail.toString('utf8', from), omittedBytes }, exit);
  }

  #accept(stream: Stream, bytes: Buffer): void {
    if (bytes.length === 0) return;
    if (this.#isObserved) this.#options.observation?.write(this.#observationDecoders[stream].write(bytes));
    if (this.#handoff) return this.#handoff(this.#handoffDecoders[stream].write(bytes));
    if (this.#isFinished) return;
    this.#progress?.write(stream, bytes);
    if (this.#options.retainForHandoff) this.#retain(this.#handoffDecoders[stream].write(bytes));
    this.#keep(bytes);
    const stored = bytes.copy(this.#head, this.#headLength);
    this.#headLength += stored;
    const rest = bytes.subarray(stored);
    if (rest.length === 0) return;
    this.#omitted += rest.length;
    const tail = Buffer.concat([this.#tail, rest]);
    this.#tail = Buffer.copyBytesFrom(tail, Math.max(0, tail.length - TAIL_BYTES));
  }

  /** Long output goes to a file, from its first byte on. */
  #keep(bytes: Buffer): void {
    if (!this.#capture && this.#headLength + bytes.length > MAX_OUTPUT_CHARS) {
      this.#capture = this.#options.captureFactory?.();
      if (this.#headLength > 0) this.#capture?.append(this.#head.subarray(0, this.#headLength));
    }
    const capture = this.#capture;
    if (!capture || capture.append(bytes) || this.#isPaused) return;
    this.#isPaused = true;
    for (const pipe of this.#pipes) pipe.pause();
    void capture.waitForDrain().then(() => {
      this.#isPaused = false;
      for (const pipe of this.#pipes) pipe.resume();
    });
  }

  #retain(text: string): void {
    const kept = cutText(text, MAX_OUTPUT_CHARS - this.#retained.length);
    if (this.#isRetainedCut) return;
    this.#retained += kept;
    this.#isRetainedCut = kept.length < text.length;
  }
}
