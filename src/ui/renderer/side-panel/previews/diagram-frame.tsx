/*
 * Turns diagram source into an SVG with mermaid and shows it as a page in an iframe. A new `code`
 * first takes a pending token and then starts the drawing; until that ends, a status text stands
 * in its place. Success is reported when the iframe has loaded, failure by an effect once the
 * source is shown instead. Both go through `report`, which marks the token ready before it calls
 * `onRendered`.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { currentThemeTokens } from '../../chat/transcript/tools/html-preview-card.tsx';
import { useI18n } from '../../i18n-provider.tsx';
import { previewHtmlDocument } from './preview-html-document.ts';

type Renderer = typeof import('mermaid').default;

let renderer: Promise<Renderer> | undefined;
let count = 0;

/** Loaded with the first diagram, and shared by all of them. */
async function renderDiagram(code: string): Promise<string> {
  // The promise is kept, not its result, so diagrams that start while mermaid still loads share
  // one import and one `initialize`.
  renderer ??= import('mermaid').then(({ default: loaded }) => {
    const theme = document.documentElement.dataset.shell === 'dark' ? 'dark' : 'neutral';
    loaded.initialize({ startOnLoad: false, securityLevel: 'strict', suppressErrorRendering: true, theme });
    return loaded;
  });
  count += 1;
  const { svg } = await (await renderer).render(`qor-mermaid-${count}`, code);
  return svg;
}

const PADDING = 34;
const MAX_HEIGHT = 480;

/** As high as the diagram, which becomes smaller where it is too wide. */
function heightOf(svg: string): number {
  // Takes the fourth number of the viewBox: `0 0 300 200` gives 200, and the frame becomes 200 +
  // 34 = 234 high. Without a match this is NaN, and the greatest height is used.
  const height = Number(/viewBox="(?:-?[\d.]+ ){3}([\d.]+)"/.exec(svg)?.[1]);
  return Math.min(MAX_HEIGHT, Math.ceil(height || MAX_HEIGHT) + PADDING);
}

export interface PendingToken {
  ready: () => void;
  dispose: () => void;
}

export interface DiagramFrameProps {
  code: string;
  onRendered?: () => void;
  /** Tells the text around it that a diagram is still to come. */
  onPending?: () => PendingToken;
}

type Drawing = { code: string; page: string; height: number } | { code: string; failed: true };

/** A diagram from its source, in a frame that can do nothing but show it. */
export function DiagramFrame({ code, onRendered, onPending }: DiagramFrameProps) {
  const { t } = useI18n();
  const [drawing, setDrawing] = useState<Drawing>();
  const token = useRef<PendingToken>(undefined);
  // An effect event, so a new `onPending` function alone takes no new token; another `code` does.
  const takeToken = useEffectEvent(() => onPending?.());
  useEffect(() => {
    const taken = takeToken();
    token.current = taken;
    // Gives up the token when the source changes or the frame goes away, whether it became ready
    // or not.
    return taken?.dispose;
  }, [code]);
  const report = () => {
    token.current?.ready();
    onRendered?.();
  };
  const reportFailure = useEffectEvent(report);
  useEffect(() => {
    let isWanted = true;
    renderDiagram(code).then(
      (svg) => {
        // The tokens go into the page because an iframe is a document of its own and inherits no
        // styles from the app.
        const themeTokens = currentThemeTokens();
        const page = previewHtmlDocument(`<body style="padding:1rem;text-align:center">${svg}</body>`, { themeTokens });
        if (isWanted) setDrawing({ code, page, height: heightOf(svg) });
      },
      () => {
        if (isWanted) setDrawing({ code, failed: true });
      },
    );
    return () => {
      isWanted = false;
    };
  }, [code]);
  // A drawing of an earlier source counts as none, so the status text shows at once when `code`
  // changes.
  const current = drawing?.code === code ? drawing : undefined;
  const hasFailed = current !== undefined && 'failed' in current;
  useEffect(() => {
    if (hasFailed) reportFailure();
  }, [hasFailed, code]);

  if (!current) {
    return (
      <p role="status" className="my-3 text-ui text-muted-foreground">
        {t('chatPreviewRail.diagramRendering')}
      </p>
    );
  }
  if ('page' in current) {
    return (
      <iframe
        title="mermaid diagram"
        data-testid="chat-side-panel-mermaid-frame"
        sandbox=""
        referrerPolicy="no-referrer"
        srcDoc={current.page}
        onLoad={report}
        style={{ height: current.height }}
        className="my-3 w-full rounded-control border border-border-subtle"
      />
    );
  }
  return (
    <div data-testid="chat-side-panel-mermaid-fallback" className="my-3 flex flex-col gap-2">
      <p className="text-ui text-muted-foreground">{t('chatPreviewRail.diagramRenderFailed')}</p>
      <pre
        data-selectable=""
        className="overflow-x-auto rounded-control border border-code-border bg-code-bg p-3 font-mono text-meta"
      >
        {code}
      </pre>
    </div>
  );
}
