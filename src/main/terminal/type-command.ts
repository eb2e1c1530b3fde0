// Types an approved command into a live shell as a user would. Somebody else may be using that shell, so each step is
// proven: the shell is alone, idle and in the right folder, its line is empty, it then holds exactly the approved text,
// and only then Enter is pressed.
import {
  isRemoteControllerBoundToSession,
  refreshRemoteControllerBoundToSession,
} from '../../shared/remote-controller.ts';
import { currentToolInvocation } from '../tool-execution/invocation-context.ts';
import type { EditLineReport, PromptState, TerminalBlockTracker } from './block-tracker.ts';
import { MAX_AGENT_COMMAND_CHARS, unprintableReason } from './command-line/check-command-line.ts';
import { PROMPT_STATE_TEXT } from './prompt-state-text.ts';
import { EDIT_LINE_KEYS } from './shell-integration.ts';
import type { ShellVerdict, VerifyOptions } from './shell-verdict.ts';
import { isSameFolder } from './terminal-cwd.ts';
import { settled } from './waits.ts';

/**
 * Covers the whole search for a fresh prompt, with its repeated keys and the closing silence, not
 * one attempt.
 */
export const FRESH_PROMPT_WINDOW_MS = 3000;
/**
 * Serves both as the longest wait for a prompt after one key and as the silence that must follow
 * when several keys were needed.
 */
const QUIET_WINDOW_MS = 250;
const EDIT_LINE_REPORT_WAIT_MS = 1500;
const CTRL_C = '\x03';

export type TypingRefusalReason =
  | Exclude<PromptState, 'ready'>
  | Exclude<ShellVerdict, { ok: true }>['reason']
  | 'aborted'
  | 'no-terminal'
  | 'edit-line-mismatch'
  | 'effect-refused'
  | 'no-fresh-prompt';

export interface TypingRefusal {
  readonly ok: false;
  readonly reason: TypingRefusalReason;
  readonly message: string;
}

export type TypingResult = { readonly ok: true; readonly firstBlockId: number } | TypingRefusal;

export interface TypingOptions {
  readonly signal?: AbortSignal;
  readonly blocks: TerminalBlockTracker | undefined;
  /** The terminal is there, and the caller may still type into it. */
  readonly isLive: () => boolean;
  /**
   * Reached through `#write`, which looks at the remote controller first.
   */
  readonly write: (text: string) => void;
  /**
   * May answer with a ready refusal as well; its reason and message are passed on unchanged.
   */
  readonly verify: (options?: VerifyOptions) => Promise<ShellVerdict | TypingRefusal>;
  /** Right before Enter, with the number that the command will have. */
  readonly onBeforeEnter?: (blockId: number) => void;
  /**
   * Called when the line was pasted and the attempt then ended as 'aborted' or 'effect-refused',
   * cases in which this code sends no further key itself.
   */
  readonly clearAfterAbort?: () => void;
  /** Said when there is no terminal. */
  readonly missing: string;
  /**
   * Decides whether the pasted line fits on one row and can be compared with what the screen
   * shows.
   */
  readonly cols: number;
}

/**
 * Carries a refusal out of nested steps. `typeAgentTerminalCommand` turns it into a result, while
 * any other error passes through to the caller.
 */
class TypingRefused extends Error {
  readonly reason: TypingRefusalReason;

  constructor(reason: TypingRefusalReason, message: string) {
    super(message);
    this.reason = reason;
  }
}

/**
 * The order carries the proof: a fresh prompt, an empty line, the paste, the line read back, then
 * Enter. Each step relies on the prompt count or the report that an earlier one stored.
 */
export async function typeAgentTerminalCommand(
  options: TypingOptions,
  line: string,
  onTyped: () => void,
): Promise<TypingResult> {
  // Such a line is a mistake of the caller and not a state of the terminal, so it throws instead
  // of returning a refusal.
  if (line.length > MAX_AGENT_COMMAND_CHARS || unprintableReason(line)) {
    throw new Error('typeAgentTerminalCommand: the line holds characters that cannot be typed as one command');
  }
  let hasPasted = false;
  try {
    // Stays inside the try, since the constructor itself refuses when there is no terminal.
    const typing = new Typing(options, line);
    await typing.prepare();
    await typing.provePromptIsEmpty();
    typing.paste();
    hasPasted = true;
    await typing.proveLineIsApproved();
    const firstBlockId = typing.enter();
    onTyped();
    return { ok: true, firstBlockId };
  } catch (error) {
    if (!(error instanceof TypingRefused)) throw error;
    const { reason, message } = error;
    // Other refusals after the paste either tried to clear the line already or must leave it, for
    // instance because the user has typed into it.
    if (hasPasted && (reason === 'aborted' || reason === 'effect-refused')) options.clearAfterAbort?.();
    return { ok: false, reason, message };
  }
}

