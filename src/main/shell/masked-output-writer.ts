// Output on its way to a window, cleared of secrets. A secret may come in pieces, so text is held back until a place is
// found where cutting it changes nothing about what is masked.

export interface MaskedOutputWriter {
  write(text: string): void;
  end(): void;
}

const CONTEXT_CHARS = 512;
const STEP_CHARS = 64;
const IDLE_MS = 250;
const MARKER_CHARS = 128;
const KEY_BEGIN = /-----BEGIN [A-Z ]*PRIVATE KEY-----/g;
const KEY_END = /-----END [A-Z ]*PRIVATE KEY-----/;
/** Beginnings of known tokens, values of names, and long runs without a blank. */
const MAY_BE_SECRET = /^(?:sk|gh|gl|xo|ey|AK|AI|--)|[=:@]|[\w-]{16}/;
const KEY_MARKER = '[REDACTED:PRIVATE_KEY]';
const LIMIT_MARKER = '[REDACTED:OUTPUT_LIMIT]';

export function createMaskedOutputWriter(
  emit: (text: string) => void,
  mask: (text: string) => string,
  { maxHeldChars }: { maxHeldChars?: number } = {},
): MaskedOutputWriter {
  if (maxHeldChars !== undefined && !(Number.isSafeInteger(maxHeldChars) && maxHeldChars >= CONTEXT_CHARS)) {
    throw new Error('Invalid masked output limit.');
  }
  let held = '';
  /** Of the line that was begun and already handed on. */
  let context = '';
  let skipping: 'private-key' | 'line' | undefined;
  let searched = '';
  let isEnded = false;
  let idle: NodeJS.Timeout | undefined;

  const release = (length: number) => {
    if (length <= 0) return;
    const piece = held.slice(0, length);
    held = held.slice(length);
    const before = mask(context);
    const masked = mask(context + piece);
    emit(masked.startsWith(before) ? masked.slice(before.length) : mask(piece));
    context = (context + piece).slice((context + piece).lastIndexOf('\n') + 1).slice(-CONTEXT_CHARS);
  };
  const isClean = (at: number) => mask(held.slice(0, at)) + mask(held.slice(at)) === mask(held);
  const openKeyAt = () => {
    const last = [...held.matchAll(KEY_BEGIN)].at(-1);
    return last && !KEY_END.test(held.slice(last.index)) ? last.index : -1;
  };
  const releaseLines = () => {
    const key = openKeyAt();
    let at = held.lastIndexOf('\n', key === -1 ? undefined : key) + 1;
    while (at > 0 && !isClean(at)) at = held.lastIndexOf('\n', at - 2) + 1;
    release(at);
    if (key !== -1 || held.length <= CONTEXT_CHARS) return;
    for (let cut = held.length - STEP_CHARS; cut > 0; cut -= STEP_CHARS) if (isClean(cut)) return release(cut);
  };
  /** The word at the end stays when more of it could make it a secret. */
  const releaseIdle = () => {
    const key = openKeyAt();
    if (key !== -1) return release(key);
    const word = /\S+$/.exec(held)?.[0] ?? '';
    const isPlain = !MAY_BE_SECRET.test(word) && mask(word) === word;
    release(isPlain ? held.length : held.length - word.length);
  };
  const skip = (text: string): string => {
    searched += text;
    const end = skipping === 'line' ? /\n/.exec(searched) : KEY_END.exec(searched);
    if (!end) {
      searched = searched.slice(-MARKER_CHARS);
      return '';
    }
    const rest = searched.slice(end.index + (skipping === 'line' ? 0 : end[0].length));
    skipping = undefined;
    searched = '';
    return rest;
  };
  const accept = (text: string) => {
    held += skipping ? skip(text) : text;
    releaseLines();
    if (maxHeldChars === undefined || held.length <= maxHeldChars) return;
    const isKey = openKeyAt() !== -1;
    emit(isKey ? KEY_MARKER : LIMIT_MARKER);
    held = '';
    context = '';
    skipping = isKey ? 'private-key' : 'line';
  };
  return {
    write(text) {
      if (isEnded) return;
      const size = maxHeldChars ?? Math.max(1, text.length);
      for (let at = 0; at < text.length; at += size) accept(text.slice(at, at + size));
      clearTimeout(idle);
      idle = setTimeout(releaseIdle, IDLE_MS).unref();
    },
    end() {
      if (isEnded) return;
      isEnded = true;
      clearTimeout(idle);
      const key = openKeyAt();
      release(key === -1 ? held.length : key);
      if (key !== -1) emit(KEY_MARKER);
    },
  };
}
