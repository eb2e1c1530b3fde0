/*
 * Fetches the look of the window with a blocking request, checks it strictly, and puts it on the
 * root element. The reader throws on any answer it cannot accept, and its result is what
 * applyInitialAppearance expects; null stands for a window that has no such answer.
 */
import { CHANNELS } from '../contract/app-contract.ts';
import { INITIAL_GLASS_STATES, type InitialWindowAppearance } from '../contract/types/settings.ts';
import {
  isAppearanceMode,
  isDarkSchemeId,
  isFontSizeScale,
  isLightSchemeId,
  isTerminalFontSize,
  isTerminalLineHeight,
  isValidFontFamilyOverride,
  normalizeAppearance,
} from '../shared/appearance.ts';
import { applyAppearance } from '../shared/appearance/apply-appearance.ts';
import { isRecord } from '../shared/is-record.ts';
import type { Channels } from './channels.ts';

/** Holds the page until the main process has said how it looks, so that the first paint is right. */
export function readInitialAppearance({ requestSync }: Channels): InitialWindowAppearance {
  const answer: unknown = requestSync(CHANNELS.settings.initialAppearance);
  if (!isRecord(answer) || answer['ok'] !== true) throw new Error('Initial appearance unavailable');
  const { appearance } = answer;
  // Finding the state in the list both checks it and narrows its type; an unknown or absent one
  // yields undefined.
  const glass = INITIAL_GLASS_STATES.find((state) => state === answer['glass']);
  if (!glass) throw new Error('Invalid initial appearance glass flag');
  if (!isComplete(appearance)) throw new Error('Invalid initial appearance');
  // Only undefined counts as no UI font. Null gets as far as isUiFont and fails there.
  if (appearance['font'] !== undefined && !isUiFont(appearance['font'])) {
    throw new Error('Invalid initial appearance font');
  }
  return { appearance: normalizeAppearance(appearance), glass };
}

function isComplete(value: unknown): value is Record<string, unknown> {
  // An appearance of schema 2 is refused here, not migrated.
  if (!isRecord(value) || value['schemaVersion'] !== 3) return false;
  const { mode, darkScheme, lightScheme, terminalFont } = value;
  return (
    isAppearanceMode(mode) &&
    isDarkSchemeId(darkScheme) &&
    isLightSchemeId(lightScheme) &&
    isRecord(terminalFont) &&
    isValidFontFamilyOverride(terminalFont['family']) &&
    isTerminalFontSize(terminalFont['size']) &&
    isTerminalLineHeight(terminalFont['lineHeight'])
  );
}

/**
 * Both fields are optional, so an empty record passes.
 */
const isUiFont = (font: unknown): boolean =>
  isRecord(font) &&
  (font['family'] === undefined || isValidFontFamilyOverride(font['family'])) &&
  (font['sizeScale'] === undefined || isFontSizeScale(font['sizeScale']));

/** The bridge runs before the document has its root element: the look waits for it. */
export function applyInitialAppearance(initial: InitialWindowAppearance | null): void {
  if (!initial || typeof document === 'undefined') return;
  const apply = () => {
    applyAppearance(initial.appearance, document);
    const root = document.documentElement;
    // On sets both attributes, reduced sets only data-glass-capable, and unsupported sets neither.
    if (initial.glass === 'on') root.setAttribute('data-glass', '');
    if (initial.glass !== 'unsupported') root.setAttribute('data-glass-capable', '');
  };
  if (document.documentElement) return apply();
  const watch = new MutationObserver(() => {
    // The first child to arrive may be the doctype, so the observer stays until there is a root.
    // It disconnects before applying, which makes the look go on once.
    if (!document.documentElement) return;
    watch.disconnect();
    apply();
  });
  // The root is a direct child of the document, so no subtree needs watching.
  watch.observe(document, { childList: true });
}
