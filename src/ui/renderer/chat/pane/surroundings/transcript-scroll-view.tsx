import { type ReactNode, useEffect, useRef, useState } from 'react';
import { useI18n } from '../../../i18n-provider.tsx';
import type { LoadedSkill } from '../../state/agent-events.ts';
import type { ReadingPosition } from '../../transcript/reading-position.ts';
import { TranscriptViewport } from '../../transcript/transcript-viewport.tsx';
import { SkillBadges } from './skill-badges.tsx';

interface TranscriptScrollViewProps {
  position: ReadingPosition;
  loadedSkills: readonly LoadedSkill[];
  streaming: boolean;
  isEmpty: boolean;
  /** What a screen reader hears of an empty conversation; something else speaks if a question waits. */
  announcesEmpty: boolean;
  emptyState: ReactNode;
  children: ReactNode;
}

/** What was said, for eyes and for screen readers: those are told when an answer is whole, not each piece of it. */
export function TranscriptScrollView(props: TranscriptScrollViewProps) {
  const { position, loadedSkills, streaming, isEmpty, announcesEmpty, emptyState, children } = props;
  const { t } = useI18n();
  return (
    <>
      <span role="status" data-testid="chat-transcript-status" className="sr-only">
        {useFinished(streaming) && t('chatView.responseComplete')}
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

function useFinished(streaming: boolean): boolean {
  const wasStreaming = useRef(streaming);
  const [isFinished, setIsFinished] = useState(false);
  useEffect(() => {
    setIsFinished(wasStreaming.current && !streaming);
    wasStreaming.current = streaming;
  }, [streaming]);
  return isFinished;
}
