/** Why a line is not typed for an agent. Each has a text for the model. */
export const REFUSALS = {
  empty: 'the command is empty',
  'too-long': 'the command is too long to be typed as one line',
  'multi-line': 'the command has several lines; a terminal takes one line',
  'control-character': 'the command holds control characters',
  'invisible-character': 'the command holds characters that nobody can see',
  'whitespace-run': 'the command holds a long run of blanks, which could hide a part of it',
  'history-expansion':
    'an interactive shell would replace "!" or a leading "^" by earlier commands; quote it with single quotes',
  'shell-integration': 'the command touches what connects the shell with its terminal',
  'unchecked-construct': 'the command uses a construct that cannot be checked; write it more plainly',
  'shell-divergent': 'zsh and bash would run the command differently; quote variables and write it so that both agree',
  'shell-introspection': 'the command would print the inside of the interactive shell',
  incomplete: 'the command is not complete, or cannot be read as bash',
  comment: 'the command holds a comment, which an interactive shell may not take for one',
  'shell-state': 'the command would change the interactive shell itself; run it in a shell of its own, as in bash -c',
} as const;

/**
 * The names come from the keys of REFUSALS, so a new entry there is at once a valid refusal, and
 * no refusal can lack its text. Acceptance is not among them: the checks return null for it.
 * Removing or renaming a key breaks the compilation of checks that still return it, and the
 * samples in the test need the same change.
 */
export type CommandLineRefusal = keyof typeof REFUSALS;
