/*
 * Turns the origin kept with a memory note into what a window can show: a status, the ids and a
 * title, plus a quote of the source message when the full answer is wanted. The short answer reads
 * only titles, while the full one loads the messages of the conversation. Both get the title
 * through the same lookup, whose result is kept as long as the instance lives. A store that throws
 * is logged and passed over like one that has nothing, so the next store still gets its turn.
 */
import type { MemoryOrigin } from '../../../contract/types/memory.ts';
import type { ChatMessage } from '../../../shared/chat-message.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { sanitizeDisplayText } from '../../../shared/session-title.ts';
import { readBoundedTextWindow } from '../../../shared/text-window.ts';
import { createLogger } from '../../logging/logger.ts';
import type { MemoryNoteOrigin } from '../../memory/contracts.ts';
import type { SessionStore } from '../../sessions/session-store.ts';

const log = createLogger('memory-panel');

const QUOTE_CHARS = 300;

type Store = Pick<SessionStore, 'name' | 'loadSession' | 'loadSessionMetadata' | 'getSessionListEntry'>;

/** Finds the conversations that notes come from. For one request: many notes come from the same one. */
export class NoteOrigins {
  readonly #stores: readonly Store[];
  readonly #titles = new Map<string, { title?: string } | undefined>();

  constructor(stores: readonly Store[]) {
    this.#stores = stores;
  }

  recorded(origin: MemoryNoteOrigin | undefined): MemoryOrigin {
    if (!origin) return { status: 'absent' };
    const { sessionId, messageId } = origin;
    const found = this.conversation(origin);
    const place = definedFields({ sessionId, messageId });
    return found ? { status: 'recorded', ...place, ...found } : { status: 'unavailable', ...place };
  }

  /** With the words that the note was learned from. */
  resolved(origin: MemoryNoteOrigin | undefined): MemoryOrigin<'resolved'> {
    if (!origin) return { status: 'absent' };
    const { sessionId, messageId } = origin;
    const place = definedFields({ sessionId, messageId });
    for (const store of this.#storesOf(origin)) {
      const messages = attempt('origin', () => store.loadSession(sessionId));
      if (!messages) continue;
      // Without a recorded message id nothing matches, and the origin still resolves, just without
      // a quote.
      const message = messages.find(({ meta }) => messageId !== undefined && meta?.messageId === messageId);
      // The first store that has the conversation decides: when it lacks the message, later stores
      // are not asked.
      if (messageId !== undefined && !message) {
        log.warn({ sessionId, reason: 'message-not-found' }, 'Recorded memory source message is unavailable');
        return { status: 'unavailable', ...place };
      }
      const quote = message && quoteOf(message);
      // The title may be missing here, since spreading undefined adds nothing; the loaded messages
      // alone make the origin resolved.
      return { status: 'resolved', ...place, ...this.conversation(origin), ...(quote && { quote }) };
    }
    log.warn({ sessionId, reason: 'source-not-found' }, 'Recorded memory source is unavailable');
    return { status: 'unavailable', ...place };
  }

  /** Nothing when it is gone. */
  conversation(origin: Pick<MemoryNoteOrigin, 'sessionId' | 'store'>): { title?: string } | undefined {
    const { sessionId } = origin;
    // Asks has and not get, because undefined is stored too: a conversation that was not found is
    // searched for and logged once, however many notes name it.
    if (!this.#titles.has(sessionId)) this.#titles.set(sessionId, this.#lookUp(origin));
    return this.#titles.get(sessionId);
  }

  #lookUp(origin: Pick<MemoryNoteOrigin, 'sessionId' | 'store'>): { title?: string } | undefined {
    const { sessionId } = origin;
    for (const store of this.#storesOf(origin)) {
      // One without a title of its own is called as in the lists, which takes a look into it.
      const { title } =
        attempt('conversation-metadata', () => {
          const metadata = store.loadSessionMetadata(sessionId);
          return metadata?.title ? metadata : store.getSessionListEntry(sessionId);
        }) ?? {};
      // Only a title ends the search. A conversation for which no store gives one counts as not
      // found, and recorded then answers unavailable.
      if (title) return { title };
    }
    log.warn({ sessionId, reason: 'metadata-unavailable' }, 'Recorded conversation metadata is unavailable');
    return undefined;
  }

  /** The one that is named, or else all of them. */
  #storesOf({ store }: Pick<MemoryNoteOrigin, 'store'>): readonly Store[] {
    // A name that matches no store leaves an empty list, so the callers' loops do not run and they
    // report the source as not found.
    return store === undefined ? this.#stores : this.#stores.filter(({ name }) => name === store);
  }
}

function attempt<T>(what: string, read: () => T): T | undefined {
  try {
    return read();
  } catch (error) {
    log.warn({ what, reason: errorMessageOf(error) }, 'A conversation could not be read');
    return undefined;
  }
}

function quoteOf({ content, meta }: ChatMessage): string {
  // The display text goes before the content; content that is not a string gives an empty quote,
  // which resolved then leaves out.
  const text = meta?.displayText ?? (typeof content === 'string' ? content : '');
  return readBoundedTextWindow(sanitizeDisplayText(text), 0, QUOTE_CHARS).text;
}