const mismatch = (message: string) => new TypingRefused('edit-line-mismatch', message);
const NOTHING_SENT = 'terminal command preparation was cancelled; no further input was sent';
const NOT_ENTERED = 'terminal command preparation was cancelled; Enter was not pressed';

class Typing {
  readonly #options: TypingOptions;
  readonly #line: string;
  readonly #blocks: TerminalBlockTracker;
  /**
   * Taken once at construction, so a user key at any later moment of the attempt counts, even one
   * typed before the paste.
   */
  readonly #userInputs: number;
  /**
   * The number of prompts drawn when the line was first queried. A higher number later means that
   * the shell has drawn another prompt and the earlier proof is void.
   */
  #promptEnds = 0;
  #report: EditLineReport | undefined;

  constructor(options: TypingOptions, line: string) {
    if (!options.blocks) throw new TypingRefused('no-terminal', options.missing);
    this.#options = options;
    this.#line = line;
    this.#blocks = options.blocks;
    this.#userInputs = options.blocks.userInputGeneration();
  }

  async prepare(): Promise<void> {
    this.#checkPrompt();
    if (!this.#blocks.supportsEditLineQuery()) {
      throw mismatch('the terminal cannot confirm its editable command buffer');
    }
    // This folder is compared again after the fresh prompt, because the shell may have moved while
    // the prompt was awaited.
    const { cwd } = await this.#verify();
    await this.#checkController();
    // Both calls above wait, and the user may have typed meanwhile.
    this.#checkInterruption();
    this.#checkPrompt();
    await this.#awaitFreshPrompt();
    const current = this.#blocks.currentCwd();
    if (current === null || !isSameFolder(current, cwd)) {
      throw new TypingRefused(
        'cwd-mismatch',
        "the terminal's shell changed directory while the command was being prepared",
      );
    }
    await this.#checkSafety();
    this.#checkPrompt();
  }

  async provePromptIsEmpty(): Promise<void> {
    // Has to follow `prepare`, whose Ctrl+C makes the shell draw new prompts and so raises the
    // count.
    this.#promptEnds = this.#blocks.promptEndCount();
    this.#report = await this.#queryEditLine();
    if (this.#isAborted) throw new TypingRefused('aborted', NOTHING_SENT);
    // A missing report gives undefined, which is not '' either, so silence from the shell counts
    // as a line that is not empty.
    if (this.#report?.line !== '' || this.#hasUserTyped) {
      await this.#clearLine();
      throw mismatch('the terminal did not confirm an empty editable command buffer; no command was pasted');
    }
    await this.#checkSafety();
    this.#checkPrompt();
    // The safety check waits, so the prompt that was asked may be gone by now.
    if (!this.#isSamePrompt) throw mismatch('the terminal prompt or editable buffer changed before pasting');
  }

  paste(): void {
    // The bracketed paste markers let the line editor insert the text as data. Enter is left out
    // here and sent separately by `enter`.
    this.#write(`\x1b[200~${this.#line}\x1b[201~`);
  }

  async proveLineIsApproved(): Promise<void> {
    // First the screen has to show the line, then the editor has to report it. The screen alone is
    // weaker proof, and for a long line it is not consulted.
    const isEchoed = await this.#awaitEcho();
    if (this.#isAborted) throw new TypingRefused('aborted', NOT_ENTERED);
    if (!isEchoed || !this.#options.isLive() || this.#hasUserTyped) {
      await this.#clearLine();
      throw mismatch(
        "the terminal's line editor did not show exactly the approved line after it was pasted, so Enter was not pressed",
      );
    }
    await this.#checkSafety();
    this.#report = await this.#queryEditLine();
    if (this.#isAborted) throw new TypingRefused('aborted', NOT_ENTERED);
    // The comparison is exact: for an approved `ls -la`, a buffer with one extra space at its end
    // is refused.
    if (this.#report?.line !== this.#line || this.#hasUserTyped) {
      await this.#clearLine();
      throw mismatch("the terminal's editable command buffer did not match the approved line; Enter was not pressed");
    }
    await this.#checkSafety({ exclusive: true });
    // Between this last look and Enter no timer or process is awaited. A wait added here would let
    // the prompt change unnoticed.
    if (!this.#isSamePrompt || this.#blocks.typedSincePromptEnd()) {
      throw mismatch('the terminal prompt or editor acknowledgement changed before Enter; no further input was sent');
    }
  }

  enter(): number {
    // Read before the key is sent, so that the caller can prepare for this block before any output
    // of it arrives.
    const blockId = this.#blocks.nextBlockId();
    // An error thrown by the callback keeps Enter from being written.
    this.#options.onBeforeEnter?.(blockId);
    this.#write('\r');
    return blockId;
  }

  get #isAborted(): boolean {
    return this.#options.signal?.aborted === true;
  }

  get #hasUserTyped(): boolean {
    return this.#blocks.userInputGeneration() !== this.#userInputs;
  }

  get #isInterrupted(): boolean {
    return this.#isAborted || this.#hasUserTyped;
  }

  /** The prompt that was asked, with the line that it told. */
  get #isSamePrompt(): boolean {
    // Compares the generation and not the text, so a newer report counts as a change even when it
    // tells the same line.
    const isSameReport = this.#blocks.editLineReport()?.generation === this.#report?.generation;
    return this.#blocks.promptEndCount() === this.#promptEnds && isSameReport;
  }

