import { type ComposerAttachment, MAX_ATTACHMENTS } from './composer-attachment.ts';
import { hasTokenOf, highestNumberIn, inlineTokenOf, inlineTokens } from './inline-tokens.ts';

export interface DraftState {
  readonly text: string;
  readonly caret: number;
  /** In the order in which they were added. */
  readonly attachments: readonly ComposerAttachment[];
  /** The message is on its way; the text stays until it arrived. */
  readonly sending: boolean;
}

/** What was handed over for sending. The first of the two calls settles it. */
export interface DraftHandOver {
  readonly text: string;
  readonly attachments: readonly ComposerAttachment[];
  accept: () => void;
  refuse: () => void;
}

/** What the rest of a pane may do with its composer's text field. */
export interface ComposerHandle {
  focus: () => void;
  insertAtCursor: (text: string) => void;
  textarea: () => HTMLTextAreaElement | null;
}

/**
 * The message being written in one pane. It outlives the field that shows it. An attachment belongs to it as long as the
 * token stands in the text; its data is kept a while longer, so that a token may be cut and pasted elsewhere, or undone.
 */
export class ComposerDraft implements ComposerHandle {
  readonly #listeners = new Set<() => void>();
  #state: DraftState = { text: '', caret: 0, attachments: [], sending: false };
  #known: readonly ComposerAttachment[] = [];
  #lastNumber = 0;
  #field: HTMLTextAreaElement | null = null;
  /** Changes that wait until the user has finished the character that an input method composes. */
  #waiting: (() => void)[] | undefined;
  /** Where the caret belongs once the field shows the text. */
  #placing: { at: number; focus: boolean } | undefined;
  /** Accepted, but their tokens wait for the end of a composition. */
  #arriving: readonly ComposerAttachment[] = [];

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  readonly getSnapshot = (): DraftState => this.#state;

