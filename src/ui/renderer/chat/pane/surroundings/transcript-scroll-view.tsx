import type { ReactNode } from 'react';
import { useI18n } from '../../../i18n-provider.tsx';
import type { LoadedSkill } from '../../state/agent-events.ts';
import type { ReadingPosition } from '../../transcript/reading-position.ts';
import { TranscriptViewport } from '../../transcript/transcript-viewport.tsx';
import { SkillBadges } from './skill-badges.tsx';

interface TranscriptScrollViewProps {
  position: ReadingPosition;
  loadedSkills: readonly LoadedSkill[];
  streaming: boolean;
  /** The latest turn ended with an answer; it did not fail and was not stopped. */
  isAnswered: boolean;
  isEmpty: boolean;
  /** What a screen reader hears of an empty conversation; something else speaks if a question waits. */
  announcesEmpty: boolean;
  emptyState: ReactNode;
  children: ReactNode;
}

/** What was said, for eyes and for screen readers: those are told when an answer is whole, not each piece of it. */
export function TranscriptScrollView(props: TranscriptScrollViewProps) {
  const { position, loadedSkills, streaming, isAnswered, isEmpty, announcesEmpty, emptyState, children } = props;
  const { t } = useI18n();
  return (
    <>
      <span role="status" data-testid="chat-transcript-status" className="sr-only">
        {isAnswered && !streaming && t('chatView.responseComplete')}
      </span>
      <TranscriptViewport position={position}>
        <div
          role="log"
          aria-label={t('chatView.transcriptLabel')}
          aria-busy={streaming}
          aria-live="off"
          data-testid="chat-transcript-log"
        >
          <SkillBadges skills={loadedSkills} />
          {isEmpty && (
            <>
              {announcesEmpty && <p className="sr-only">{t('chatView.emptyState')}</p>}
              {emptyState}
            </>
          )}
          {children}
        </div>
      </TranscriptViewport>
    </>
  );
}
