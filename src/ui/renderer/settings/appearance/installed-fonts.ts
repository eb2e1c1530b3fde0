import { fontAlias, type InstalledFont, isContentAssetUrl } from '../../../../marketplace/installed-content.ts';
import { Emitter } from '../../../../shared/event.ts';

interface InstalledContent {
  fonts: readonly InstalledFont[];
}

/** What the loader asks of the bridge. A window without packages has none of it. */
export interface FontsApi {
  installedContent?: { installed: () => Promise<{ ok: true; content: InstalledContent } | { ok: false }> };
  gitMarketplace?: { onCatalogChanged: (handler: () => void) => unknown };
  onPersonaPromptsUpdated?: (handler: () => void) => unknown;
}

const STYLE_ID = 'qor-installed-fonts';
const changed = new Emitter<void>();
let loading: Promise<void> | undefined;
let content: InstalledContent = { fonts: [] };

export const onInstalledFonts = changed.event;
export const installedFonts = (): readonly InstalledFont[] => content.fonts;

/** Makes the fonts of installed packages known to the page, once for each window, and follows what is installed. */
export function loadInstalledFonts(api: FontsApi): Promise<void> {
  const { installedContent } = api;
  if (loading) return loading;
  // Returns without setting loading, so that a later call with a bridge can still load.
  if (!installedContent) return Promise.resolve();
  const load = async () => {
    const answer = await installedContent.installed();
    // A refused answer keeps the fonts that are already declared.
    if (!answer.ok) return;
    content = answer.content;
    // The rules are in the page before the listeners hear of the change, so a font they pick can
    // be drawn.
    declareFonts(content.fonts);
    changed.fire();
  };
  const reload = () => void load().catch((error: unknown) => console.warn('[qor] installed fonts:', error));
  api.gitMarketplace?.onCatalogChanged(reload);
  api.onPersonaPromptsUpdated?.(reload);
  loading = load();
  return loading;
}

function declareFonts(fonts: readonly InstalledFont[]): void {
  // Outside a page, the list is still kept but no rules are written.
  if (typeof document === 'undefined') return;
  let style = document.getElementById(STYLE_ID);
  if (!style) {
    style = document.createElement('style');
    style.id = STYLE_ID;
    document.head.append(style);
  }
  // Replaces the whole text, so the fonts of a removed package go away too.
  style.textContent = fonts.flatMap(fontFaceRules).join('\n');
}

const fontFaceRules = ({ name, faces }: InstalledFont): string[] =>
  faces
    .filter(({ url }) => isContentAssetUrl(url, 'font'))
    .map(
      ({ url, format, weight, style }) =>
        `@font-face { font-family: ${cssText(fontAlias(name))}; src: url(${cssText(url)}) format(${cssText(format)}); ` +
        `font-weight: ${cssWords(weight)}; font-style: ${cssWords(style)}; font-display: swap; }`,
    );

/**
 * Writes special characters as CSS escapes: a"b becomes "a\22 b". The space ends the escape,
 * otherwise the b would be read as another hex digit.
 */
const cssText = (text: string): string =>
  `"${text.replace(/["\\\n\r\f<]/g, (character) => `\\${character.codePointAt(0)!.toString(16)} `)}"`;

/** What comes from a package may say a weight, not another rule. */
const cssWords = (words: string): string => (/^[\w .-]+$/.test(words) ? words : 'normal');
