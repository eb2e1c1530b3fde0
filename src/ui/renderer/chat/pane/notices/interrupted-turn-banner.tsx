import type {
  AssistantEntry,
  ToolGroupEntry,
  TranscriptEntries,
  TranscriptEntry,
  UserEntry,
} from '../../../../../shared/transcript-entries.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { Button } from '../../../kit/button.tsx';
import { Band } from './band.tsx';

export type InterruptedTurnOffer = 'resume' | 'unanswered';

/** How the conversation can go on where it stopped: an answer was cut short, or a message was never answered. */
export function interruptedTurnOffer(entries: TranscriptEntries): InterruptedTurnOffer | undefined {
  const last = entries.findLast(isPartOfConversation);
  if (last?.kind === 'user') return last.awaitingHostId || last.injectHint ? undefined : 'unanswered';
  if (last?.kind === 'assistant') return last.interrupted ? 'resume' : undefined;
  return last ? 'resume' : undefined;
}

/** A notice of what went wrong is not: behind it stands what was said last. */
function isPartOfConversation(entry: TranscriptEntry): entry is UserEntry | AssistantEntry | ToolGroupEntry {
  if (entry.kind === 'assistant') return entry.systemNotice === undefined && !entry.terminalError;
  return entry.kind === 'user' || entry.kind === 'tool_group';
}

interface InterruptedTurnBannerProps {
  offer: InterruptedTurnOffer | undefined;
  onContinue: () => void;
}

export function InterruptedTurnBanner({ offer, onContinue }: InterruptedTurnBannerProps) {
  const { t } = useI18n();
  if (!offer) return null;
  return (
    <Band
      tone="info"
      data-testid="interrupted-turn-banner"
      data-offer={offer}
      actions={
        <Button size="sm" variant="outline" data-testid="interrupted-turn-continue" onClick={onContinue}>
          {t('chatView.interruptedTurnContinue')}
        </Button>
      }
    >
      {t(offer === 'resume' ? 'chatView.interruptedTurnResumeNotice' : 'chatView.interruptedTurnUnansweredNotice')}
    </Band>
  );
}
