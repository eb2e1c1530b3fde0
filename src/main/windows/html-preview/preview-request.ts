/*
 * Checks a value of unknown shape and builds the options of a preview from it. Only a bad payload
 * or a missing, blank or oversized document is refused; a wrong title, size, flag or warning is
 * dropped or replaced, so the preview can still open.
 */
import { isRecord } from '../../../shared/is-record.ts';
import { type PreviewThemeTokens, usablePreviewThemeTokens } from '../../../shared/appearance/html-preview-theme.ts';

// What a page may ask of a preview window. The document itself is taken as it is: it runs where it can harm nobody.
export interface HtmlPreviewOptions {
  readonly html: string;
  readonly title?: string;
  readonly width: number;
  readonly height: number;
  /**
   * Only true itself sets this; 1 or 'true' gives false.
   */
  readonly allowScripts: boolean;
  readonly requiresScripts: boolean;
  readonly warnings?: readonly string[];
  readonly themeTokens: PreviewThemeTokens;
}

export type HtmlPreviewCheck =
  | { ok: true; options: HtmlPreviewOptions }
  | { ok: false; error: 'invalid-payload' | 'invalid-html' | 'html-too-large' };

const HTML_PREVIEW_MAX_BYTES = 2 * 1024 * 1024;
const TITLE_LENGTH = 120;
const WIDTH = { least: 480, usual: 960, most: 2400 };
const HEIGHT = { least: 360, usual: 720, most: 1600 };

export function parseHtmlPreviewRequest(value: unknown): HtmlPreviewCheck {
  if (!isRecord(value)) return { ok: false, error: 'invalid-payload' };
  const { html, title, width, height, allowScripts, requiresScripts, warnings, themeTokens } = value;
  if (typeof html !== 'string' || !html.trim()) return { ok: false, error: 'invalid-html' };
  // Counts UTF-8 bytes, not characters: 1,100,000 times é is 2,200,000 bytes, over the limit of
  // 2,097,152.
  if (Buffer.byteLength(html) > HTML_PREVIEW_MAX_BYTES) return { ok: false, error: 'html-too-large' };
  const options: HtmlPreviewOptions = {
    html,
    ...(typeof title === 'string' && title.trim() && { title: title.slice(0, TITLE_LENGTH) }),
    width: within(WIDTH, width),
    height: within(HEIGHT, height),
    allowScripts: allowScripts === true,
    requiresScripts: requiresScripts === true,
    ...(Array.isArray(warnings) && { warnings: warnings.filter((warning) => typeof warning === 'string') }),
    themeTokens: usablePreviewThemeTokens(themeTokens),
  };
  return { ok: true, options };
}

function within({ least, usual, most }: typeof WIDTH, value: unknown): number {
  // Number.isFinite does not convert, so '800' or NaN gives the usual size. For WIDTH, 100 becomes
  // 480, 700.6 becomes 701 and 9000 becomes 2400.
  return Number.isFinite(value) ? Math.round(Math.min(most, Math.max(least, value as number))) : usual;
}
