/*
 * Picks a view for a file and fills it with what was read. `FileTargetPreview` chooses between
 * text, a table and a notice, and these sit in `FileFrame`, which holds the header and the message
 * of a refused opening. Text and tables come from `useFilePreview` and pass through `FileContent`,
 * which deals with loading, refusals and images, so the function given as its child runs for text
 * alone.
 */
import { lazy, type ReactNode, Suspense, useMemo, useState } from 'react';
import type { FilePreview } from '../../../../contract/types/preview.ts';
import { previewDocumentFormatOf, previewPageFormatOf } from '../../../../shared/preview-formats.ts';
import { splitPath } from '../../chat/transcript/changes/file-name.tsx';
import { FileInfoFrame } from '../../folder-view/file-info-frame.tsx';
import { openRefusalKey } from '../../folder-view/use-open-in-default-app.ts';
import { fileKey } from '../../chat/transcript/changes/turn-changes.ts';
import { formatIpcError } from '../../format-ipc-error.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { EmptyState } from '../../kit/empty-state.tsx';
import { Spinner } from '../../kit/spinner.tsx';
import { CodePreview } from './code-preview.tsx';
import { documentIcon, DocumentPreviewHeader } from './document-preview-header.tsx';
import { MarkdownPreview } from './markdown-preview.tsx';
import type { FileTarget } from './preview-target.ts';
import { parseDelimitedTable } from './table-document.ts';
import { TableTruncationNotice } from './table-truncation-notice.tsx';
import { documentFormatLabel, isMarkdown, type TextDescriptor } from './text-descriptor.ts';
import { useFilePreview } from './use-file-preview.ts';

/**
 * `lazy` wants a default export, so the named one is wrapped. The module loads with the first
 * table; the header and the truncation notice do not wait for it, as `Suspense` lies only around
 * the grid.
 */
const TableDocumentGrid = lazy(async () => ({
  default: (await import('./table-document-grid.tsx')).TableDocumentGrid,
}));

/** A file of the project, in the form that suits it. */
export function FileTargetPreview({ target: given }: { target: FileTarget }) {
  const path = fileKey(given.path, given.workspaceRoot); // tools name files from their project on
  const target = { ...given, path };
  const { startLine, inlineText } = given;
  // Comes before the choice by format: an excerpt or inline text of a CSV file is shown as text,
  // not as a table.
  if (startLine !== undefined || inlineText !== undefined) return <FileTextPreview target={target} />;
  const format = previewDocumentFormatOf(path);
  // The key starts another path afresh, so that an opening error of the file before does not stay
  // in the frame.
  if (format === 'csv' || format === 'tsv') return <TextTablePreview key={path} target={target} format={format} />;
  // CSV and TSV are document formats too and must be taken out before this line, which closes the
  // rest.
  if (format || previewPageFormatOf(path)) return <ClosedDocument target={target} />;
  return <FileTextPreview key={path} target={target} />;
}

function FileTextPreview({ target }: { target: FileTarget }) {
  const { path, inlineText, startLine } = target;
  const { preview, isReading, reload } = useFilePreview(path, inlineText === undefined);
  // Inline text is dressed as a successful reading, so `FileContent` treats both alike. The test
  // is against `undefined`, so an empty inline text still counts as given.
  const shown: FilePreview | undefined = inlineText === undefined ? preview : { ok: true, text: inlineText };
  return (
    <FileFrame target={target} isReading={isReading} onReload={inlineText === undefined ? reload : undefined}>
      <FileContent path={path} preview={shown}>
        {({ text, truncated = false }) => {
          const filename = splitPath(path).name;
          // Inline text is taken whole, as `startLine` then only says where its numbers begin;
          // text that was read is cut to the excerpt.
          const descriptor = { text: inlineText ?? excerptOf(text, target), filename, truncated };
          // With a first line even Markdown goes to the code view, which can number its lines.
          return startLine === undefined ? (
            <TextPreview descriptor={descriptor} />
          ) : (
            <CodePreview descriptor={descriptor} firstLine={startLine} />
          );
        }}
      </FileContent>
    </FileFrame>
  );
}

export function TextPreview({ descriptor }: { descriptor: TextDescriptor }) {
  return isMarkdown(descriptor) ? <MarkdownPreview descriptor={descriptor} /> : <CodePreview descriptor={descriptor} />;
}

