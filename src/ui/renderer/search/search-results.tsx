/*
 * Provides the two building blocks of the search results: a titled section with a count, and a
 * clickable row within it. The section shows whatever rows it is given as children, and the count
 * is passed separately.
 */
import type { ReactNode } from 'react';
import { useI18n } from '../i18n-provider.tsx';
import { Icon, type IconName } from '../kit/icon.tsx';

interface UnifiedSearchSectionProps {
  title: string;
  count: number;
  icon: IconName;
  /**
   * While true, the header shows the searching text in place of the count, and the section is
   * marked busy for screen readers.
   */
  loading: boolean;
  children: ReactNode;
}

export function UnifiedSearchSection({ title, count, icon, loading, children }: UnifiedSearchSectionProps) {
  const { t } = useI18n();
  // An empty section disappears only once the search is done, so it stays in view while results
  // may still come.
  if (!loading && count === 0) return null;
  return (
    <section data-testid={`unified-search-section-${title}`} aria-label={title} aria-busy={loading}>
      <header className="flex h-8 items-center gap-2 px-2 text-meta font-medium text-muted-foreground">
        <Icon name={icon} className="size-3.5!" />
        <h3>{title}</h3>
        <span className="rounded-code border border-border px-1 text-tiny tabular-nums">
          {loading ? t('unifiedSearchPanel.searching') : count}
        </span>
      </header>
      <ul>{children}</ul>
    </section>
  );
}

interface UnifiedSearchRowProps {
  label: string;
  /**
   * A short remark at the right edge, such as an age; left out when empty.
   */
  meta?: string | undefined;
  icon: IconName;
  onClick: () => void;
  /** The text that was found. */
  children?: ReactNode;
}

/**
 * The button carries data-search-row, the attribute by which the search panel finds its rows for
 * the arrow keys. Without it a row would be skipped.
 */
export function UnifiedSearchRow({ label, meta, icon, onClick, children }: UnifiedSearchRowProps) {
  return (
    <li>
      <button
        type="button"
        data-search-row=""
        onClick={onClick}
        className="focus-inside flex w-full gap-2 rounded-control px-2 py-1.5 text-left hover:bg-accent/60 focus-visible:bg-accent active:bg-accent"
      >
        <Icon name={icon} className="mt-0.5 text-muted-foreground" />
        <span className="min-w-0 flex-1">
          <span className="flex items-baseline gap-2">
            <span className="min-w-0 flex-1 truncate text-ui font-medium">{label}</span>
            {meta && <span className="shrink-0 text-meta text-muted-foreground">{meta}</span>}
          </span>
          {children && <span className="line-clamp-2 text-meta text-muted-foreground">{children}</span>}
        </span>
      </button>
    </li>
  );
}
