import { ApprovalLaneCard } from '../../approvals/approval-lane-card.tsx';
import { useApproval } from '../../approvals/approval-queue.ts';
import { useReviewerSuggestion } from '../../approvals/reviewer-suggestion.ts';
import { useOpenSettings } from '../../notices/open-settings.ts';

/** What the agent of a side chat may not do alone. The pane asks it only while the side chat is out of sight. */
export function SideChatApprovals({ sessionId }: { sessionId: string }) {
  const { queue: all, proposal, decide } = useApproval();
  const { reviewerSuggestion } = useReviewerSuggestion();
  const openSettings = useOpenSettings();
  const queue = all.filter((request) => request.sessionId === sessionId);
  const [request] = queue;
  if (!request) return null;
  return (
    <div data-testid="side-chat-approvals" className="max-h-[60cqh]">
      <ApprovalLaneCard
        queue={queue}
        conversationLabel=""
        onDecide={(choice, rememberPattern, extras) => void decide(request.id, choice, rememberPattern, extras)}
        onOpenPermanentDeny={() => openSettings('permissions')}
        proposedChoice={proposal?.requestId === request.id ? proposal.choice : null}
        reviewerSuggestion={reviewerSuggestion}
      />
    </div>
  );
}
