import type { QorNamespace } from '../../../bridge/globals.ts';
import { t } from '../../../i18n/runtime.ts';
import { toolDisplayName } from '../chat/transcript/tools/tool-names.ts';
import { defineSlots } from '../shell/slot-lists.ts';
import type { WindowServices } from '../shell/window-services.ts';
import { ApprovalDock } from './approval-dock.tsx';
import { ApprovalQueue } from './approval-queue.ts';
import { ReviewerSuggestions } from './reviewer-suggestion.ts';

/**
 * Merges these keys into the shared interface; they must agree with what create returns below.
 */
declare module '../shell/window-services.ts' {
  interface WindowServices {
    approvals: ApprovalQueue;
    claims: ApprovalQueue['claims'];
    reviewerSuggestions: Pick<ReviewerSuggestions, 'getSnapshot' | 'subscribe'>;
  }
}

/**
 * It has no suggestion and never notifies, but subscribe still returns a function, because
 * subscribers call the result to unsubscribe.
 */
const noSuggestions: WindowServices['reviewerSuggestions'] = { getSnapshot: () => null, subscribe: () => () => {} };

export default defineSlots({
  services: [
    {
      key: 'approvals',
      order: 4,
      create: ({ accessibilitySignals, notify }) => {
        // The global may be missing altogether, hence the empty object: both bridges are then
        // undefined instead of the destructuring throwing.
        const { approval, permission } = (globalThis as { qor?: Partial<QorNamespace> }).qor ?? {};
        const approvals = new ApprovalQueue(approval, accessibilitySignals);
        approvals.start();
        const reviewerSuggestions = permission
          ? new ReviewerSuggestions(permission, ({ toolName }) => {
              const tool = toolDisplayName(toolName, undefined, t);
              notify({ severity: 'info', message: t('toolApprovalDialog.approvalHit', { tool }) });
            })
          : noSuggestions;
        return { approvals, claims: approvals.claims, reviewerSuggestions };
      },
    },
  ],
  approvalDock: [{ key: 'approvals', order: 10, view: ApprovalDock }],
});
