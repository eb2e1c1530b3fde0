/*
 * Builds a complete page around HTML that may be a fragment or a whole document. The head and the
 * body are cut out of the input by pattern and placed in a new page behind a content policy and
 * the theme's style.
 */
import {
  buildHtmlPreviewThemeStyle,
  type PreviewThemeTokens,
} from '../../../../shared/appearance/html-preview-theme.ts';

export interface PreviewHtmlOptions {
  allowScripts?: boolean;
  themeTokens?: PreviewThemeTokens;
}

/** A page that somebody else wrote, in the colours of the window. The policy before it keeps it away from the network. */
export function previewHtmlDocument(html: string, options: PreviewHtmlOptions = {}): string {
  const { allowScripts = false, themeTokens = {} } = options;
  const policy = [
    "default-src 'none'",
    ...(allowScripts ? ["script-src 'unsafe-inline' 'unsafe-eval'"] : []),
    "style-src 'unsafe-inline' data:",
    'img-src data:',
    'font-src data:',
    "base-uri 'none'",
    "form-action 'none'",
  ].join('; ');
  // The word boundary keeps '<header>' from being taken for a head.
  const head = /<head\b[^>]*>([\s\S]*?)<\/head\s*>/i.exec(html)?.[1] ?? '';
  // A policy in a meta element governs only what follows it, so it must stay ahead of the page's
  // own head.
  return (
    `<!doctype html><html><head><meta http-equiv="Content-Security-Policy" content="${forAttribute(policy)}">` +
    `${buildHtmlPreviewThemeStyle(themeTokens)}${head}</head><body>${bodyOf(html)}</body></html>`
  );
}

function bodyOf(html: string): string {
  const body = /<body\b[^>]*>([\s\S]*)/i.exec(html)?.[1];
  // The lookahead finds the last closing tag, so one inside a script's string does not cut the
  // body short.
  if (body !== undefined) return body.replace(/<\/body\s*>(?![\s\S]*<\/body\s*>)[\s\S]*$/i, '');
  return html
    .replace(/<!doctype\b[^>]*>/gi, '')
    .replace(/<head\b[^>]*>[\s\S]*?<\/head\s*>/i, '')
    .replace(/<\/?html\b[^>]*>|<\/?body\b[^>]*>/gi, '');
}

const ENTITIES: Readonly<Record<string, string>> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };
const forAttribute = (text: string): string => text.replace(/[&<>"]/g, (character) => ENTITIES[character]!);
