import { t } from '../../../../i18n/runtime.ts';
import type { AttachmentNotices } from './attachment-intake.ts';
import type { ComposerAttachmentPolicy } from './attachment-policy.ts';

/** Says what was not attached, and why. `provider` is the subscription that the chat runs on. */
export const attachmentNotices = (notify: (text: string) => void, provider = 'subscription'): AttachmentNotices => ({
  onAttachmentUnavailable: () => notify(t('app.subscriptionAttachmentUnsupported', { provider })),
  onImageAttachmentLimitExceeded: () => notify(t('app.subscriptionImageAttachmentLimitExceeded', { provider })),
  onDropRejected: (count) => notify(t('app.dropRejected', { count })),
  onPastedTextClipped: (lengths) => notify(t('app.pastedTextClipped', { ...lengths })),
});

/** Why a draft cannot be sent with what is attached to it. */
export function attachmentProblem(policy: ComposerAttachmentPolicy, llmModel = ''): string | undefined {
  if (!policy.draftHasUnsupportedAttachment) return undefined;
  if (policy.draftImagesRejectedByModel) return t('app.visionNotSupported', { llmModel });
  const provider = policy.runtimeImageAttachmentProvider ?? policy.runtimeFileAttachmentProvider;
  if (provider) return t('app.subscriptionAttachmentUnsupported', { provider });
  return t('app.subscriptionImageAttachmentLimitExceeded', { provider: 'subscription' });
}
