import { type ReactNode, useState, useSyncExternalStore } from 'react';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { cn } from '../../kit/class-names.ts';
import { Icon } from '../../kit/icon.tsx';
import { ReadingPosition, ReadingPositionContext } from './reading-position.ts';

interface TranscriptViewportProps {
  children: ReactNode;
  /** For an owner that moves the text itself, or tells when the view is shown again. */
  position?: ReadingPosition;
  className?: string;
}

/** What a transcript is read in: one column that scrolls, follows the end while it is read there, and leads back to it. */
export function TranscriptViewport({ children, position: given, className }: TranscriptViewportProps) {
  const [own] = useState(() => new ReadingPosition());
  const position = given ?? own;
  return (
    <ReadingPositionContext value={position}>
      <div className={cn('relative flex min-h-0 min-w-0 flex-1 flex-col', className)}>
        <div
          ref={position.attach}
          tabIndex={-1}
          data-chat-scroll-viewport=""
          className="min-h-0 flex-1 overflow-x-hidden overflow-y-scroll overscroll-contain pl-(--scrollbar-size)"
        >
          {/* The scroll bar has its like at the left, so that the column stands exactly over the composer. */}
          <div className="mx-auto w-[min(48rem,100%-2rem+2*var(--scrollbar-size))] py-4">{children}</div>
        </div>
        <ToEndButton position={position} />
      </div>
    </ReadingPositionContext>
  );
}

function ToEndButton({ position }: { position: ReadingPosition }) {
  const { t } = useI18n();
  const { atEnd, hasNews } = useSyncExternalStore(position.subscribe, position.getSnapshot);
  if (atEnd) return null;
  const label = hasNews ? t('transcript.toEndWithNews') : t('transcript.toEnd');
  return (
    <Button
      variant="outline"
      size="icon"
      aria-label={label}
      title={label}
      onClick={position.toEnd}
      className="absolute! bottom-3 left-1/2 z-10 size-8! -translate-x-1/2 rounded-full! border-border-strong! bg-popover! shadow-menu"
    >
      <Icon name="arrowDown" />
      {hasNews && <span className="absolute top-0 right-0 size-2 rounded-full bg-info" />}
    </Button>
  );
}