  #checkPrompt(): void {
    // An abort is told before a missing terminal, and that before the state of the prompt, so the
    // caller learns the most decisive reason.
    if (this.#isAborted) throw new TypingRefused('aborted', NOTHING_SENT);
    this.#checkLive();
    const state = this.#blocks.promptState();
    if (state !== 'ready') throw new TypingRefused(state, PROMPT_STATE_TEXT[state]);
  }

  #checkLive(): void {
    if (!this.#options.isLive()) throw new TypingRefused('no-terminal', this.#options.missing);
  }

  #checkInterruption(): void {
    if (this.#isAborted) throw new TypingRefused('aborted', NOTHING_SENT);
    if (this.#hasUserTyped) {
      const message = 'the user typed while the command was being prepared; no further input was sent';
      throw new TypingRefused('pending-input', message);
    }
  }

  async #verify(options?: VerifyOptions): Promise<{ cwd: string }> {
    const verdict = await this.#options.verify(options);
    if (!verdict.ok) throw new TypingRefused(verdict.reason, verdict.message);
    return verdict;
  }

  async #checkSafety(options?: VerifyOptions): Promise<void> {
    // Looked at before and after, because the two checks between them wait and the user can type
    // or cancel meanwhile.
    this.#checkInterruption();
    await this.#verify(options);
    await this.#checkController();
    this.#checkInterruption();
    this.#checkLive();
  }

  /** Any other danger is refused. */
  async #isBusy(): Promise<boolean> {
    try {
      await this.#checkSafety();
      return false;
    } catch (error) {
      // Only a busy shell is an answer here; an abort, a typed key or a revoked controller still
      // ends the attempt.
      if (error instanceof TypingRefused && error.reason === 'shell-busy') return true;
      throw error;
    }
  }

  async #checkController(): Promise<void> {
    const { authority, sessionId } = controllerOfCall();
    const isBound = await refreshRemoteControllerBoundToSession(authority, sessionId);
    // The refresh waits, so the binding is looked up once more at the moment of use.
    if (!isBound || !isRemoteControllerBoundToSession(authority, sessionId)) {
      throw new TypingRefused('effect-refused', 'remote-controller-revoked');
    }
  }

  #write(text: string): void {
    const { authority, sessionId } = controllerOfCall();
    // Checked without waiting, directly before the text goes out. It throws a plain error, which
    // the caller gets as an exception and not as a refusal.
    if (!isRemoteControllerBoundToSession(authority, sessionId)) throw new Error('remote-controller-revoked');
    this.#options.write(text);
  }

  /** Takes back what was prepared, unless somebody else has the shell by now. */
  async #clearLine(): Promise<void> {
    try {
      await this.#checkSafety();
    } catch (error) {
      // The caller is about to throw its own mismatch, which says more than the reason why the
      // line could not be cleared.
      if (error instanceof TypingRefused) return;
      throw error;
    }
    this.#write(CTRL_C);
  }

  // The shell drops whatever its line holds and draws a new prompt. When it took several attempts, prompts that come late
  // must have passed before the line is read.
  async #awaitFreshPrompt(): Promise<void> {
    const deadline = Date.now() + FRESH_PROMPT_WINDOW_MS;
    const left = () => deadline - Date.now();
    const expired = () =>
      new TypingRefused(
        'no-fresh-prompt',
        "the terminal's shell did not draw a fresh prompt with a full quiet window within three seconds",
      );
    const check = () => {
      this.#checkInterruption();
      this.#checkLive();
    };
    let attempts = 0;
    for (let isFresh = false; !isFresh;) {
      // A slow computer is still drawing the prompt that the last key asked for, and the shell runs programs for that.
      const isDrawing = attempts > 0 && (await this.#isBusy());
      // Later rounds have made this check already, inside `#isBusy`.
      if (attempts === 0) await this.#checkSafety();
      if (left() <= 0) throw expired();
      // Starts counting before the key is written; otherwise a prompt that comes at once would be
      // missed.
      const next = this.#awaitPromptEnd(Math.min(QUIET_WINDOW_MS, left()));
      // Another Ctrl+C now could interrupt the programs that draw the prompt, so a busy shell is
      // only waited for.
      if (!isDrawing) {
        this.#write(CTRL_C);
        attempts += 1;
      }
      isFresh = await next;
      check();
    }
    // After a single key there is one prompt to expect and no silence is needed. Say the first key
    // brings nothing within 250 ms and the second brings a prompt at 400 ms: the line is read only
    // after silence until about 650 ms, because the prompt of the first key may still come. With
    // 200 ms left the attempt expires at once.
    while (attempts > 1) {
      if (left() < QUIET_WINDOW_MS) throw expired();
      const isQuiet = !(await this.#awaitPromptEnd(QUIET_WINDOW_MS));
      check();
      if (isQuiet) return;
    }
  }

  async #awaitPromptEnd(timeMs: number): Promise<boolean> {
    const count = this.#blocks.promptEndCount();
    const hasCome = () => this.#blocks.promptEndCount() > count;
    await this.#until(() => hasCome() || this.#isInterrupted, timeMs);
    // Asked again after the wait, which also ends on an abort, a user key or the time limit.
    return hasCome();
  }

  async #awaitEcho(): Promise<boolean> {
    // A line that reaches the edge is drawn anew in pieces. What the shell then says of it proves more anyway.
    if (this.#blocks.promptLength() + cellsOf(this.#line) >= this.#options.cols) return true;
    const isShown = () =>
      this.#blocks.editLineText() === this.#line && this.#blocks.promptEndCount() === this.#promptEnds;
    await this.#until(() => isShown() || this.#isInterrupted, EDIT_LINE_REPORT_WAIT_MS);
    return isShown();
  }

  async #queryEditLine(): Promise<EditLineReport | undefined> {
    const blocks = this.#blocks;
    const isPossible = () =>
      blocks.supportsEditLineQuery() &&
      this.#options.isLive() &&
      !this.#isInterrupted &&
      blocks.promptEndCount() === this.#promptEnds &&
      !blocks.typedSincePromptEnd();
    // 'pending-input' is allowed because the second query is made while the pasted line stands in
    // the editor.
    if (!isPossible() || !['ready', 'pending-input'].includes(blocks.promptState())) return undefined;
    // A report with this generation or an older one answers an earlier question and is ignored.
    const before = blocks.editLineReportGeneration();
    const report = () => {
      const latest = blocks.editLineReport();
      return latest && latest.generation > before ? latest : undefined;
    };
    this.#write(EDIT_LINE_KEYS);
    await this.#until(() => report() !== undefined || !isPossible(), EDIT_LINE_REPORT_WAIT_MS);
    // A report that came together with a new prompt or a user key is dropped, since it may
    // describe another line.
    return isPossible() ? report() : undefined;
  }

  #until(isSo: () => boolean, timeMs: number): Promise<boolean> {
    return settled((listener) => this.#blocks.subscribe(listener), isSo, timeMs, this.#options.signal);
  }
}

/** Who drives the conversation from outside, when somebody does. */
function controllerOfCall() {
  // Outside a tool call both fields are undefined.
  const invocation = currentToolInvocation();
  return { authority: invocation?.permissionContext.remoteControllerAuthority, sessionId: invocation?.sessionId };
}

/** Characters of East Asian scripts and pictures take two cells. */
const cellsOf = (line: string): number =>
  line.length +
  (line.match(/[\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe6f\uff00-\uff60]/g)?.length ?? 0);
