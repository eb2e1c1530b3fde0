/*
 * Small displays for file changes: line counts in two styles and a coloured icon for the kind of
 * operation. `FileChangeCounts` combines the counts and the icon for one row, while the other
 * pieces can be used alone. None of them keeps state; everything drawn comes from the props, the
 * glyph table and the translations.
 */
import { useI18n } from '../../../i18n-provider.tsx';
import { cn } from '../../../kit/class-names.ts';
import { Icon, type IconName } from '../../../kit/icon.tsx';
import type { ChangeOperation, FileChangeRow } from './turn-changes.ts';

/** How many lines came and went; a side without any is left out. */
export function ChangedLines({ added, removed, className }: { added: number; removed: number; className?: string }) {
  const { t } = useI18n();
  // With 3 added and 0 removed only `+3` is drawn. The comparisons give false for 0, which React
  // leaves out, whereas `added && …` would print the 0 itself.
  return (
    <span className={cn('flex shrink-0 gap-1 font-mono tabular-nums', className)}>
      {added > 0 && (
        <span className="text-success" aria-label={t('fileEditDiff.addedLinesAriaLabel', { count: added })}>
          +{added}
        </span>
      )}
      {removed > 0 && (
        <span className="text-destructive" aria-label={t('fileEditDiff.removedLinesAriaLabel', { count: removed })}>
          −{removed}
        </span>
      )}
    </span>
  );
}

type Counts = Pick<FileChangeRow, 'added' | 'removed' | 'countsKnown'>;

/** Both counts, also when they are 0. A change that was not counted shows a dash, never 0. */
export function ChangeCounts({ counts, testId }: { counts: Counts; testId?: string }) {
  const { added, removed, countsKnown } = counts;
  // For 3 added and 0 removed this shows `+3 −0`. When `countsKnown` is false both sides become a
  // muted dash, whatever numbers the row holds.
  return (
    <span data-testid={testId} className="flex shrink-0 gap-1 font-mono text-meta tabular-nums">
      <span className={countsKnown ? 'text-success' : 'text-muted-foreground'}>{countsKnown ? `+${added}` : '—'}</span>
      <span className={countsKnown ? 'text-destructive' : 'text-muted-foreground'}>
        {countsKnown ? `−${removed}` : '—'}
      </span>
    </span>
  );
}

/**
 * The `Record` type demands an entry for each operation, so a new `ChangeOperation` fails to
 * compile until it has an icon and a colour.
 */
const glyphs: Record<ChangeOperation, [IconName, string]> = {
  create: ['add', 'text-success'],
  write: ['editFile', 'text-info'],
  modify: ['edit', 'text-info'],
  delete: ['minus', 'text-destructive'],
  move: ['arrowRight', 'text-muted-foreground'],
};

export function OperationGlyph({
  operation,
  title,
  testId,
}: {
  operation: ChangeOperation;
  title: string;
  testId?: string;
}) {
  // The icon has no text beside it, so `title` serves as both its accessible name and its tooltip.
  // The caller supplies it ready to read, as nothing is translated here.
  const [icon, colour] = glyphs[operation];
  return (
    <span role="img" aria-label={title} title={title} data-testid={testId} className={cn('inline-flex', colour)}>
      <Icon name={icon} className="size-3.5!" />
    </span>
  );
}

/** For a row of the side panel's file list. */
export function FileChangeCounts({ change, operationTitle }: { change: FileChangeRow; operationTitle: string }) {
  return (
    <span className="flex shrink-0 items-center gap-2">
      <ChangeCounts counts={change} testId="chat-side-panel-file-change-counts" />
      <OperationGlyph
        operation={change.operation}
        title={operationTitle}
        testId="chat-side-panel-file-change-operation"
      />
    </span>
  );
}
