/**
 * Two fixed sets of command names, each split from a block of text at white space. Without the
 * trim, the leading line break would add an empty name. Each name in the second set is also in the
 * first.
 */
const set = (text: string): ReadonlySet<string> => new Set(text.trim().split(/\s+/));

/** Commands that run inside the shell, whatever lies on PATH. */
export const shellBuiltins = set(`
  . : [ alias bg bind break builtin caller cd command compgen complete compopt continue declare dirs disown echo enable
  eval exec exit export false fc fg getopts hash help history jobs kill let local logout mapfile popd printf pushd pwd
  read readarray readonly return set shift shopt source suspend test times trap true type typeset ulimit umask unalias
  unset wait`);

/** Those that sh lacks. */
export const bashOnlyBuiltins = set(`
  bind builtin caller compgen complete compopt declare dirs disown enable help history let local logout mapfile popd
  pushd readarray shopt source suspend typeset`);
