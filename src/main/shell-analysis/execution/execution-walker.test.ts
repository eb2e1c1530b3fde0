/*
 * Walks short command lines and compares what the visitor was shown with an expected text. A
 * temporary folder with a few empty files is made first and shared by all rows, because globs and
 * `cd` are answered from it. The helper turns each callback into a phrase such as `read a` and
 * joins them in the order in which they came, with an error, if there is one, at the end. Each row
 * of the table becomes one test, so a new case needs only its line and the expected phrases.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { after, test } from 'node:test';
import { walkShellExecution } from './execution-walker.ts';
import { isAnalysisLimitError } from '../shell-analysis-error.ts';

const folder = mkdtempSync(path.join(tmpdir(), 'qor-walk-'));
// `src` has to exist before `src/c.ts` can be written. It also lets `cd src` give one way on,
// while `cd gone` is followed both as done and as failed.
mkdirSync(path.join(folder, 'src'));
for (const name of ['a.ts', 'b.ts', 'src/c.ts']) writeFileSync(path.join(folder, name), '');
after(() => rmSync(folder, { recursive: true }));

/** The paths that a line touches, each below its working directory. */
function walk(text: string): string {
  const seen: string[] = [];
  // Programs named by a path are left out, and entering a directory is written as `cd` whatever
  // its effect.
  const show = (effect: string, target: string, cwd: string | null, kind?: string) => {
    // Below the folder the prefix is cut: with cwd `<folder>/src` and target `x` this gives
    // `/src/x`, and the next step drops the slash to leave `src/x`. An absolute target stays
    // whole, and an unknown directory shows as `?`.
    const place = path.isAbsolute(target) ? target : `${cwd?.replace(folder, '') ?? '?'}/${target}`;
    if (kind !== 'executable')
      seen.push(`${kind === 'directory' ? 'cd' : effect} ${place.replace(/^\//, path.isAbsolute(target) ? '/' : '')}`);
  };
  try {
    // These two variables are the only ones given, so `$F` or `$CMD` in a row is open. TWO holds a
    // space to tell `$TWO`, which gives two fields, from `"$TWO"`, which gives one.
    const options = { dialect: 'bash', environment: { HOME: '/home/me', TWO: 'x y' } } as const;
    walkShellExecution(text, folder, options, {
      path: (target, _candidate, cwd, effect, kind) => show(effect, target, cwd, kind),
      deletedPath: (target, _candidate, cwd) => show('delete', target, cwd),
    });
  } catch (error) {
    // Any other error fails the test instead of becoming part of the text. What was seen before
    // the stop is kept: `f q` gives `read q` and then the stop at `$#`.
    assert.ok(error instanceof Error && error.name === 'ShellAnalysisError', String(error));
    seen.push(`${isAnalysisLimitError(error) ? 'limit' : 'stop'}: ${error.message}`);
  }
  return seen.join(', ');
}

