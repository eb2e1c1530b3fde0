/*
 * Accepts the runtime's macOS command in one exact shape only, and writes it anew with one more
 * rule in its profile.
 */
import { quoteWrapperArgument, tokenizeWrapperCommand } from './wrapper-tokens.ts';

/** Appended to each profile: nothing that a command leaves behind runs with the rights of its owner. */
const PROFILE_RULES = '(deny file-write-setugid)';

export function checkMacWrappedCommand(argv: readonly string[]): readonly string[] {
  const [shell, flag, text] = argv;
  if (argv.length !== 3 || flag !== '-c' || !shell || text === undefined) {
    throw new Error('macOS sandbox wrapper has an unexpected command shape');
  }
  const words = tokenizeWrapperCommand(text, 'macOS sandbox wrapper').map(({ value }) => value);
  const at = words.indexOf('/usr/bin/sandbox-exec');
  if (words[0] !== 'env' || at === -1 || words[at + 1] !== '-p') {
    throw new Error('macOS sandbox wrapper does not invoke the expected profile');
  }
  const profile = words[at + 2];
  // With sandbox-exec at index 4 the profile is at 6, -c at 8 and the script at 9, so there must
  // be ten words: one more after the script is refused.
  if (!profile?.startsWith('(version 1)') || words[at + 4] !== '-c' || words.length !== at + 6) {
    throw new Error('macOS sandbox wrapper has an unexpected profile shape');
  }
  // Each word lost its quotes when it was read and is quoted again.
  const extended = words.with(at + 2, `${profile}\n${PROFILE_RULES}`);
  return [shell, '-c', extended.map(quoteWrapperArgument).join(' ')];
}
