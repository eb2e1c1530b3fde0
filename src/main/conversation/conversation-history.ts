import type { ChatMessage, ChatMessageMeta } from '../../shared/chat-message.ts';

const QUOTES_KEPT = 50;

// The rows of the session that a conversation holds. Nobody gets the list itself: a save that is still under way must
// not see what a change of session does to it.
export class ConversationHistory {
  #rows: ChatMessage[] = [];
  #observer: ((row: ChatMessage) => void) | null = null;
  #userQuotes: string[] = [];

  get length(): number {
    return this.#rows.length;
  }

  getMessages(): ChatMessage[] {
    return [...this.#rows];
  }

  append(row: ChatMessage): void {
    this.#rows.push(row);
    this.#observer?.(row);
  }

  clear(): void {
    this.#rows = [];
  }

  restore(rows: readonly ChatMessage[]): void {
    this.#rows = [...rows];
  }

  truncate(count: number): void {
    this.#rows = this.#rows.slice(0, Math.max(0, count));
  }

  /** Results arrive as their calls end; a provider wants them as the calls were made. */
  orderLastToolResults(callIds: readonly string[]): void {
    const start = this.#rows.findLastIndex((row) => row.role !== 'tool_result') + 1;
    const positionOf = (row: ChatMessage) => {
      const position = row.role === 'tool_result' ? callIds.indexOf(row.toolUseId) : -1;
      return position === -1 ? callIds.length : position;
    };
    const results = this.#rows.slice(start).toSorted((a, b) => positionOf(a) - positionOf(b));
    this.#rows = [...this.#rows.slice(0, start), ...results];
  }

  /** Adds to the margin of one row, which stays where and what it is. */
  annotate(messageId: string, meta: ChatMessageMeta): void {
    this.#rows = this.#rows.map((row) =>
      row.meta?.messageId === messageId ? { ...row, meta: { ...row.meta, ...meta } } : row,
    );
  }

  setAppendObserver(observer: ((row: ChatMessage) => void) | null): void {
    this.#observer = observer;
  }

  /** What the user typed themselves, kept beyond a compaction: a risky call may be justified by these words alone. */
  noteUserQuote(text: string): void {
    this.#userQuotes = [...this.#userQuotes, text].slice(-QUOTES_KEPT);
  }

  getUserQuoteEvidence(): string[] {
    return [...this.#userQuotes];
  }

  clearUserQuoteEvidence(): void {
    this.#userQuotes = [];
  }
}
