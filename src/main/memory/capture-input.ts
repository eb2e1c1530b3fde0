import { pastedTextRanges } from '../../shared/file-references.ts';
import type { MemorySkipReason } from '../../shared/memory-save-result.ts';
import type { AutomaticCapture } from '../conversation/post-turn/post-turn-hook-chain.ts';
import { isSingleLineTitle } from './note-rules.ts';

// Which words of the user may become a memory without being asked about.

const MAX_CHARS = 6_000;
/** "Yes, do that" teaches nothing. */
const SHORTEST_AUTOMATIC = 15;

export const normalisedInput = (text: string): string => text.normalize('NFC').replaceAll('\r\n', '\n').trim();

/** What was pasted into a message is somebody else's text. */
export function typedText(text: string): string {
  let typed = '';
  let at = 0;
  for (const { start, end } of pastedTextRanges(text)) {
    typed += text.slice(at, start);
    at = end;
  }
  return normalisedInput(typed + text.slice(at));
}

/** Why nothing is learned from a turn by the way. */
export function automaticObjection(
  { inputOrigin, taintReasons = [], stopReason }: AutomaticCapture,
  text: string,
): string | undefined {
  if (inputOrigin !== 'user-keyboard' || taintReasons.length > 0) return 'external-context';
  if (stopReason !== undefined && stopReason !== 'end_turn') return 'turn-not-finished';
  if (text.startsWith('/')) return 'command';
  if (text.length < SHORTEST_AUTOMATIC) return 'too-short';
  return text.length > MAX_CHARS ? 'input-too-large' : undefined;
}

export function explicitObjection(content: string, title: string | undefined): MemorySkipReason | undefined {
  if (content === '' || (title !== undefined && !isSingleLineTitle(title))) return 'unsafe-text';
  return content.length > MAX_CHARS ? 'input-too-large' : undefined;
}
