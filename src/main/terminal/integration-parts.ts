import { shellQuote } from '../../shared/shell-quote.ts';

// What the scripts for all shells share.
export const PREAMBLE = '# Tells Qor, which started this shell, where prompts and commands begin and end.';
export const NONCE_FILE_NAME = 'nonce';
/** Longer lines are reported cut, or not at all. */
export const EDIT_LINE_LIMIT = 8192;

/**
 * One line that takes the nonce from its file. Whoever knows the nonce could forge reports, so the file goes with it:
 * later shells of the same user find none and report nothing.
 */
export function nonceLoadingLine(_shell: 'zsh' | 'bash', nonceFile: string): string {
  const file = shellQuote(nonceFile);
  return `__qor_nonce=; if [[ -r ${file} ]]; then __qor_nonce="$(< ${file})"; /bin/rm -f -- ${file}; fi`;
}
