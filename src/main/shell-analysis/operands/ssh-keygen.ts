/**
 * Decides from the option letters whether an ssh-keygen call only looks at keys: at least one
 * letter of INSPECTING must be there and none of CHANGING, so a call with neither gives false.
 */
const VALUES = 'fabtmCNPInVzsDOwRM';
const INSPECTING = 'lLyeiFQr';
const CHANGING = 'pcARHskM';

/** The call looks at keys and changes none. */
export function isReadOnlySshKeygen(argv: readonly string[]): boolean {
  const modes = new Set<string>();
  for (let i = 1; i < argv.length; i++) {
    const word = argv[i]!;
    if (!/^-[^-]/.test(word)) continue;
    for (let at = 1; at < word.length; at++) {
      modes.add(word[at]!);
      // What follows such a letter is its value, not more options; at the end of the word the
      // value is the next word.
      if (!VALUES.includes(word[at]!)) continue;
      if (at === word.length - 1) i++;
      break;
    }
  }
  const hasAny = (letters: string) => letters.split('').some((letter) => modes.has(letter));
  return hasAny(INSPECTING) && !hasAny(CHANGING);
}
