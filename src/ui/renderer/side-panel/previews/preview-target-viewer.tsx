/*
 * Picks the viewer for a target by its kind. HTML, files, URLs and plain texts go to viewers that
 * get the target whole and lay themselves out. The other kinds are put together here in a padded
 * column with a header, their content and a button that copies the value chosen by copyValueOf.
 */
import type { ReactNode } from 'react';
import { McpAppCardView } from '../../app-card/mcp-app-card-view.tsx';
import { FileEditDiff } from '../../chat/transcript/changes/file-edit-diff.tsx';
import { ToolPayloadBox } from '../../chat/transcript/tools/tool-payload-box.tsx';
import { useI18n } from '../../i18n-provider.tsx';
import type { QorApi } from '../../qor-api.ts';
import { CopyValueButton } from './copy-value-button.tsx';
import { FileTargetPreview } from './file-target-preview.tsx';
import { HtmlTargetViewer } from './html-target-viewer.tsx';
import { OpenImageButton } from './open-image-button.tsx';
import { copyValueOf, type PreviewTarget } from './preview-target.ts';
import { PreviewTargetHeader } from './preview-target-header.tsx';
import { TextTargetPreview } from './text-target-preview.tsx';
import { UrlTargetViewer } from './url-target-viewer.tsx';

export interface PreviewTargetViewerProps {
  api: QorApi;
  sessionId: string;
  target: PreviewTarget;
}

export function PreviewTargetViewer({ api, sessionId, target }: PreviewTargetViewerProps) {
  const { t } = useI18n();
  // Built once for the branches that use it: diff, image, plugin and json. The remaining viewers
  // do not receive it.
  const copy = <CopyValueButton value={copyValueOf(target)} />;
  switch (target.kind) {
    case 'html':
      return <HtmlTargetViewer target={target} />;
    case 'diff':
      return (
        <Column target={target}>
          <PathBox path={target.path} />
          <FileEditDiff data={target.diff} />
          {copy}
        </Column>
      );
    // The picture comes from its data URL, so it shows without a path. With an empty path the box
    // below is left out, while the open button decides by itself whether to appear.
    case 'image':
      return (
        <Column target={target}>
          <img src={target.dataUrl} alt={target.title} className="max-h-[28rem] max-w-full self-start object-contain" />
          {target.path && <PathBox path={target.path} />}
          <OpenImageButton path={target.path} />
          {copy}
        </Column>
      );
    case 'file': {
      const { id, workspaceRoot, startLine, endLine } = target;
      // The key holds what identifies the view, so the preview starts over when the same file is
      // asked for at other lines, say 30 to 40 after 10 to 20. Missing parts join as empty
      // strings.
      return <FileTargetPreview key={[id, workspaceRoot, startLine, endLine].join('\n')} target={target} />;
    }
    case 'url':
      return <UrlTargetViewer api={api} target={target} />;
    case 'plugin': {
      // Each name is also the end of a translation key, chatPreviewRail.server for instance. An
      // entry without a value, such as a missing slot, is skipped when the list is drawn.
      const facts = [
        ['server', target.serverId],
        ['resource', target.resourceUri],
        ['slot', target.slot],
      ] as const;
      return (
        <Column target={target}>
          <McpAppCardView payload={target.payload} originSessionId={sessionId} />
          <dl className="grid grid-cols-[auto_1fr] gap-x-4 gap-y-1 text-ui">
            {facts.map(
              ([name, value]) =>
                value && (
                  <div key={name} className="contents">
                    <dt className="text-muted-foreground">{t(`chatPreviewRail.${name}`)}</dt>
                    <dd className="min-w-0 wrap-anywhere">{value}</dd>
                  </div>
                ),
            )}
          </dl>
          {copy}
        </Column>
      );
    }
    case 'json':
      return (
        <Column target={target}>
          <ToolPayloadBox value={target.value} />
          {copy}
        </Column>
      );
    // Both kinds are mainly text and share one viewer, which tells them apart by the target.
    case 'tool-result':
    case 'paste':
      return <TextTargetPreview {...{ api, sessionId, target }} />;
  }
}

/**
 * Puts the common header above the content. A viewer returned without this column has to name its
 * target itself.
 */
const Column = ({ target, children }: { target: PreviewTarget; children: ReactNode }) => (
  <div className="flex flex-col gap-3 p-3">
    <PreviewTargetHeader target={target} />
    {children}
  </div>
);

/**
 * A path may have no blanks to break at, so it is allowed to wrap anywhere instead of widening the
 * panel.
 */
const PathBox = ({ path }: { path: string }) => (
  <p
    data-selectable=""
    className="rounded-code border border-code-border bg-code-bg px-2 py-1 font-mono text-meta wrap-anywhere"
  >
    {path}
  </p>
);
