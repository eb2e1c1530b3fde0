/*
 * Checks from three sides what the shell analysis makes of a text. Tables compare the printed
 * tree, or the refusal, with an expected line for Bash and for sh. A runtime with a stub parser is
 * fed malformed answers. Finally, fixed and generated lines run in a real `/bin/bash`, and each
 * command it reports must be found in the tree.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { test } from 'node:test';
import type { ShellStatement, ShellWord } from './command-model.ts';
import { showStatement } from './command-tree.fixture.ts';
import { ShellParserRuntime } from './parser-runtime.ts';
import { analyzeShellSource } from './shell-parser.ts';
import { wordStaticValue } from './shell-words.ts';

/**
 * Tells two outcomes apart: `refused:` means that there is no tree at all, while
 * `unsupported(...)` is a statement inside a tree.
 */
const read = (text: string, dialect: 'bash' | 'posix' = 'bash') => {
  const result = analyzeShellSource(text, dialect);
  return result.ok ? showStatement(result.program) : `refused: ${result.reason}`;
};

// In the expected text, `<...>` marks what is not plain text. Compare `<$x...>` with `{a,b}`: the
// latter was quoted and is literal.
for (const [text, expected] of [
  ['echo hi', '[echo hi]'],
  ['a=1 cmd "" x', "[a=1 cmd '' x]"],
  ['a | b |& c', '[a] | [b] | [c]'],
  ['! a | b &', 'background(negate([a] | [b]))'],
  ['{ a; } > out', 'redirected([a])'],
  ['{ a; } < in', 'unsupported(Unsupported compound input or dynamic descriptor redirection)'],
  ['( a ) 0>x', 'unsupported(Unsupported compound input or dynamic descriptor redirection)'],
  ['if a; then b; elif c; then d; fi', 'if [a] {[b]} else {if [c] {[d]} else {}}'],
  ['for f in *.ts; do rm "$f"; done', 'for f in <*>.ts {[rm <"$f>]}'],
  ['until a; do b; done', 'until [a] {[b]}'],
  ['export A=1 B', "[A=1 B='' export]"],
  ['export -n A', 'unsupported(Unsupported declaration export)'],
  ['declare x=1', 'unsupported(Unsupported declaration declare)'],
  ['[[ -f a && b == c ]]', '[test -f a && b == c]'],
  ['time -p a', '[a]'],
  ["cat <<'E'\n$HOME\nE\n", '[cat read=$HOME\n]'],
  ['cat <<E\n$HOME\nE\n', '[cat read=<"$HOME>\n]'],
  ['a 2>&1 <&3- >&file <<< x', '[a 2dup dup write:file read=x]'],
  ['a >&$fd', 'refused: Unresolved descriptor redirect'],
  ['ls ~/x ~bob/x a~ "~"', '[ls <"$HOME>/x <?Unsupported named-home expansion>/x a~ ~]'],
  ['dd of=~/.bashrc --of=~/x', '[dd of=<"$HOME>/.bashrc --of=~/x]'],
  ['P=~/a:~/b', '[P=<"$HOME>/a:<"$HOME>/b]'],
  ['ls ~"/x"', '[ls <?Unsupported named-home expansion>/x]'],
  [`echo {a,b} '{a,b}' {a} {1..3}`, '[echo <?Unsupported brace expansion> {a,b} {a} <?Unsupported brace expansion>]'],
  [String.raw`echo $'\cA' $'\u00e9' $'\t'`, '[echo <?Unsupported control-character escape> <u:é> \t]'],
  ['echo ${x:-$(id)} ${x/a/b} ${a[1]}', '[echo <$x:-<run:[id]>> <?Unsupported parameter expansion> <$a[1]>]'],
  ['echo $((x+1)) $((x++))', '[echo <math:x> <?Unsupported arithmetic effects>]'],
  [String.raw`echo \*b "a\b\$"`, String.raw`[echo *b a\b$]`],
  ['a[1]=x', 'refused: Unsupported indexed or attribute assignment'],
  ['a=([1]=x)', 'refused: Unsupported indexed array assignment'],
  ['case x in x) a;; esac', 'unsupported(Unsupported CaseClause)'],
  ['echo \ud800', 'refused: Shell command contains an unpaired surrogate'],
  ['x'.repeat(70_000), 'refused: Shell analysis source limit exceeded'],
  [`echo "${'$a'.repeat(3_000)}"`, 'refused: Shell analysis expansion limit exceeded'],
] as const) {
  // The name is cut to 60 characters because one row is 70,000 long; `JSON.stringify` keeps line
  // breaks visible in it.
  test(`Bash: ${JSON.stringify(text.slice(0, 60))}`, () => assert.equal(read(text), expected));
}

