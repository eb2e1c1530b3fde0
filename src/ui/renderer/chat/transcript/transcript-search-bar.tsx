/*
 * Draws the search bar from a search object that its caller owns, and keeps no state itself.
 * Typing goes to changeQuery, while the keys in the field and the buttons beside it call the same
 * functions for stepping and closing. A closed search draws nothing.
 */
import type { KeyboardEvent } from 'react';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Input } from '../../kit/form.tsx';
import { Icon, type IconName } from '../../kit/icon.tsx';
import type { TranscriptSearch } from './transcript-search.ts';

/** Over the conversation that is searched. */
export function TranscriptSearchBar({ search }: { search: TranscriptSearch }) {
  // The hook runs before the early return, because React needs the same hooks in each drawing,
  // open or closed.
  const { t } = useI18n();
  const { open, query, matches, matchIdx, caseSensitive, nextMatch, prevMatch, closeOverlay } = search;
  if (!open) return null;
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method composes a character, Enter and Escape belong to it and must neither
    // step nor close.
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Escape') closeOverlay();
    else if (event.key === 'Enter') (event.shiftKey ? prevMatch : nextMatch)();
    else return;
    // Reached after Escape and Enter alone. Other keys have returned by now, since preventing them
    // would keep text out of the field.
    event.preventDefault();
  };
  // Indexes start at zero and the shown count at one: matchIdx 0 of 3 matches reads as 1 of 3.
  // Without matches the other text is chosen, so "1 of 0" does not appear.
  const count = { current: matchIdx + 1, total: matches.length };
  return (
    <div
      role="search"
      data-testid="transcript-search"
      className="absolute top-2 right-4 left-4 z-20 ml-auto flex max-w-96 items-center gap-1 rounded-card border border-border-strong bg-popover p-1 shadow-menu"
    >
      <Input
        autoFocus
        aria-label={t('transcript.searchLabel')}
        placeholder={t('transcript.searchLabel')}
        value={query}
        onChange={(event) => search.changeQuery(event.target.value)}
        onKeyDown={onKeyDown}
        className="focus-inside min-w-0 flex-1 border-transparent! bg-transparent!"
      />
      {query && (
        <span aria-live="polite" className="shrink-0 px-1 text-meta text-muted-foreground tabular-nums">
          {matches.length > 0 ? t('transcript.searchCount', count) : t('transcript.searchNothing')}
        </span>
      )}
      <Button
        size="icon-xs"
        variant="ghost"
        aria-label={t('transcript.searchCase')}
        title={t('transcript.searchCase')}
        aria-pressed={caseSensitive}
        onClick={search.toggleCase}
      >
        Aa
      </Button>
      <SearchButton icon="chevronUp" label={t('transcript.searchPrevious')} onClick={prevMatch} />
      <SearchButton icon="chevronDown" label={t('transcript.searchNext')} onClick={nextMatch} />
      <SearchButton icon="close" label={t('transcript.searchClose')} onClick={closeOverlay} />
    </div>
  );
}

/**
 * The icon has no text of its own, so the label serves both as accessible name and as tooltip.
 */
function SearchButton({ icon, label, onClick }: { icon: IconName; label: string; onClick: () => void }) {
  return (
    <Button size="icon-xs" variant="ghost" aria-label={label} title={label} onClick={onClick}>
      <Icon name={icon} className="size-3.5!" />
    </Button>
  );
}
