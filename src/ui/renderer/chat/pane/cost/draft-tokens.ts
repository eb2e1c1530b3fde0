/*
 * Builds the content parts that a draft would send, the expanded text first and then the resources
 * and images, and lets the shared estimator count them together.
 */
import type { UserContentPart } from '../../../../../shared/chat-message.ts';
import { estimateUserMessageTokens } from '../../../../../shared/user-message-tokens.ts';
import type { ComposerAttachment } from '../../composer/composer-attachment.ts';
import { expandDraft } from '../../composer/expand-draft.ts';

/** What the message that is being written would add to the conversation. */
export function draftTokens(text: string, attachments: readonly ComposerAttachment[]): number {
  // A draft of nothing but white space counts 0, even with attachments beside it.
  if (text.trim() === '') return 0;
  const parts = attachments.flatMap((attachment): UserContentPart[] => {
    if (attachment.kind === 'resource') return [{ type: 'text', text: attachment.text }];
    if (attachment.kind !== 'image') return []; // it stands in the text
    // An image is described to the estimator by its type and its measures.
    const { mimeType, width, height } = attachment;
    return [{ type: 'image', image: '', mimeType, width, height }];
  });
  return estimateUserMessageTokens([{ type: 'text', text: expandDraft(text, attachments) }, ...parts]);
}
