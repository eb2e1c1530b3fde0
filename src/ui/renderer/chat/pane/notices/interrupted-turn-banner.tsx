/*
 * Works out from the transcript whether a conversation stopped midway, and shows a band with a
 * button to go on. The offer is computed apart from the banner, so PaneBands can rank it among
 * other notices first.
 */
import type { TranscriptEntries, TranscriptEntry } from '../../../../../shared/transcript-entries.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { Button } from '../../../kit/button.tsx';
import { Band } from './band.tsx';

export type InterruptedTurnOffer = 'resume' | 'unanswered';

/** How the conversation can go on where it stopped: an answer was cut short, or a message was never answered. */
export function interruptedTurnOffer(entries: TranscriptEntries): InterruptedTurnOffer | undefined {
  // Without a match the index is -1 and last is undefined, so an empty transcript gives no offer.
  const at = entries.findLastIndex(isPartOfConversation);
  const last = entries[at];
  // A message followed only by a failure notice still counts as unanswered, because the search
  // steps over the notice.
  if (last?.kind === 'user') return last.awaitingHostId || last.injectHint ? undefined : 'unanswered';
  // The slice looks for failures behind the answer: for user, answer, failure it starts at 1,
  // finds the failure and offers 'resume'.
  if (last?.kind === 'assistant') return last.interrupted || entries.slice(at).some(isFailure) ? 'resume' : undefined;
  // What remains is a tool group, after which no answer came.
  return last ? 'resume' : undefined;
}

/** A notice of what went wrong is not: behind it stands what was said last. */
const isPartOfConversation = (entry: TranscriptEntry): boolean =>
  entry.kind === 'assistant' ? !isFailure(entry) : entry.kind === 'user' || entry.kind === 'tool_group';

const isFailure = (entry: TranscriptEntry): boolean =>
  entry.kind === 'assistant' && (entry.systemNotice !== undefined || entry.terminalError === true);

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
