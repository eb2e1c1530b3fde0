import { errorMessageOf } from '../../../../shared/error-message.ts';
import type { ComposerDraft, DraftState } from '../composer/composer-draft.ts';
import { inlineTokens } from '../composer/inline-tokens.ts';
import type { MessageQueueStore } from '../state/message-queue-store.ts';
import type { AppDrafts } from './app-drafts.ts';
import type { QueueKeeper } from './queue-keeper.ts';

interface Unsent {
  draft: Pick<ComposerDraft, 'subscribe' | 'getSnapshot' | 'type'>;
  /** Also what the running turn has but did not read: it may end before that. */
  queue: Pick<MessageQueueStore, 'subscribe' | 'getItems'>;
  /** What was queued in conversations that are not on screen. */
  queueKeeper: Pick<QueueKeeper, 'getAway'>;
  /** What an app proposed must not come back as the user's words. */
  appDrafts: Pick<AppDrafts, 'ownWordsIn'>;
}

/**
 * What was written and not sent yet outlives the page, whether that is loaded anew or crashes with the program. It comes
 * back to the composer, queued messages first: none of them goes out by itself in another turn than it was written for.
 */
export function keepUnsentText(
  storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>,
  chatGroupId: string,
  { draft, queue, queueKeeper, appDrafts }: Unsent,
): () => void {
  const key = `qor.unsent-text.${chatGroupId}`;
  let kept = storage.getItem(key) ?? '';
  if (kept !== '' && draft.getSnapshot().text === '') draft.type(kept);
  const save = () => {
    const queued = [...queueKeeper.getAway(), ...queue.getItems()].filter(({ appSource }) => appSource === undefined);
    const texts = [...queued.map(({ text }) => text), appDrafts.ownWordsIn(textOf(draft.getSnapshot()))];
    const unsent = texts.filter((text) => text.trim() !== '').join('\n\n');
    if (unsent === kept) return;
    kept = unsent;
    try {
      if (unsent === '') storage.removeItem(key);
      else storage.setItem(key, unsent);
    } catch (error) {
      console.warn('[qor] what is written could not be kept:', errorMessageOf(error));
    }
  };
  save();
  const stops = [draft.subscribe(save), queue.subscribe(save)];
  return () => {
    for (const stop of stops) stop();
    storage.removeItem(key); // the pane was closed
  };
}

/** Pasted text is written out. Files and images are gone with the page, and their tokens with them. */
function textOf({ text, attachments }: DraftState): string {
  let written = '';
  let end = 0;
  for (const token of inlineTokens(text)) {
    const attachment = attachments.find(({ kind, n }) => kind === token.kind && n === token.n);
    if (!attachment) continue;
    written += text.slice(end, token.start) + (attachment.kind === 'paste' ? attachment.text : '');
    end = token.end;
  }
  return written + text.slice(end);
}
