// Follows a terminal in both directions: what its shell writes and what the user types. From the reports of the shell it
// knows each command with its output and its end, and whether the prompt is empty and nobody is typing.
import { randomBytes } from 'node:crypto';
import { Emitter } from '../../shared/event.ts';
import {
  BLOCK_ID_KEY,
  blockStartPayload,
  type TerminalBlock,
  type TerminalBlockRow,
} from '../../shared/terminal-session.ts';
import { type BlockOutputFeed, LiveBlockOutput } from './block-output-feed.ts';
import { EmulatorReplyLedger } from './emulator-replies.ts';
import { OutputScanner } from './output-scanner.ts';
import { decodeReportValue, decodeStrictReportValue } from './report-values.ts';
import { PlainTextBuffer } from './text-buffer.ts';

export type { BlockOutputFeed };

const MAX_DONE_BLOCKS = 100;
const BLOCK_OUTPUT_HEAD_CHARS = 32_768;
const BLOCK_OUTPUT_TAIL_CHARS = 65_536;
const ECHO_HEAD_CHARS = 16_384;
const IDLE_TAIL_CHARS = 4096;
/**
 * A key pressed just before the prompt ends may still show up on the new line, so input this
 * recent counts as typing in any phase.
 */
const RECENT_INPUT_WINDOW_MS = 1000;

export type PromptState =
  | 'exited'
  | 'no-shell-integration'
  | 'command-running'
  | 'no-bracketed-paste'
  | 'pending-input'
  | 'vi-editing-mode'
  | 'not-found-handler'
  | 'ready'
  | 'between-prompts'
  | 'shell-starting'
  | 'no-prompt-end-marker';

export type IdlePromptState =
  | 'exited'
  | 'no-shell-integration'
  | 'command-running'
  | 'waiting-for-prompt'
  | 'pending-input'
  | 'idle';

/**
 * The generation rises with each accepted report, so a reader can tell a new report from an old
 * one with the same line.
 */
export interface EditLineReport {
  readonly generation: number;
  readonly line: string;
}

interface OpenBlock extends Pick<TerminalBlock, 'id' | 'command' | 'cwd' | 'startedAt' | 'source'> {
  readonly output: PlainTextBuffer;
}

interface LineEditor {
  readonly keys: string;
  readonly bracketedPaste: boolean;
  readonly notFoundHandler: boolean;
}

export interface BlockTrackerNeeds {
  /** Known to the shell and to the host alone: it tells reports from what programs print. */
  readonly nonce: string;
  /**
   * When false, a prompt that has begun is answered with `no-prompt-end-marker`, since its end is
   * not to be expected.
   */
  readonly marksPromptEnd: boolean;
  readonly now?: () => number;
}

/**
 * Only the end is kept: the last line gives the length of the prompt or, without reports, the
 * guessed command.
 */
const newIdleText = () => new PlainTextBuffer({ headChars: 0, tailChars: IDLE_TAIL_CHARS });
/**
 * Only the beginning is kept, as this holds the line being edited from its first character.
 */
const newEcho = () => new PlainTextBuffer({ headChars: ECHO_HEAD_CHARS, tailChars: 0 });

/**
 * Each report moves the phase: `A` to `prompt`, `B` to `input`, `C` to `output` and `D` to `idle`.
 * The phase decides which buffer gets the text that follows, so text and reports must be handled
 * strictly in the order they came. Listeners hear of changes without details and ask the getters
 * for the state.
 */