  /** For the `ref` of the field. */
  readonly bindField = (field: HTMLTextAreaElement | null): (() => void) => {
    this.#field = field;
    return () => {
      if (this.#field === field) this.#field = null;
      this.endComposition();
    };
  };

  readonly textarea = (): HTMLTextAreaElement | null => this.#field;
  readonly focus = (): void => this.#field?.focus();

  /** For the field, after it has drawn the text. */
  readonly placeCaret = (): void => {
    const caret = this.#placing;
    if (!caret || !this.#field) return;
    this.#placing = undefined;
    this.#field.setSelectionRange(caret.at, caret.at);
    if (caret.focus) this.#field.focus();
  };

  /** What the user typed. It is taken as it is: anything else would break an input method. */
  readonly type = (text: string, caret = text.length): void => {
    this.#placing = undefined;
    this.#change({ text, caret });
  };

  readonly moveCaret = (caret: number): void => {
    if (caret !== this.#state.caret) this.#change({ caret });
  };

  readonly beginComposition = (): void => {
    this.#waiting ??= [];
  };

  readonly endComposition = (): void => {
    const waiting = this.#waiting ?? [];
    this.#waiting = undefined;
    for (const edit of waiting) edit();
  };

  /** Replaces the draft. The caret goes to its end. */
  readonly setText = (text: string): void => this.#edit(() => this.#write(text, text.length));

  readonly replaceRange = (start: number, end: number, text: string): void =>
    this.#edit(() => {
      const current = this.#state.text;
      this.#write(current.slice(0, start) + text + current.slice(end), start + text.length);
    });

  /** Adds a paragraph below what is being written, without disturbing that. */
  readonly append = (text: string): void =>
    this.#edit(() => {
      const { text: current } = this.#state;
      this.#write(current === '' ? text : `${current}\n\n${text}`, this.#selection().end, false);
    });

  readonly insertAtCursor = (text: string): void =>
    this.#edit(() => {
      const { text: current } = this.#state;
      const { start, end } = this.#selection();
      this.#write(current.slice(0, start) + text + current.slice(end), start + text.length);
    });

  /** A command counts only at the start of a message: what is there already becomes its argument. */
  readonly insertCommand = (command: string): void => {
    if (command.startsWith('/')) this.replaceRange(0, 0, command);
    else this.insertAtCursor(/\S$/.test(this.#state.text.slice(0, this.#selection().start)) ? ` ${command}` : command);
  };

  /** A number that nothing in the draft has, also when the draft came from an earlier message. */
  readonly nextNumber = (): number => {
    this.#lastNumber = Math.max(this.#lastNumber, highestNumberIn(this.#state.text)) + 1;
    return this.#lastNumber;
  };

  /** Room that attachments still find. */
  room = (): number => Math.max(0, MAX_ATTACHMENTS - this.#present().length);

  /** Adds what there is room for and puts the tokens at the caret. Answers what was added. */
  readonly attach = (attachments: readonly ComposerAttachment[]): readonly ComposerAttachment[] => {
    const added = attachments.slice(0, this.room());
    if (added.length === 0) return added;
    const present = this.#present();
    const gone = this.#known.filter((attachment) => !present.includes(attachment));
    const spare = MAX_ATTACHMENTS - present.length - added.length; // so that what comes back never exceeds the limit
    this.#known = [...present, ...(spare > 0 ? gone.slice(-spare) : []), ...added];
    this.#arriving = [...this.#arriving, ...added];
    this.#edit(() => {
      this.#arriving = this.#arriving.filter((attachment) => !added.includes(attachment));
      this.insertAtCursor(added.map((attachment) => `${inlineTokenOf(attachment)} `).join(''));
    });
    return added;
  };

  readonly remove = (attachment: ComposerAttachment): void =>
    this.#edit(() => {
      const { text } = this.#state;
      const token = inlineTokens(text).find((candidate) => hasTokenOf([candidate], attachment));
      if (token) this.replaceRange(token.start, text[token.end] === ' ' ? token.end + 1 : token.end, '');
    });

  /** Nothing while a message is on its way, or when there is nothing to send. */
  handOver(): DraftHandOver | undefined {
    const { text, attachments, sending } = this.#state;
    if (sending || text.trim() === '') return undefined;
    this.#change({ sending: true });
    let isSettled = false;
    const settle = (isAccepted: boolean) => {
      if (isSettled) return;
      isSettled = true;
      this.#change({ sending: false });
      if (isAccepted) this.#edit(() => this.#forget(text));
    };
    return { text, attachments, accept: () => settle(true), refuse: () => settle(false) };
  }

  /** The sent text goes; what the user wrote behind it in the meantime stays. */
  #forget(sent: string): void {
    const { text } = this.#state;
    if (!text.startsWith(sent)) return;
    const rest = text.slice(sent.length);
    this.#write(rest, Math.max(0, this.#selection().end - sent.length), false);
    this.#known = this.#state.attachments;
    if (highestNumberIn(rest) === 0) this.#lastNumber = 0;
  }

  #selection(): { start: number; end: number } {
    const { length } = this.#state.text;
    const { selectionStart, selectionEnd } = this.#field ?? {};
    return { start: this.#placing?.at ?? selectionStart ?? length, end: this.#placing?.at ?? selectionEnd ?? length };
  }

  #present(): readonly ComposerAttachment[] {
    return [...this.#state.attachments, ...this.#arriving];
  }

  #edit(change: () => void): void {
    if (this.#waiting) this.#waiting.push(change);
    else change();
  }

  #write(text: string, at: number, focus = true): void {
    this.#placing = { at, focus };
    this.#change({ text, caret: at });
  }

  #change(part: Partial<Omit<DraftState, 'attachments'>>): void {
    const { text = this.#state.text } = part;
    const attachments = text === this.#state.text ? this.#state.attachments : this.#attachmentsIn(text);
    this.#state = { ...this.#state, ...part, attachments };
    for (const listener of [...this.#listeners]) listener();
  }

  #attachmentsIn(text: string): readonly ComposerAttachment[] {
    if (this.#known.length === 0) return this.#state.attachments;
    const tokens = inlineTokens(text);
    const found = this.#known.filter((attachment) => hasTokenOf(tokens, attachment));
    const { attachments } = this.#state;
    const isSame =
      found.length === attachments.length && found.every((attachment, at) => attachment === attachments[at]);
    return isSame ? attachments : found;
  }
}
