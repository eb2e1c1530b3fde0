/*
 * Words the one line of a desktop notification from an approval request. The paths are masked
 * first, the action is phrased from that copy and masked again, and a request with a session also
 * gets the title of its conversation.
 */
import { t } from '../../../i18n/runtime.ts';
import { clipCharacters, describeApprovalAction } from '../../../shared/approval-action.ts';
import { maskSensitiveData } from '../../../shared/dlp/personal-data.ts';
import { deriveSessionTitle } from '../../../shared/session-title.ts';
import { stagedOriginFor } from '../../../shared/staged-origins.ts';
import type { ApprovalRequest } from '../contracts.ts';

// The line that the desktop shows while the window may be out of sight. Anybody can read it over a shoulder.

const ACTION_CHARACTERS = 30;
const TITLE_CHARACTERS = 30;

const mask = (text: string) => maskSensitiveData(text).masked;

export function approvalNotificationBody(
  request: ApprovalRequest,
  titleOf?: (sessionId: string) => string | undefined,
): string {
  const { args, target, outOfAllowedDir, sessionId, trustOrigin } = request;
  const maskedText = (value: unknown) => (typeof value === 'string' ? mask(value) : undefined);
  // The spread keeps the other fields, but args is replaced whole, so no argument besides the two
  // paths gets through.
  const masked = {
    ...request,
    args: { path: maskedText(args['path']), filePath: maskedText(args['filePath']) }, // no other is part of the sentence
    target: target && { filePath: mask(target.filePath) },
    outOfAllowedDir: outOfAllowedDir && { candidatePath: mask(outOfAllowedDir.candidatePath) },
  };
  // Masked once more because fields such as the tool name went in as they were.
  const action = mask(describeApprovalAction(masked, t, ACTION_CHARACTERS));
  if (sessionId === undefined) return action;

  // Masking precedes clipping, since a sensitive value cut in half might no longer be recognised.
  // An empty title falls back to the derived one.
  const title = clipCharacters(mask(titleOf?.(sessionId) || deriveSessionTitle({ sessionId }, t)), TITLE_CHARACTERS);
  const staged = stagedOriginFor(trustOrigin);
  return staged
    ? t('be_approvalGate.stagedConversationNotification', { action, origin: t(staged.labelKey), title })
    : t('be_approvalGate.conversationNotification', { action, title });
}
