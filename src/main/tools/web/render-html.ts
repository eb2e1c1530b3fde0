/*
 * Offers the agent a tool that turns its HTML into a whole document with a title and a height for
 * display. An empty or too long page is refused before any other work; the rest is sanitized, then
 * wrapped, in that order, so that the head added here does not pass through the rules. The
 * warnings of the sanitizer go into the answer beside the page.
 */
import { t } from '../../../i18n/runtime.ts';
import { type AgentTool, agentTool, answer, refuse, trimmed } from '../agent-tool.ts';
import { sanitizeRenderHtml } from './sanitize-render-html.ts';

export const RENDER_HTML_MAX_BYTES = 128 * 1024;
export const RENDER_HTML_DEFAULT_HEIGHT = 320;
export const RENDER_HTML_MIN_HEIGHT = 120;
export const RENDER_HTML_MAX_HEIGHT = 1_200;
const MAX_TITLE_CHARS = 60;

const RENDER_HTML_HEAD_PREFIX = '<meta name="viewport" content="width=device-width, initial-scale=1">';

/** The window shows the page that this answers, in a frame without network. */
export function createRenderHtmlTool(): AgentTool {
  const heights = {
    default: String(RENDER_HTML_DEFAULT_HEIGHT),
    min: String(RENDER_HTML_MIN_HEIGHT),
    max: String(RENDER_HTML_MAX_HEIGHT),
  };
  return agentTool({
    name: 'render_html',
    description: t('be_renderHtml.toolDescription'),
    category: 'read',
    required: ['html'],
    properties: {
      html: { type: 'string', description: t('be_renderHtml.propHtmlDescription') },
      title: { type: 'string', description: t('be_renderHtml.propTitleDescription') },
      height: { type: 'integer', description: t('be_renderHtml.propHeightDescription', heights) },
    },
    execute(input) {
      const html = typeof input['html'] === 'string' ? input['html'] : '';
      if (html.trim() === '') return refuse('html is required');
      // Counts the UTF-8 bytes of the page as given; the wrapping comes on top.
      if (Buffer.byteLength(html) > RENDER_HTML_MAX_BYTES) {
        return refuse(`html too large (>${RENDER_HTML_MAX_BYTES} bytes)`);
      }
      // The cut may split a surrogate pair; the half that is left becomes U+FFFD.
      const title = trimmed(input['title']).slice(0, MAX_TITLE_CHARS).toWellFormed();
      const { sanitized, warnings } = sanitizeRenderHtml(html);
      return answer({
        kind: 'qor.render_html',
        ...(title && { title }),
        height: heightOf(input['height']),
        html: wrapRenderHtmlDocument(sanitized, title),
        warnings,
      });
    },
  });
}

function heightOf(value: unknown): number {
  // Numbers in strings count too: "300" gives 300, "tall" the default, and -5 is raised to 120.
  const height = value === undefined ? NaN : Number(value);
  if (!Number.isFinite(height)) return RENDER_HTML_DEFAULT_HEIGHT;
  return Math.min(Math.max(Math.floor(height), RENDER_HTML_MIN_HEIGHT), RENDER_HTML_MAX_HEIGHT);
}

const ESCAPES: Readonly<Record<string, string>> = { '<': '&lt;', '>': '&gt;', '&': '&amp;' };

const STYLE =
  'html,body{margin:0;padding:8px;background:transparent;color:hsl(var(--foreground,220 13% 91%));' +
  'font-family:system-ui,-apple-system,"Segoe UI","Apple SD Gothic Neo","Noto Sans KR","Malgun Gothic",sans-serif}';

/**
 * Only the title is escaped; html goes in as it stands, so it has to be sanitized before.
 */
export function wrapRenderHtmlDocument(html: string, title?: string): string {
  // One pass over the title, so the "&" of an escape is not escaped again. An empty title gets the
  // default name.
  const name = (title || 'Qor render').replace(/[<>&]/g, (character) => ESCAPES[character]!);
  return (
    `<!doctype html><html><head>${RENDER_HTML_HEAD_PREFIX}<meta charset="utf-8"><title>${name}</title>` +
    `<style>${STYLE}</style></head><body>${html}</body></html>`
  );
}
