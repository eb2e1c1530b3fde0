/*
 * Draws the first request of a queue as a card: a title, the position in the queue, and one of
 * three bodies chosen by the kind of request. All bodies get the same request, label, lock and
 * answer function, and only the tool panel also gets the proposal, the reviewer suggestion and the
 * way to the permanent denials. Answers pass through a local wrapper that drops them while the
 * card is locked.
 */
import { useId } from 'react';
import type { Translate } from '../../../i18n/runtime.ts';
import { describeApprovalAction } from '../../../shared/approval-action.ts';
import type { ApprovalCard } from '../../../shared/approval.ts';
import { resolveUserApprovalVerdict } from '../../../shared/permission-vocabulary.ts';
import { useI18n } from '../i18n-provider.tsx';
import { cn } from '../kit/class-names.ts';
import { Icon } from '../kit/icon.tsx';
import { TEST_IDS } from '../kit/test-ids.ts';
import { BrowserSiteApprovalCard, originOf } from './browser-site-approval-card.tsx';
import { EgressApprovalCard } from './egress-approval-card.tsx';
import type { ReviewerSuggestion } from './reviewer-suggestion.ts';
import { ToolApprovalPanel } from './tool-approval-panel.tsx';
import { canonicalArgs, type OnDecide } from './use-card-answer.ts';

export interface ApprovalLaneCardProps {
  /** The oldest first; it alone is shown. */
  queue: readonly ApprovalCard[];
  /**
   * The dock passes an empty string when the question comes from the pane's own conversation or
   * from none.
   */
  conversationLabel: string;
  /**
   * An answer to point out on the card. It reaches only the tool panel and decides nothing here.
   */
  proposedChoice?: string | null;
  onDecide: OnDecide;
  onOpenPermanentDeny?: () => void;
  /**
   * While true, no answer from any body gets through to onDecide.
   */
  interactionLocked?: boolean;
  reviewerSuggestion?: ReviewerSuggestion | null;
}

export function ApprovalLaneCard(props: ApprovalLaneCardProps) {
  const { queue, conversationLabel, interactionLocked = false, onDecide } = props;
  const { t } = useI18n();
  const titleId = useId();
  const [request] = queue;
  if (!request) return null;

  // The lock is checked here once for all bodies, so a body that still calls back while locked has
  // no effect.
  const decide: OnDecide = (choice, rememberPattern, extras) => {
    if (interactionLocked) return;
    if (extras) onDecide(choice, rememberPattern, extras);
    else onDecide(choice, rememberPattern);
  };
  const card = { request, conversationLabel, interactionLocked, onDecide: decide };
  const isHighRisk = resolveUserApprovalVerdict(request) === 'high';
  // Each body has the request id as its key, so the next request mounts a new one and inherits no
  // typed text or selection from the card before it.
  return (
    <section
      role="region"
      aria-labelledby={titleId}
      data-testid="approval-lane-card"
      data-approval-request-id={request.id}
      data-approval-tool-name={request.toolName}
      data-approval-args={canonicalArgs(request)}
      className="@container flex max-h-[inherit] flex-col gap-3 rounded-card border border-border-strong bg-popover px-4 py-3.5 text-popover-foreground shadow-card"
    >
      <header className="flex items-center gap-2">
        <Icon name="shieldAlert" className={cn('size-[1.15rem]!', isHighRisk ? 'text-destructive' : 'text-warning')} />
        <h3 id={titleId} className="min-w-0 flex-1 text-read font-semibold wrap-anywhere">
          {approvalTitle(request, t)}
        </h3>
        {queue.length > 1 && (
          <span
            data-testid={TEST_IDS.approvalDockQueueDepth}
            aria-label={t('toolApprovalDialog.pendingCount', { count: queue.length - 1 })}
            className="text-meta text-muted-foreground tabular-nums"
          >
            {`1 / ${queue.length}`}
          </span>
        )}
      </header>
      {request.kind === 'egress-host' ? (
        <EgressApprovalCard key={request.id} {...card} />
      ) : request.browserSite ? (
        <BrowserSiteApprovalCard key={request.id} {...card} />
      ) : (
        <ToolApprovalPanel
          key={request.id}
          {...card}
          onOpenPermanentDeny={props.onOpenPermanentDeny}
          proposedChoice={props.proposedChoice ?? null}
          reviewerSuggestion={props.reviewerSuggestion ?? null}
        />
      )}
    </section>
  );
}

/**
 * Takes the server's name out of the tool name: 'mcp:files:elicitation' gives 'files'. The group
 * is greedy, so a name with colons in it stays whole.
 */
const SERVER = /^mcp:(.+):elicitation$/;

/**
 * The first two tests follow the same order as the choice of the body above, so that title and
 * body speak of the same kind of question. The more general description comes last, when no
 * special case fits.
 */
function approvalTitle(request: ApprovalCard, t: Translate): string {
  const { kind, browserSite, toolName, reason } = request;
  if (kind === 'egress-host') return t('egressApprovalCard.title');
  if (browserSite) return t('toolApprovalDialog.siteTitle', { origin: originOf(browserSite.url) });
  if (request.userOwnedSurface === 'browser') return t('toolApprovalDialog.ownTabTitle');
  const server = SERVER.exec(toolName)?.[1];
  if (server) return t('toolApprovalDialog.titleInput', { server });
  // For this tool name the reason itself serves as the title.
  if (toolName === '/permission mode') return reason;
  return describeApprovalAction(request, t);
}
