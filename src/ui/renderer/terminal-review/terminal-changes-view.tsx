/*
 * Turns the latest review snapshot of a terminal into the list and diffs that FileChangesView
 * draws. The store entry gives the snapshot, the failure flag and the reveal request; changesOf
 * reshapes the snapshot, and the caption comes from its warnings. A tab without an entry is drawn
 * as an empty list.
 */
import { useMemo } from 'react';
import type { TerminalFileReviewSnapshot } from '../../../contract/types/terminal.ts';
import { buildTurnChanges, type TurnChanges } from '../chat/transcript/changes/turn-changes.ts';
import { useI18n } from '../i18n-provider.tsx';
import { Icon } from '../kit/icon.tsx';
import { FileChangesView } from './file-changes-view.tsx';
import { pathBelow } from './path-below.ts';
import { useTerminalFileReview } from './terminal-file-reviews.ts';

function changesOf(tabId: string, snapshot: TerminalFileReviewSnapshot | null): TurnChanges {
  const { files = [], cwd = '' } = snapshot ?? {};
  // Each file gets a row, also when it has no review; its operation is then taken as a
  // modification. The label is what follows the last slash: '/w/src/a.ts' gives 'a.ts', and a path
  // without a slash stays whole.
  const rows = files.map(({ path, lastUsed, review }) => ({
    id: `terminal-change:${path}`,
    path,
    label: path.slice(path.lastIndexOf('/') + 1),
    detail: lastUsed?.command ?? '',
    sourceLabel: 'terminal',
    operation: review?.operation ?? 'modify',
    canOpenExternal: false,
  }));
  // Reviews carry paths relative to the folder, unlike the rows: with cwd '/w', '/w/src/a.ts'
  // becomes 'src/a.ts'. Files without a review drop out, and if none is left the review key is
  // omitted below.
  const reviewed = files.flatMap(({ review }) => (review ? [{ ...review, path: pathBelow(cwd, review.path) }] : []));
  return buildTurnChanges({
    files: rows,
    targets: [],
    workspaceRoot: cwd,
    ...(reviewed.length > 0 && {
      review: { sessionId: tabId, turnId: `terminal:${tabId}`, workspaceRoot: cwd, files: reviewed },
    }),
  });
}

/** What agents had changed in the files that the commands of a terminal used. */
export function TerminalChangesView({ tabId, visible }: { tabId: string; visible: boolean }) {
  const { t } = useI18n();
  const { snapshot = null, refreshFailed = false, reveal = null } = useTerminalFileReview(tabId) ?? {};
  // The store keeps the same snapshot object when only the reveal or the failure flag changes, so
  // the list is not rebuilt then.
  const changes = useMemo(() => changesOf(tabId, snapshot), [tabId, snapshot]);
  const warnings = snapshot?.warnings ?? [];
  // The highest blockId wins. toSorted works on a copy, which leaves the order in the shared
  // snapshot alone; without warnings this is undefined.
  const newest = warnings.toSorted((a, b) => b.blockId - a.blockId)[0];
  const caption = newest
    ? t('terminalFileReview.viewCaption', { command: newest.command })
    : t('terminalFileReview.viewCaptionNone');
  const advisory = t('terminalFileReview.advisory');
  // A request without a path, as the tab's badge makes it, falls back to the first file.
  const path = reveal?.path ?? snapshot?.files[0]?.path;
  return (
    <section data-testid="terminal-changes-view" hidden={!visible} className="flex size-full min-h-0 flex-col">
      <header className="flex h-9 shrink-0 items-center gap-2 border-b border-border-subtle px-3">
        <p data-testid="terminal-changes-caption" className="min-w-0 flex-1 truncate text-meta text-muted-foreground">
          {refreshFailed ? `${caption} · ${t('terminalFileReview.refreshFailed')}` : caption}
        </p>
        <button
          type="button"
          data-testid="terminal-changes-advisory"
          aria-label={advisory}
          title={advisory}
          className="inline-flex size-6 items-center justify-center rounded-control text-muted-foreground hover:text-foreground"
        >
          <Icon name="info" />
        </button>
      </header>
      <FileChangesView
        changes={changes}
        reveal={reveal && path ? { token: reveal.token, path } : undefined}
        emptyDetail={t('terminalFileReview.diffUnavailable')}
      />
    </section>
  );
}