// Several rows repeat a text from the Bash table, so a change to one dialect shows up against the
// other.
for (const [text, expected] of [
  ['a | b |& c', 'unsupported(Unsupported operator |&)'],
  ['dd of=~/x', '[dd of=~/x]'],
  ['a+=1', 'refused: Unsupported non-POSIX assignment'],
  ['a <<< x', 'refused: Unsupported non-POSIX here-string'],
  ['a <(b)', '[a <?Unsupported non-POSIX process substitution>]'],
  [String.raw`a $'\u00e9'`, '[a <?Escaped-string semantics are not established for the nested shell>]'],
  ['[[ a ]]', 'unsupported(Unsupported double-bracket test)'],
] as const) {
  test(`sh: ${text}`, () => assert.equal(read(text, 'posix'), expected));
}

test('spans are byte offsets with their text', () => {
  const result = analyzeShellSource('é "ü" > ö; b');
  assert.ok(result.ok && result.program.statements[0]?.kind === 'command');
  const [command] = result.program.statements;
  // `é`, `ü` and `ö` take two bytes each, so these 9 characters end at byte 12, and the word `"ü"`
  // runs from 3 to 7.
  assert.deepEqual(command.source, { start: 0, end: 12, raw: 'é "ü" > ö' });
  assert.deepEqual(command.words[1]?.source, { start: 3, end: 7, raw: '"ü"' });
});

/**
 * A valid answer with the five keys that the check demands; `extra` spoils one part of it, so a
 * row fails for that part alone.
 */
const answer = (extra: object) =>
  JSON.stringify({
    tree: { Type: 'File' },
    braceWords: [],
    escapedStrings: {},
    literalHeredocs: [],
    totalTokens: 0,
    ...extra,
  });

// The ranges are made for the source `é`: two bytes but one text index. The here-document row
// builds `[2,2,1,1]` and `[0,2,0,1]`, each valid by itself, so their order is what fails.
for (const [name, given, message] of [
  ['a sixth key', answer({ more: 1 }), 'Missing shell syntax tree'],
  ['a range that ends inside a character', answer({ braceWords: [[0, 1]] }), 'Invalid shell brace annotations'],
  [
    'here-documents out of order',
    answer({ literalHeredocs: [2, 0].map((from) => [from, 2, from / 2, 1]) }),
    'Invalid shell literal data range',
  ],
  ['a string with NUL', answer({ escapedStrings: { '[0,2]': '\0' } }), 'Invalid shell string annotations'],
  ['no count', '{"error":"x"}', 'Invalid shell parser token count'],
  ['no text', undefined, 'Invalid shell parser output'],
] as const) {
  test(`a parser that answers with ${name} is not asked again`, () => {
    let calls = 0;
    const runtime = new ShellParserRuntime({ exited: false, parse: () => (calls++, given as string) });
    assert.throws(() => runtime.invoke('é'), { message });
    // A different, plain text: the stored error must come back, and `calls` must stay at 1.
    assert.throws(() => runtime.invoke('ls'), { message });
    assert.equal(calls, 1);
  });
}

