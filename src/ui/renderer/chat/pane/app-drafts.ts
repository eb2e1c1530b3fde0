import { useSyncExternalStore } from 'react';
import { Emitter } from '../../../../shared/event.ts';
import { stagedEnvelopeCard } from '../../../../shared/staged-origins.ts';
import type { ComposerDraft } from '../composer/composer-draft.ts';

export interface AppDraft {
  text: string;
  /** Names the app: "app:board". */
  source: string;
}

/**
 * What apps propose to say. It goes into an empty composer, else it waits beside what the user writes. As long as the
 * app's words are in a message, the message says that they are the app's.
 */
export class AppDrafts {
  readonly #draft: Pick<ComposerDraft, 'getSnapshot' | 'setText'>;
  readonly #changed = new Emitter<void>();
  #waiting: AppDraft | undefined;
  #taken: AppDraft | undefined;

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): AppDraft | undefined => this.#waiting;

  constructor(draft: Pick<ComposerDraft, 'getSnapshot' | 'setText'>) {
    this.#draft = draft;
  }

  readonly stage = (message: string, source: string): void => {
    this.#wait({ text: stagedEnvelopeCard(message)?.prompt ?? message, source });
    if (this.#draft.getSnapshot().text.trim() === '') this.take();
  };

  readonly take = (): void => {
    if (!this.#waiting) return;
    this.#taken = this.#waiting;
    this.#draft.setText(this.#waiting.text);
    this.#wait(undefined);
  };

  readonly dismiss = (): void => this.#wait(undefined);

  readonly sourceOf = (text: string): string | undefined =>
    this.#taken && text.includes(this.#taken.text.trim()) ? this.#taken.source : undefined;

  /** The text without what an app put into it. */
  readonly ownWordsIn = (text: string): string =>
    this.#taken ? text.replace(this.#taken.text.trim(), () => '').trim() : text;

  #wait(draft: AppDraft | undefined): void {
    this.#waiting = draft;
    this.#changed.fire();
  }
}

export const useAppDraft = (drafts: AppDrafts): AppDraft | undefined =>
  useSyncExternalStore(drafts.subscribe, drafts.getSnapshot);
