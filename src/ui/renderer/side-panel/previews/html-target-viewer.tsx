import { useMemo } from 'react';
import { currentThemeTokens, HtmlPreviewCard, needsScripts } from '../../chat/transcript/tools/html-preview-card.tsx';
import { previewHtmlDocument } from './preview-html-document.ts';
import type { HtmlTarget } from './preview-target.ts';

const noWarnings: readonly string[] = [];

/**
 * A page that the agent made. A frame inherits what this window may not do, and no script of somebody else runs here; a
 * page with scripts also opens in a window of its own, where the user can allow them.
 */
export function HtmlTargetViewer({ target: { title, payload } }: { target: HtmlTarget }) {
  const { html } = payload;
  const page = useMemo(
    () => previewHtmlDocument(html, { allowScripts: true, themeTokens: currentThemeTokens() }),
    [html],
  );
  const name = payload.title ?? title;
  return (
    <div data-testid="chat-side-panel-browser-viewer" className="flex min-h-0 flex-1 flex-col">
      <h3 className="flex h-9 shrink-0 items-center border-b border-border-subtle px-3 text-ui font-medium">
        <span className="truncate" title={name}>
          {name}
        </span>
      </h3>
      {needsScripts(html) && (
        <div className="p-2">
          <HtmlPreviewCard payload={{ html, title: name, height: 0, warnings: noWarnings }} requiresScripts />
        </div>
      )}
      <iframe
        title={name}
        data-testid="chat-side-panel-browser-frame"
        sandbox="allow-scripts"
        referrerPolicy="no-referrer"
        srcDoc={page}
        className="min-h-0 w-full flex-1 border-0"
      />
    </div>
  );
}