export class TerminalBlockTracker {
  readonly #nonce: string;
  readonly #marksPromptEnd: boolean;
  readonly #now: () => number;
  readonly #replies: EmulatorReplyLedger;
  readonly #changed = new Emitter<void>();
  /**
   * The callbacks run only during a scan or a flush, so they may use fields that are set after
   * this one.
   */
  readonly #scanner = new OutputScanner({
    onText: (text) => this.#placeText(text),
    onSequence: (params, final) => this.#replies.noteQuery(params, final),
    onReport: (payload) => this.#report(payload),
  });
  /** Given to the window: it believes marks in the output that carry it. */
  readonly viewToken = randomBytes(16).toString('hex');

  #phase: 'idle' | 'prompt' | 'input' | 'output' = 'idle';
  #integrated = false;
  #exited = false;
  #cwd: string | null = null;
  #nextId = 1;
  #open: OpenBlock | undefined;
  /**
   * The oldest first, the reverse of what `recent` gives.
   */
  #done: TerminalBlock[] = [];
  #idle = newIdleText();
  #echo = newEcho();
  #feed: LiveBlockOutput | undefined;

  #lastInputAt: number | undefined;
  #userInputs = 0;
  /**
   * Stays true until the next prompt ends, however long the user pauses; the time of the last
   * input alone would forget an unfinished line.
   */
  #inputSincePromptEnd = false;
  #promptEnds = 0;
  #promptChars = 0;

  #editor: LineEditor | undefined;
  #promptEndToken: string | undefined;
  #shellPid: number | undefined;
  #editLineQuerySupported = false;
  #editLinePromptReady = false;
  #editLineReports = 0;
  #currentEditLineReport: EditLineReport | undefined;

  constructor({ nonce, marksPromptEnd, now = Date.now }: BlockTrackerNeeds) {
    // An empty nonce would equal the empty last field of a forged report.
    if (!nonce) throw new Error('TerminalBlockTracker requires a nonce');
    this.#nonce = nonce;
    this.#marksPromptEnd = marksPromptEnd;
    this.#now = now;
    this.#replies = new EmulatorReplyLedger(now);
  }

  /** Answers what the window is to show of the chunk. */
  recordOutput(chunk: string): string {
    return this.#scanner.scan(chunk);
  }

  recordInput(input: string): void {
    // The view answers queries of programs through the same channel as the keys. Such an answer
    // must leave all state alone, or it would mark an empty prompt as the user's.
    if (this.#replies.isEmulatorReply(input)) return;
    // What was typed may change the line, so the report about it no longer holds.
    this.#currentEditLineReport = undefined;
    this.#userInputs += 1;
    this.#lastInputAt = this.#now();
    if (this.#phase === 'input') this.#inputSincePromptEnd = true;
    if (!this.#integrated && input.includes('\r')) this.#openGuessedBlock();
    this.#changed.fire();
  }

  recordExit(): void {
    this.#forgetEditLine();
    this.#editLineQuerySupported = false;
    this.#exited = true;
    // A command cut off by the exit still becomes a finished block, with an unknown exit code.
    this.#close(null);
    this.#phase = 'idle';
    this.#changed.fire();
  }

  /** The newest first, as all lists of blocks. */
  list(): TerminalBlockRow[] {
    // One more than the finished blocks that are kept, to leave room for the running one: 100 + 1.
    return this.recent(MAX_DONE_BLOCKS + 1).map(withoutOutput);
  }

  recent(count: number): TerminalBlock[] {
    // With blocks 4 and 5 done and 6 running, `recent(2)` gives 6 and then 5.
    const blocks = this.#open ? [...this.#done, this.#snapshot(this.#open)] : this.#done;
    return blocks.slice(-count).reverse();
  }

  get(blockId: number): TerminalBlock | null {
    if (this.#open?.id === blockId) return this.#snapshot(this.#open);
    return this.#done.find(({ id }) => id === blockId) ?? null;
  }

  /** Whether an agent may type now, or why not. */
  promptState(): PromptState {
    const early = this.#stateOutsidePrompt();
    if (early) return early;
    switch (this.#phase) {
      case 'input':
        return this.#inputState();
      case 'prompt':
        if (!this.#marksPromptEnd) return 'no-prompt-end-marker';
        // Before the first prompt has ended the shell may still be reading its startup files;
        // later the same phase is just a prompt being drawn.
        return this.#promptEnds > 0 ? 'between-prompts' : 'shell-starting';
      default:
        return 'between-prompts';
    }
  }

  /** Whether the user has left the prompt empty. */
  idlePromptState(): IdlePromptState {
    const early = this.#stateOutsidePrompt();
    if (early) return early;
    if (this.#phase !== 'input') return 'waiting-for-prompt';
    // Without bracketed paste the drawn text does not count here, only typing does. `#inputState`
    // refuses such a prompt in any case.
    const hasText = this.#echo.text.trim() !== '' && this.#editor?.bracketedPaste !== false;
    return hasText || this.#isUserTyping() ? 'pending-input' : 'idle';
  }

  #stateOutsidePrompt() {
    if (this.#exited) return 'exited';
    if (!this.#integrated) return 'no-shell-integration';
    return this.#open ? 'command-running' : undefined;
  }

  #inputState(): PromptState {
    const editor = this.#editor;
    if (editor && !editor.bracketedPaste) return 'no-bracketed-paste';
    // Comes before the check for a missing editor, so a line in use is reported as such even when
    // the shell did not describe its editor.
    if (this.#echo.text.trim() !== '' || this.#isUserTyping()) return 'pending-input';
    if (!editor) return 'no-bracketed-paste';
    if (editor.keys !== 'emacs') return 'vi-editing-mode';
    return editor.notFoundHandler ? 'not-found-handler' : 'ready';
  }

  #isUserTyping(): boolean {
    const isRecent = this.#lastInputAt !== undefined && this.#now() - this.#lastInputAt < RECENT_INPUT_WINDOW_MS;
    return this.#inputSincePromptEnd || isRecent;
  }

  isIntegrated = (): boolean => this.#integrated;
  hasExited = (): boolean => this.#exited;
  currentCwd = (): string | null => this.#cwd;
  nextBlockId = (): number => this.#nextId;
  openBlockId = (): number | undefined => this.#open?.id;
  promptEndCount = (): number => this.#promptEnds;
  /** How much of the line the prompt takes. */
  promptLength = (): number => this.#promptChars;
  userInputGeneration = (): number => this.#userInputs;
  typedSincePromptEnd = (): boolean => this.#inputSincePromptEnd;
  reportedShellPid = (): number | undefined => this.#shellPid;
  editLineReportGeneration = (): number => this.#editLineReports;
  editLineReport = (): EditLineReport | null =>
    this.#currentEditLineReport ? { ...this.#currentEditLineReport } : null;

  /** The line that can be edited, as the shell has drawn it. */
  editLineText(): string {
    if (this.#phase !== 'input') return '';
    const text = this.#echo.text.replace(/[\r\n]/g, '');
    // The shell fills up its last column before it goes back to the first.
    return this.#echo.carriageReturnPending && text.endsWith(' ') ? text.slice(0, -1) : text;
  }

  /**
   * The shell must have offered the query in its latest `P`, and a prompt must have ended since.
   * `P`, `A`, `C` and `D` each withdraw it until the next `B`.
   */
  supportsEditLineQuery = (): boolean =>
    this.#editLineQuerySupported && this.#editLinePromptReady && this.#phase === 'input' && !this.#exited;

  /**
   * An arrow function, since the live feed gets it as a bare callback and it must keep its `this`.
   */
  redactNonce = (text: string): string => text.replaceAll(this.#nonce, '[terminal-nonce]');

  subscribe(listener: () => void): () => void {
    return this.#changed.event(listener);
  }

  /** The output of the next command, as it comes. Taken before the command is entered, so that nothing is missed. */
  subscribeBlockOutput(blockId: number, onOutput: (text: string) => void): BlockOutputFeed {
    // One feed at a time, and only for a block that has not begun. A finished command does not
    // free the place: the feed holds it until `dispose`.
    if (this.#feed || blockId !== this.#nextId || this.#exited) {
      throw new Error('Terminal output subscription does not name an available next block.');
    }
    const feed = new LiveBlockOutput({ blockId, nonce: this.#nonce, redact: this.redactNonce, onOutput });
    this.#feed = feed;
    return {
      flush: () => {
        if (this.#feed === feed) feed.flush();
      },
      // Drops the text still held back; call `flush` first to get it. The identity check keeps an
      // old handle from removing a later feed.
      dispose: () => {
        feed.forget();
        if (this.#feed === feed) this.#feed = undefined;
      },
    };
  }

  #placeText(text: string): void {
    switch (this.#phase) {
      case 'output':
        // No block is open here after the first report has closed a guessed one and before the
        // next report moves the phase; that text goes to the idle buffer.
        (this.#open?.output ?? this.#idle).append(text);
        // The output of a guessed block is not published, even if it got the id that the feed
        // waits for.
        if (this.#open?.source === 'osc133' && this.#open.id === this.#feed?.blockId) this.#feed.publish(text);
        break;
      case 'input':
        this.#echo.append(text);
        this.#changed.fire();
        break;
      default:
        this.#idle.append(text);
    }
  }

  // Answers what the window sees instead of the report; nothing when it sees the report itself, since it was none.
  #report(payload: string): string | undefined {
    this.#replies.noteOscQuery(payload);
    if (!payload.startsWith('133;')) return undefined;
    const letter = this.#accept(payload.slice('133;'.length).split(';'));
    // A refused report is normally left in the output. One that holds the key of block marks is
    // removed, so that a program cannot print a mark for the window.
    if (letter === undefined) return payload.includes(BLOCK_ID_KEY) ? '' : undefined;
    if (letter === 'P' || letter === 'E') return '';
    // The window gets the block's id and its own token in place of the shell's report, and so
    // never sees the nonce.
    if (letter === 'C' && this.#open?.source === 'osc133') {
      return `\x1b]${blockStartPayload(this.#open.id, this.viewToken)}\x07`;
    }
    return `\x1b]133;${letter}\x07`;
  }

  #accept([letter = '', ...rest]: string[]): string | undefined {
    // The end of the prompt is part of the drawn prompt and carries no nonce; the token announced
    // by `P` vouches for it instead.
    if (letter === 'B') return this.#endPrompt(rest) ? letter : undefined;
    if (rest.at(-1) !== this.#nonce || !/^[A-Z]$/.test(letter)) return undefined;
    const fields = rest.slice(0, -1);
    // Handled before the steps below, because an edit line neither moves the phase nor withdraws
    // the query. It is hidden from the window even when its content is refused.
    if (letter === 'E') {
      this.#takeEditLine(fields);
      return letter;
    }
    // Text that came before the report belongs to the old phase and must be placed before `#apply`
    // changes it.
    this.#scanner.flush();
    if ('PACD'.includes(letter)) this.#forgetEditLine();
    // From the first accepted report on, Enter opens no more guessed blocks, and the one still
    // open ends here.
    if (!this.#integrated) {
      this.#integrated = true;
      if (this.#open?.source === 'heuristic') this.#close(null);
    }
    this.#apply(letter, fields);
    this.#changed.fire();
    return letter;
  }

  #endPrompt(fields: readonly string[]): boolean {
    // `input` is allowed too, for a prompt drawn again while its line is edited. The echo then
    // starts anew, but the count of prompts and the mark of typing stay, so the line remains the
    // user's.
    const isPrompt = this.#phase === 'prompt' || this.#phase === 'input';
    const isKnown = fields.length === 1 && this.#promptEndToken !== undefined && fields[0] === this.#promptEndToken;
    if (!isPrompt || !isKnown) return false;
    this.#scanner.flush();
    if (this.#phase === 'prompt') {
      this.#currentEditLineReport = undefined;
      this.#phase = 'input';
      this.#promptEnds += 1;
      // After the flush the last line of the idle buffer is the prompt as drawn: `$ ` gives 2. Of
      // a prompt with several lines only the last counts.
      this.#promptChars = this.#idle.currentLine.length;
      this.#inputSincePromptEnd = false;
    }
    this.#editLinePromptReady = true;
    this.#echo = newEcho();
    this.#changed.fire();
    return true;
  }

  #apply(letter: string, fields: readonly string[]): void {
    switch (letter) {
      case 'P':
        this.#describePrompt(fields);
        break;
      case 'A':
        // Ends a command whose `D` never came, with an unknown exit code. After a normal `D`
        // nothing is open and this does nothing.
        this.#close(null);
        this.#phase = 'prompt';
        break;
      case 'C': {
        this.#close(null);
        const line = valueOf(fields, 'cmdline_url');
        // A shell that does not name the command leaves only the drawn line to go by. The echo
        // still holds it, as it is replaced only when a prompt ends.
        this.#begin('osc133', line === undefined ? this.#echo.text : decodeReportValue(line));
        break;
      }
      case 'D':
        // `D;3` gives 3; a missing or malformed status gives null instead of a false success.
        this.#close(/^-?\d+$/.test(fields[0] ?? '') ? Number(fields[0]) : null);
        this.#phase = 'idle';
        break;
    }
  }

  #describePrompt(fields: readonly string[]): void {
    const edit = fields.filter((field) => field.startsWith('Edit='));
    // A repeated `Edit` field counts as no support, even if one of them says 1.
    this.#editLineQuerySupported = edit.length === 1 && edit[0] === 'Edit=1';
    const cwd = valueOf(fields, 'Cwd');
    if (cwd) this.#cwd = decodeReportValue(cwd);
    const keys = valueOf(fields, 'Keys');
    const paste = valueOf(fields, 'Paste');
    const isKnown = keys !== undefined && paste !== undefined;
    // Only a plain `0` says that there is no handler; a missing field is taken as if there were
    // one.
    const notFoundHandler = valueOf(fields, 'NotFound') !== '0';
    this.#editor = isKnown ? { keys, bracketedPaste: paste === '1', notFoundHandler } : undefined;
    const token = valueOf(fields, 'B') ?? '';
    // Replaces the token of the previous prompt. Without a valid one no `B` is accepted, and the
    // phase cannot reach `input`.
    this.#promptEndToken = /^[\da-f]{16,}$/.test(token) ? token : undefined;
    const pid = valueOf(fields, 'Pid') ?? '';
    this.#shellPid = /^[1-9]\d{0,9}$/.test(pid) ? Number(pid) : undefined;
  }

  #takeEditLine(fields: readonly string[]): void {
    // Exactly two fields, the line and the token of this prompt, so that a late answer for an
    // earlier prompt cannot pass for the present line.
    if (!this.supportsEditLineQuery() || this.#promptEndToken === undefined || fields.length !== 2) return;
    if (!fields.includes(`B=${this.#promptEndToken}`)) return;
    const encoded = valueOf(fields, 'Line');
    const line = encoded === undefined ? undefined : decodeStrictReportValue(encoded);
    if (line === undefined) return;
    this.#scanner.flush();
    this.#editLineReports += 1;
    this.#currentEditLineReport = { generation: this.#editLineReports, line };
    this.#changed.fire();
  }

  #forgetEditLine(): void {
    this.#currentEditLineReport = undefined;
    this.#editLinePromptReady = false;
  }

  // A shell that reports nothing: each Enter begins a command, and what stood on the line is its text.
  #openGuessedBlock(): void {
    // Must be read before `#close`, which empties the idle buffer. While a guessed block is open,
    // the next prompt and command stand at the end of its output.
    const command = (this.#open?.output ?? this.#idle).lastNonEmptyLine;
    this.#close(null);
    this.#begin('heuristic', command);
  }

  #begin(source: OpenBlock['source'], command: string): void {
    this.#open = {
      ...{ id: this.#nextId, source, command: command.trim(), cwd: this.#cwd, startedAt: this.#now() },
      output: new PlainTextBuffer({ headChars: BLOCK_OUTPUT_HEAD_CHARS, tailChars: BLOCK_OUTPUT_TAIL_CHARS }),
    };
    // Ids rise by one, guessed blocks included, and are not used again; this lets a feed be taken
    // for a block before it begins.
    this.#nextId += 1;
    this.#phase = 'output';
  }

  #close(exitCode: number | null): void {
    const open = this.#open;
    if (!open) return;
    // The held back end of the output can no longer grow into the nonce, so the feed hands it out
    // before the block counts as done.
    if (this.#feed?.blockId === open.id && open.source === 'osc133') this.#feed.flush();
    this.#open = undefined;
    const done: TerminalBlock = { ...this.#snapshot(open), exitCode, endedAt: this.#now(), status: 'done' };
    // Past the limit the oldest block falls out, and `get` then answers null for its id.
    this.#done = [...this.#done, done].slice(-MAX_DONE_BLOCKS);
    this.#idle = newIdleText();
  }

  /**
   * The open block keeps its text raw and the nonce is replaced on each reading, so a nonce that
   * arrived in two chunks is still found whole.
   */
  #snapshot({ output, command, ...block }: OpenBlock): TerminalBlock {
    return {
      ...block,
      command: this.redactNonce(command),
      exitCode: null,
      endedAt: null,
      status: 'running',
      outputChars: output.chars,
      truncated: output.truncated,
      output: this.redactNonce(output.text),
    };
  }
}

/**
 * The first match wins, and only the first `=` separates: `Cwd=/a=b` gives `/a=b`. A name without
 * a value gives an empty string, a missing one undefined.
 */
const valueOf = (fields: readonly string[], name: string): string | undefined =>
  fields.find((field) => field.startsWith(`${name}=`))?.slice(name.length + 1);

/**
 * The fields are picked by name, so lists stay small and a field added to the block does not slip
 * into them.
 */
function withoutOutput(block: TerminalBlock): TerminalBlockRow {
  const { id, command, cwd, exitCode, startedAt, endedAt, status, source, outputChars, truncated } = block;
  return { id, command, cwd, exitCode, startedAt, endedAt, status, source, outputChars, truncated };
}
