// Where Windows and PowerShell keep credentials.
import type { ShellFloorContext } from '../floor/floor-context.ts';
import { sensitiveArgumentHit, sensitiveTokenHit } from '../floor/sensitive-tokens.ts';
import { powerShellCommandEntry } from './catalogue.ts';
import { payloadOf, type PowerShellStage } from './stage.ts';

const PROFILE = /^['"]?(?:\$env:(?:userprofile|appdata|localappdata)|\$home|~|[a-z]:\\users\\[^\\]+)(?:\\|$)/i;
/**
 * Tested after slashes have become backslashes. The forms with "~" and a number are the short
 * names that Windows gives to long folder names.
 */
const STORE =
  /\\(?:microsoft|micros~\d+)\\(?:credentials|protect|vault|crypto|creden~\d+|protec~\d+|vault~\d+|crypto~\d+)(?:\\|['"]?$)/i;

export function powerShellCredentialStore(
  stage: PowerShellStage,
  cwd: string | undefined,
  context: ShellFloorContext,
  skipped: ReadonlySet<number> = payloadOf(stage),
): string | null {
  const { name, visible, argv } = stage;
  const credential = powerShellCommandEntry(name)?.credential;
  // An unknown word becomes an empty one instead of being dropped, so that an index still points
  // to the same word in `argv` and `skipped`.
  const words = visible.map((word) => word ?? '');
  if (credential === true || credential?.test(words.join(' '))) return `sensitive credential store (${name})`;
  const shown = words.flatMap((word, index) =>
    index === 0 || word === '' || skipped.has(index) ? [] : [{ word, index }],
  );
  // Both patterns must match the same word: "~/AppData/Roaming/Microsoft/Credentials" does, since
  // it begins in a profile and contains the store; either half alone does not.
  const isStore = shown.some(({ word }) => {
    const path = word.replaceAll('/', '\\');
    return PROFILE.test(path) && STORE.test(path);
  });
  if (isStore) return 'sensitive PowerShell profile store';
  for (const { word, index } of shown) {
    const value = argv[index];
    const hit = value === undefined ? sensitiveTokenHit(word, cwd, context) : sensitiveArgumentHit(value, cwd, context);
    if (hit) return hit;
  }
  return null;
}
