/*
 * Shows a list of changed files with the diff of the selected one below it. The selection comes
 * from two sources: the last reveal request and the user's last click. The token of the request
 * tells which of them is newer, so no effect is needed to copy the request into the state.
 */
import { useState } from 'react';
import { FileChangeCounts } from '../chat/transcript/changes/changed-lines.tsx';
import { FileEditDiff } from '../chat/transcript/changes/file-edit-diff.tsx';
import { PathText } from '../chat/transcript/changes/file-name.tsx';
import type { TurnChanges } from '../chat/transcript/changes/turn-changes.ts';
import { useI18n } from '../i18n-provider.tsx';
import type { FileReviewReveal } from './terminal-file-reviews.ts';

interface FileChangesViewProps {
  changes: Pick<TurnChanges, 'changedFiles'>;
  /** The file that was asked for last. The user may have chosen another one since. */
  reveal: Required<FileReviewReveal> | undefined;
  emptyDetail: string;
}

/** Changed files, and below them what has changed in the chosen one. */
export function FileChangesView({ changes: { changedFiles }, reveal, emptyDetail }: FileChangesViewProps) {
  const { t } = useI18n();
  // The token is that of the request in force at the time of the click.
  const [choice, setChoice] = useState<{ path: string; token: number | undefined }>();
  // Say a request for a has token 1. Clicking b stores b with token 1, the tokens match and b
  // stays. A request with token 2 then wins with its own path. If the request goes away
  // altogether, the clicked path is kept.
  const isNewer = choice === undefined || choice.token !== reveal?.token;
  const chosen = isNewer ? (reveal?.path ?? choice?.path) : choice.path;
  // If the chosen path is not among the changed files, no button is pressed and the lower part
  // stays blank.
  const row = changedFiles.find(({ path }) => path === chosen);
  // A file without a review counts as one without hunks and shows emptyDetail.
  const hunks = row?.review?.hunks ?? [];
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <ul className="max-h-[40%] shrink-0 overflow-y-auto border-b border-border-subtle p-1">
        {changedFiles.map((change) => (
          <li key={change.path}>
            <button
              type="button"
              aria-pressed={change === row}
              data-testid="terminal-changed-file"
              title={change.path}
              onClick={() => setChoice({ path: change.path, token: reveal?.token })}
              className="focus-inside flex h-8 w-full items-center gap-2 rounded-control px-2 text-left text-ui hover:bg-accent/60 aria-pressed:bg-accent"
            >
              <PathText path={change.displayPath} className="flex-1" />
              <FileChangeCounts change={change} operationTitle={t(`fileEditDiff.operation.${change.operation}`)} />
            </button>
          </li>
        ))}
      </ul>
      <div className="min-h-0 flex-1 overflow-y-auto p-3">
        {row && hunks.length > 0 && (
          <FileEditDiff
            data={{ path: row.displayPath, tool: 'edit_file', isNewFile: row.operation === 'create', hunks }}
          />
        )}
        {row && hunks.length === 0 && <p className="text-ui text-muted-foreground">{emptyDetail}</p>}
      </div>
    </div>
  );
}
