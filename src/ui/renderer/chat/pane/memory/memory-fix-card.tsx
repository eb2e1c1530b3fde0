/*
 * Draws a small card with one memory note's title and content, a hint and a close button. It keeps
 * no state: the note comes in as a prop and the button calls onDismiss, so the caller decides when
 * the card goes. In this pane both come from the memoryFixes store, where a dismissal clears the
 * entry of the chat group.
 */
import { useI18n } from '../../../i18n-provider.tsx';
import { Icon } from '../../../kit/icon.tsx';
import type { FixedMemory } from './memory-fixes.ts';

/** Stands over the composer while the user says what is wrong with a note. */
export function MemoryFixCard({ memory, onDismiss }: { memory: FixedMemory; onDismiss: () => void }) {
  const { t } = useI18n();
  // The section's accessible name and its visible heading use the same label. Long content is cut
  // to three lines, so a big note cannot push the composer away.
  return (
    <section
      data-testid="memory-fix-card"
      aria-label={t('memorySaveNotice.fixCardLabel')}
      className="rounded-card border border-border bg-card px-3 py-2 text-ui"
    >
      <header className="flex items-center gap-2">
        <span className="flex-1 text-meta text-muted-foreground">{t('memorySaveNotice.fixCardLabel')}</span>
        <button
          type="button"
          aria-label={t('memorySaveNotice.fixCardDismiss')}
          title={t('memorySaveNotice.fixCardDismiss')}
          onClick={onDismiss}
          className="flex size-6 items-center justify-center rounded-control hover:bg-accent/60"
        >
          <Icon name="close" className="size-3.5!" />
        </button>
      </header>
      <p className="font-medium">{memory.title}</p>
      <p className="line-clamp-3 text-muted-foreground">{memory.content}</p>
      <p className="mt-1 text-meta text-muted-foreground">{t('memorySaveNotice.fixCardHint')}</p>
    </section>
  );
}