function excerptOf(text: string, { startLine = 1, endLine }: FileTarget): string {
  return startLine === 1 && endLine === undefined
    ? text
    : text
        .split('\n')
        .slice(startLine - 1, endLine)
        .join('\n');
}

function TextTablePreview({ target, format }: { target: FileTarget; format: 'csv' | 'tsv' }) {
  const { path, title } = target;
  const { preview, isReading, reload } = useFilePreview(path);
  // Parsed again when the preview or the format changes, not when only `isReading` does. Without
  // text there is no table, and `FileContent` shows the loading state, refusal or image instead.
  const table = useMemo(
    () => preview?.ok && 'text' in preview && parseDelimitedTable(preview.text, format, preview.truncated === true),
    [preview, format],
  );
  return (
    <FileFrame target={target} isReading={isReading} onReload={reload}>
      <FileContent path={path} preview={preview}>
        {() =>
          table && (
            <>
              <TableTruncationNotice document={table} />
              <div className="min-h-0 flex-1 p-2">
                <Suspense>
                  <TableDocumentGrid sheet={table.sheet} label={title} />
                </Suspense>
              </div>
            </>
          )
        }
      </FileContent>
    </FileFrame>
  );
}

/** A format that needs a reader of its own, which is not there. */
function ClosedDocument({ target }: { target: FileTarget }) {
  // Reads nothing and gives the frame no `onReload`, so the header has no reload button.
  const { t } = useI18n();
  const { path } = target;
  const { name } = splitPath(path);
  return (
    <FileFrame target={target}>
      <FileInfoFrame name={name} kindLabel={documentFormatLabel(name)} icon={documentIcon(path)} location={path}>
        <p
          role="note"
          className="rounded-control border border-border-subtle bg-muted/40 px-3 py-2 text-ui text-pretty"
        >
          {t('chatPreviewRail.documentUnavailable')}
        </p>
      </FileInfoFrame>
    </FileFrame>
  );
}

interface FileFrameProps {
  target: FileTarget;
  isReading?: boolean;
  onReload?: (() => void) | undefined;
  children: ReactNode;
}

function FileFrame({ target, isReading = false, onReload, children }: FileFrameProps) {
  const { t } = useI18n();
  const { path, workspaceRoot, canOpenExternal = true } = target;
  // The code of the last failed opening, from which the message is chosen; a call that got no
  // answer is stored as `open-failed`.
  const [openError, setOpenError] = useState<string>();
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <DocumentPreviewHeader
        {...{ path, workspaceRoot, canOpenExternal, onReload }}
        refreshing={isReading}
        onOpenError={(code = 'open-failed') => setOpenError(code)}
      />
      {openError && (
        <p role="alert" className="border-b border-destructive/25 bg-destructive/8 px-3 py-1 text-meta">
          {t(openRefusalKey(openError))}
        </p>
      )}
      {children}
    </div>
  );
}

interface FileContentProps {
  path: string;
  preview: FilePreview | undefined;
  children: (content: { text: string; truncated?: true }) => ReactNode;
}

/**
 * Refusals that `FileInfoFrame` gets as its reason; other codes end in an `EmptyState` with a
 * formatted message.
 */
const EXPLAINED: ReadonlySet<string> = new Set(['too-large', 'binary-file', 'unsupported']);

function FileContent({ path, preview, children }: FileContentProps) {
  const { t } = useI18n();
  const { name } = splitPath(path);
  if (!preview) {
    return (
      <p role="status" className="flex items-center gap-2 p-4 text-ui text-muted-foreground">
        <Spinner />
        {t('chatPreviewRail.filePreviewLoading')}
      </p>
    );
  }
  if (!preview.ok) {
    if (!EXPLAINED.has(preview.error)) {
      return <EmptyState title={t('chatPreviewRail.fileUnreadable')} description={formatIpcError(preview.error)} />;
    }
    const kindLabel = documentFormatLabel(name);
    return <FileInfoFrame {...{ name, kindLabel }} icon={documentIcon(path)} reason={preview.error} location={path} />;
  }
  // Refusals have returned by now, so a result without `text` is an image with a `dataUrl`.
  if ('text' in preview) return children(preview);
  return (
    <div className="grid min-h-0 flex-1 place-items-center overflow-auto p-4">
      <img src={preview.dataUrl} alt={name} className="max-h-full max-w-full object-contain" />
    </div>
  );
}
