/*
 * Describes a file that has no preview and says why, then offers to open it in its default app, to
 * reveal it, and to copy its path. The facts are made ready here and laid out by the frame, with
 * the buttons and their error messages as its children. Opening keeps its state in a hook,
 * revealing in a flag of this component.
 */
import { useState } from 'react';
import type { WorkspaceEntry } from '../../../contract/types/workspace.ts';
import { isOpenableFile } from '../../../shared/openable-files.ts';
import { useCopyToClipboard } from '../hooks/use-copy-to-clipboard.ts';
import { useI18n } from '../i18n-provider.tsx';
import { Button } from '../kit/button.tsx';
import { Icon } from '../kit/icon.tsx';
import { FILE_KINDS, fileKindOf } from './file-kinds.ts';
import { FileInfoFrame } from './file-info-frame.tsx';
import { useOpenInDefaultApp } from './use-open-in-default-app.ts';
import { revealLabelKey, workspace } from './workspace.ts';

export interface FileInfoCardProps {
  projectRoot: string;
  entry: WorkspaceEntry;
  /** Why no preview is shown. */
  reason: string;
}

export function FileInfoCard({ projectRoot, entry, reason }: FileInfoCardProps) {
  const { t, locale } = useI18n();
  const { name, path, size, mtimeMs, birthtimeMs } = entry;
  const { run, pending, error } = useOpenInDefaultApp(projectRoot);
  const { copied, copy } = useCopyToClipboard();
  const [revealFailed, setRevealFailed] = useState(false);
  const { icon, label } = FILE_KINDS[fileKindOf(name)];
  // Decides between the open button and the note that this type is refused. Just one button
  // carries data-first-focus: opening where it is possible, else revealing.
  const canOpen = isOpenableFile(path);
  // A time of zero or less counts as not known, instead of being shown as a date around 1970.
  const timeOf = (time: number) =>
    time > 0
      ? new Date(time).toLocaleString(locale, { dateStyle: 'medium', timeStyle: 'short' })
      : t('folderView.infoUnknown');

  // A rejected call becomes undefined, so it ends in the same message as an answer without ok. The
  // old message goes before the new attempt.
  const reveal = async () => {
    setRevealFailed(false);
    const answer = await workspace()
      .reveal(path)
      .catch(() => undefined);
    if (!answer?.ok) setRevealFailed(true);
  };
  return (
    <FileInfoFrame
      {...{ name, icon, reason, size }}
      kindLabel={t(label)}
      modified={timeOf(mtimeMs)}
      created={timeOf(birthtimeMs)}
      location={pathBelow(projectRoot, path)}
    >
      {canOpen ? (
        <div className="flex flex-col gap-1">
          <Button
            data-first-focus=""
            size="sm"
            disabled={pending}
            data-testid="folder-open-external"
            onClick={() => void run(path)}
          >
            <Icon name="external" />
            {t('folderView.openExternal')}
          </Button>
          <p className="text-center text-meta text-muted-foreground">
            {t(
              /Macintosh|Mac OS X/.test(navigator.userAgent)
                ? 'folderView.openExternalHintMac'
                : 'folderView.openExternalHint',
            )}
          </p>
        </div>
      ) : (
        <p data-testid="folder-open-external-unavailable" className="text-center text-meta text-muted-foreground">
          {t('folderView.openRefusedType')}
        </p>
      )}
      {error && (
        <p role="alert" data-testid="folder-open-external-error" className="text-ui text-destructive">
          {t(error)}
        </p>
      )}
      <div className="flex flex-wrap justify-center gap-2">
        <Button
          data-first-focus={canOpen ? undefined : ''}
          size="sm"
          variant="outline"
          data-testid="folder-reveal"
          onClick={() => void reveal()}
        >
          {t(revealLabelKey())}
        </Button>
        <Button size="sm" variant="outline" data-testid="folder-copy-path" onClick={() => void copy(path)}>
          <Icon name={copied ? 'check' : 'copy'} />
          {t(copied ? 'folderView.copied' : 'folderView.copyPath')}
        </Button>
      </div>
      {revealFailed && (
        <p role="alert" className="text-ui text-destructive">
          {t('folderView.revealFailed')}
        </p>
      )}
    </FileInfoFrame>
  );
}

/**
 * For the root /work/site, the path /work/site/src/app.ts leaves /src/app.ts; splitting and
 * dropping empty parts gives src/app.ts. Backslashes end up as slashes too. The root itself gives
 * an empty text, for which the frame draws no location.
 */
const pathBelow = (root: string, path: string): string =>
  (path.startsWith(root) ? path.slice(root.length) : path).split(/[/\\]/).filter(Boolean).join('/');