/** Every simple command of a tree, also inside its words. A word that is known at run time only is undefined. */
function shownCommands(root: unknown, found: (string | undefined)[][] = []) {
  // Walks every property instead of the known statement kinds, so substitutions deep inside words,
  // assignments and redirects are found too. `found` is passed down and filled by all levels.
  if (Array.isArray(root)) for (const item of root) shownCommands(item, found);
  else if (root && typeof root === 'object') {
    const statement = root as ShellStatement;
    if (statement.kind === 'command') found.push(statement.words.map((word: ShellWord) => wordStaticValue(word)));
    // An unsupported statement counts as a command with nothing known, which the comparison below
    // accepts for whatever ran.
    if (statement.kind === 'unsupported') found.push([undefined]);
    for (const value of Object.values(root)) shownCommands(value, found);
  }
  return found;
}

test('Bash runs nothing that the tree does not show', { timeout: 120_000 }, () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'qor-bash-'));
  // Writes each argument followed by NUL, then byte 1 and NUL as the end mark, so arguments with
  // blanks or line breaks stay whole.
  const record = '() { printf "%s\\0" "$@" >&3; printf "\\1\\0" >&3; }';
  // Bash imports the function from this variable and calls it for a command it cannot find. With
  // no usable PATH, names such as `r` and `s` end up there with their arguments; builtins run as
  // usual and are not recorded.
  const env = { PATH: '/nonexistent', HOME: folder, LANG: 'C.UTF-8', 'BASH_FUNC_command_not_found_handle%%': record };
  // A bar splits the list unless a backslash stands before it; the `replaceAll` then makes `\|` a
  // plain bar within the piece. The blank is listed twice and so is drawn twice as often.
  const pieces =
    `r|s|x y|\u0020|\u0020|\n|\\\n|#| # |'a'|"b c"|;| \\|\\| | && |$x|$(|)|(|<<E\n|\nE\n|$\\\n|\`|{|}|\\\\|~|>f|\r|"|'|$'a'|E|!|\t`
      .split(/(?<!\\)\|/)
      .map((piece) => piece.replaceAll('\\|', '|'));
  const known = ['echo hi # \\\nr x', "s 'a'# ; r x", 'echo a \r# b\nr x', 's <<EOF\nx\nEO\\\nF\nr x\nEOF'];
  // A fixed seed gives the same lines on each run, so a failure can be repeated.
  let seed = 7;
  // The product stays below 2^53 and is therefore exact. The first step gives 7 * 48271 = 337897,
  // and 337897 % 9 = 1, so the first line made has 3 + 1 = 4 pieces.
  const random = (below: number) => (seed = (seed * 48_271) % 2_147_483_647) % below;
  const made = Array.from({ length: 700 }, () =>
    Array.from({ length: 3 + random(9) }, () => pieces[random(pieces.length)]).join(''),
  );
  let judged = 0;
  try {
    for (const line of [...known, ...made]) {
      const result = analyzeShellSource(line);
      // A refused line has no tree to compare with, so it is not run at all.
      if (!result.ok) continue;
      judged++;
      const shown = shownCommands(result.program);
      // Runs in the temporary folder, so a file written by the piece `>f` is removed with it.
      // Descriptor 3 is kept apart from the output of the line itself.
      const run = spawnSync('/bin/bash', ['--norc', '-c', line], {
        cwd: folder,
        env,
        stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
        timeout: 20_000,
      });
      // `r x` arrives as `r`, NUL, `x`, NUL, byte 1, NUL. Splitting at the end mark leaves a last
      // piece that is empty or unfinished, and the slice drops it.
      const ran = String(run.output[3]).split('\0\x01\0').slice(0, -1);
      for (const command of ran.map((text) => text.split('\0'))) {
        const isShown = shown.some((words) => {
          // From the first unknown word on, nothing is compared, since that word may expand to
          // none or several arguments. A command known in full must also match in length.
          const open = words.indexOf(undefined);
          const known = open < 0 ? words : words.slice(0, open);
          return known.every((word, i) => word === command[i]) && (open >= 0 || words.length === command.length);
        });
        // Checks one direction: a shown command that did not run, like `b` in `a && b` after `a`
        // failed, is no error.
        assert.ok(isShown, `${JSON.stringify(line)} ran ${JSON.stringify(command)}, shown: ${JSON.stringify(shown)}`);
      }
    }
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
  // Without this, an analysis that refused every line would pass with nothing compared.
  assert.ok(judged > 100, `${judged} lines were readable`);
});
