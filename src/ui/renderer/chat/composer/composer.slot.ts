/*
 * Registers a window service that starts as an empty map, from which other code can look up the
 * draft and attachment intake of a chat group's open composer.
 */
import { defineSlots } from '../../shell/slot-lists.ts';
import type { AttachmentIntake } from './attachment-intake.ts';
import type { ComposerDraft } from './composer-draft.ts';

export interface OpenComposer {
  draft: ComposerDraft;
  attachments: AttachmentIntake;
}

declare module '../../shell/window-services.ts' {
  interface WindowServices {
    /** By chat group. */
    composers: Map<string, OpenComposer>;
  }
}

export default defineSlots({ services: [{ key: 'composers', order: 5, create: () => ({ composers: new Map() }) }] });