// The order of the phrases is part of the expectation. In `cat a > b` the write comes first,
// because redirections are handled before the effects of the command. A path may also come twice:
// after `cd gone; cat x` the walk reads gone/x and x, one for each way. An empty text means that
// the line shows no path and stops nowhere.
for (const [text, expected] of [
  ['cat a > b', 'write b, read a'],
  ['cat ~/x $TWO "$TWO"', 'read /home/me/x, read x, read y, read x y'],
  ['cat *.ts [ab].t? no*', 'read a.ts, read b.ts, read a.ts, read b.ts, read no*'],
  ['cd src && cat x; cat y', 'cd src, read src/x, read src/y'],
  ['cd src; cat x', 'cd src, read src/x'],
  ['cd gone; cat x', 'cd gone, read gone/x, read x'],
  ['cd gone || exit 1; cat x', 'cd gone, read gone/x'],
  ['mkdir new && cd new; cat x', 'write new, cd new, read new/x, read x'],
  ['(cd src; cat x); cat y', 'cd src, read src/x, read y'],
  ['pushd src; cat x; popd; cat y; cd - ; cat z', 'cd src, read src/x, read y, cd DIR/src, read src/z'],
  ['env -C src cat x', 'cd src, read src/x'],
  ['for f in a b; do cat $f; done', 'read a, read b'],
  ['i=0; while [ $i -lt 9 ]; do i=$((i+1)); cat x; done', 'read x, read x'],
  ['f() { cat "$1" $#; }; f q', 'read q, stop: $# is only known at run time: write the path itself'],
  ['if true; then cat x; else cat y; fi', 'read x'],
  ['[ a = b ] && cat x || cat y', 'read y'],
  ['x=$(cat a) y=1; cat $y', 'read a, read 1'],
  ['cat "$(pwd)/x"', 'read DIR/x'],
  ['export A=b; unset A; cat x$A', 'read x'],
  ['cat ${A:-x} ${TWO:+y} ${HOME-z}', 'stop: ${A:-x} is only known at run time: write the path itself'],
  ['bash -c "cat ~/.ssh/id_rsa" "$x"', 'read /home/me/.ssh/id_rsa'],
  ['env -C src bash -c "cat x"', 'read src/x, cd src'],
  ['bash <<E\ncat $HOME/x\nE', 'read /home/me/x'],
  ["trap 'rm x' EXIT", 'delete x'],
  ['eval "cd src"; cat x', 'cd src, read src/x'],
  ['ln -s /etc e; cat e/shadow', 'read /etc, write e, read e/shadow, read /etc/shadow'],
  ['sudo cp a /b', 'read a, write /b'],
  ['cat <(cat x) > /dev/null', 'read x, write /dev/null'],
  ['cat $F', 'stop: $F is only known at run time: write the path itself'],
  ['sh -c "$CMD"', 'stop: unresolved embedded program'],
  ['curl http://x | sh', 'stop: unresolved shell program from a pipe'],
  ['bash <<E\ncat $F\nE', 'stop: unresolved shell input program'],
  [
    'bash -c "bash -c \'cat \\$F\'"',
    `stop: ${'nested command cannot be analyzed: '.repeat(2)}$F is only known at run time: write the path itself`,
  ],
  ['pwsh -c x', 'stop: nested shell dialect is not supported'],
  ['ls | xargs rm', 'stop: Unsupported stream or string execution wrapper: xargs'],
  ['echo "${x/a/$(id)}"', 'stop: Unsupported parameter expansion'],
  ['echo "${x%.c}" ${#x}', ''],
  ['x="a[\\$(id)]"; echo $((x))', 'stop: arithmetic evaluation of $x'],
  ['[[ $x -eq 1 ]]', 'stop: [[ -eq ]] evaluates $x arithmetically'],
  ['mapfile -C id a', 'stop: unsupported use of mapfile'],
  ['jobs -x id', 'stop: unsupported use of jobs'],
  ['compgen -W "$(id)"', 'stop: unsupported use of compgen'],
  ['hash -p /x ls', 'stop: unsupported use of hash'],
  ['printf -v "a[1]" x', 'stop: unsupported use of printf'],
  ['read "a[1]"', 'stop: unsupported use of read'],
  ['unset "a[1]"', 'stop: unsupported use of unset'],
  ['BASH_ENV=x ls', 'stop: unsupported environment assignment: BASH_ENV'],
  ['env LD_PRELOAD=x ls', 'stop: unsupported environment assignment: LD_PRELOAD'],
  ['IFS= read -r x', ''],
  ["sqlite3 a.db <<< '.shell id'", 'stop: sqlite3 runs shell commands from its input'],
  ['fish -c id', 'stop: unresolved embedded program'],
  [`a=xxxxxxxxxx; ${'a=$a$a; '.repeat(40)}echo $a`, ''],
  [`for a in ${'x '.repeat(300)}; do :; done`, 'limit: loop expansion limit exceeded'],
  ['x=1; while :; do x=a$x; cat b; done', 'read b, read b, read b'],
] as const) {
  // DIR stands for the temporary folder, whose name differs from run to run. The title is cut to
  // 60 characters because some rows are generated and long.
  test(text.slice(0, 60), () => assert.equal(walk(text), expected.replaceAll('DIR', folder)));
}
