/*
 * Chooses how a file of the folder is shown: as an image, as rendered Markdown, as text with or
 * without highlighting, or as a card of facts. The kind taken from the name decides whether the
 * file is read at all, and the answer of the preview bridge then helps to decide the view. A
 * failed read and a kind without preview both end at the card.
 */
import { type ReactNode, useEffect, useState } from 'react';
import type { QorNamespace } from '../../../bridge/globals.ts';
import type { FilePreview as Preview } from '../../../contract/types/preview.ts';
import type { WorkspaceEntry } from '../../../contract/types/workspace.ts';
import { extensionOf } from '../../../shared/preview-formats.ts';
import { highlightedToViews, useCodeHighlight } from '../chat/transcript/markdown/code-highlight.tsx';
import { Markdown } from '../chat/transcript/markdown/markdown.tsx';
import { useI18n } from '../i18n-provider.tsx';
import { Spinner } from '../kit/spinner.tsx';
import { FileInfoCard } from './file-info-card.tsx';
import { type FileKind, fileKindOf } from './file-kinds.ts';
import { FolderImageViewer } from './folder-image-viewer.tsx';

/**
 * The other kinds, such as pdf and table, are not read and get the card with the reason
 * 'unsupported'.
 */
const PREVIEWED: ReadonlySet<FileKind> = new Set(['markdown', 'log', 'image', 'code', 'text']);

/** The file itself where it can be shown here, else what is known of it. */
export function FilePreview({ projectRoot, entry }: { projectRoot: string; entry: WorkspaceEntry }) {
  const kind = fileKindOf(entry.name);
  const preview = usePreview(entry, PREVIEWED.has(kind));
  if (preview === 'loading') {
    return (
      <div className="grid size-full place-items-center text-muted-foreground">
        <Spinner size={16} />
      </div>
    );
  }
  if (!preview.ok) return <FileInfoCard {...{ projectRoot, entry }} reason={preview.error} />;
  // The answer, not the kind, tells an image: it holds a data URL where other files hold text.
  if ('dataUrl' in preview) return <FolderImageViewer src={preview.dataUrl} alt={entry.name} />;
  if (kind === 'markdown') {
    return (
      <PreviewText truncated={preview.truncated} text={preview.text}>
        <Markdown text={preview.text} />
      </PreviewText>
    );
  }
  return (
    <PreviewText truncated={preview.truncated} text={preview.text}>
      <CodeText text={preview.text} language={kind === 'code' ? extensionOf(entry.name) : undefined} />
    </PreviewText>
  );
}

/**
 * The count in the note is that of the lines received, not of the whole file: two lines joined by
 * one break count as 2.
 */
function PreviewText({ truncated, text, children }: { truncated?: true; text: string; children: ReactNode }) {
  const { t, locale } = useI18n();
  return (
    <div className="p-4">
      {truncated && (
        <p role="note" className="pb-3 text-meta text-muted-foreground">
          {t('folderView.codeFirstLines', { count: text.split('\n').length.toLocaleString(locale) })}
        </p>
      )}
      {children}
    </div>
  );
}

function CodeText({ text, language }: { text: string; language: string | undefined }) {
  // Without a tree, the text is shown plain.
  const tree = useCodeHighlight(language, text);
  return (
    <pre data-selectable="" className="overflow-x-auto font-mono text-meta">
      <code>{tree ? highlightedToViews(tree.children) : text}</code>
    </pre>
  );
}

/**
 * mtimeMs is not used for the read itself; a new value sets off another read once the file has
 * changed.
 */
function usePreview({ path, mtimeMs }: WorkspaceEntry, isPreviewed: boolean): Preview | 'loading' {
  const [preview, setPreview] = useState<Preview | 'loading'>('loading');
  useEffect(() => {
    if (!isPreviewed) return undefined;
    // An answer that comes after the file changed or the view is gone is dropped, so a slow read
    // cannot replace a later one.
    let isOver = false;
    const { preview: previews } = (globalThis as unknown as { qor: Pick<QorNamespace, 'preview'> }).qor;
    void previews
      .readFile(path)
      .catch((): Preview => ({ ok: false, error: 'read-failed' }))
      .then((answer) => {
        if (!isOver) setPreview(answer);
      });
    return () => {
      isOver = true;
    };
  }, [path, mtimeMs, isPreviewed]);
  return isPreviewed ? preview : { ok: false, error: 'unsupported' };
}
