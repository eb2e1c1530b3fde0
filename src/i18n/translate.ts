import { DEFAULT_LOCALE, type Locale, normalizeLocale } from './locale.ts';
import type { MessageCatalogue } from './messages/catalogue.ts';
import { en } from './messages/en.ts';

// The state of one process: its loaded catalogues and its current language. English is there from the first
// instruction; any other language needs a loader, which `runtime.ts` registers. Bundles that must stay small and speak
// English alone import this file and not that one.
export type MessageVars = Readonly<Record<string, string | number>>;
export type Translate = (key: string, vars?: MessageVars) => string;

const loaded = new Map<Locale, MessageCatalogue>([['en', en]]);
const loaders = new Map<Locale, () => Promise<MessageCatalogue>>();
const inFlight = new Map<Locale, Promise<MessageCatalogue>>();
const listeners = new Set<(locale: Locale) => void>();
let current: Locale = DEFAULT_LOCALE;

export function registerLocaleLoader(locale: Locale, load: () => Promise<MessageCatalogue>): void {
  loaders.set(locale, load);
}

export function isLocaleMessagesLoaded(locale: Locale): boolean {
  return loaded.has(locale);
}

export async function loadLocaleMessages(locale: Locale): Promise<MessageCatalogue> {
  return loaded.get(locale) ?? inFlight.get(locale) ?? startLoad(locale);
}

export async function tryLoadLocaleMessages(locale: Locale): Promise<boolean> {
  try {
    await loadLocaleMessages(locale);
    return true;
  } catch {
    return false; // texts then come from English
  }
}

async function startLoad(locale: Locale): Promise<MessageCatalogue> {
  const load = loaders.get(locale);
  if (!load) throw new Error(`no catalog for locale ${locale}`);
  const loading = load();
  inFlight.set(locale, loading);
  try {
    const messages = await loading;
    loaded.set(locale, messages);
    return messages;
  } finally {
    inFlight.delete(locale); // after a failure the next request loads again
  }
}

export function interpolate(template: string, vars?: MessageVars): string {
  if (!vars) return template;
  return template.replace(/\{(\w+)\}/g, (placeholder, name: string) =>
    Object.hasOwn(vars, name) && vars[name] !== undefined ? String(vars[name]) : placeholder,
  );
}

export function translate(locale: Locale, key: string, vars?: MessageVars): string {
  return interpolate(textOf(loaded.get(locale), key) ?? textOf(en, key) ?? key, vars);
}

function textOf(messages: MessageCatalogue | undefined, key: string): string | undefined {
  return messages && Object.hasOwn(messages, key) ? messages[key] : undefined;
}

export const t: Translate = (key, vars) => translate(current, key, vars);

export function getLocale(): Locale {
  return current;
}

// Load the language first: until then its texts are English.
export function setLocale(value: unknown): Locale {
  const next = normalizeLocale(value);
  if (next === current) return next;
  current = next;
  for (const listener of [...listeners]) {
    try {
      listener(next);
    } catch (error) {
      console.error(`[i18n] a locale-change listener failed for '${next}'`, error);
    }
  }
  return next;
}

export function onLocaleChange(listener: (locale: Locale) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}
