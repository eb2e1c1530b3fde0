/*
 * Writes out as one string what is found in the words of a command. Each line is split into words,
 * commandOperandSlots sorts them, and commandPaths turns the result into paths with their effects;
 * nested commands, a child command and a reason for refusal follow in that order. The table holds
 * the expected string for each line, and a last test asks when a write target needs a known
 * working directory.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { commandOperandSlots } from './command-operand-slots.ts';
import { commandPaths } from '../paths/command-paths.ts';
import { checkNativeWriteTargetsCwd } from './write-targets.ts';

/** "?" stands for a word that is only known at run time. */
function read(line: string): string {
  // A simple split, not a shell parser: a word in single quotes may hold spaces and loses its
  // quotes, the rest is cut at blanks. Double quotes and backslashes stay as they are.
  const known = line.match(/'[^']*'|\S+/g)!.map((word) => word.replace(/^'(.*)'$/s, '$1'));
  // Only `argv` loses the value of such a word; `known` keeps the "?" in its place, so the indices
  // of both lists agree. That is how `rm -r a ?` comes to `delete a, delete ?`.
  const argv = known.map((word) => (word === '?' ? undefined : word));
  try {
    const slots = commandOperandSlots(known);
    // An intent to delete is shown instead of the effect, so a row with `delete` does not tell
    // which effect the path carries.
    const paths = commandPaths({ argv, known, slots }).map(
      ({ value, effect, deleteIntent, refuseAfterCheck }) =>
        `${deleteIntent ? 'delete' : effect} ${value ?? '?'}${refuseAfterCheck ? ' then refuse' : ''}`,
    );
    // Program indices are not shown. That is why `bash -ce date` and `eval a b` expect an empty
    // string although their words are marked as program text.
    return [
      ...paths,
      ...slots.nestedCommands.map(({ value }) => `run ${value}`),
      ...(slots.childCommandIndex === undefined ? [] : [`child ${known[slots.childCommandIndex]}`]),
      ...(slots.dynamicExecution ? [`! ${slots.dynamicExecution}`] : []),
    ].join(', ');
  } catch (error) {
    // Some readers throw for input they do not take, such as an unsupported curl option; the
    // message becomes the expected value, and no paths are shown with it.
    return `refused: ${(error as Error).message}`;
  }
}

// Words that no reader has sorted out count as paths to read: `git log` gives `read log`, and
// `unknown --file=a -xb c` gives a, b and c. The order of paths is part of the expectation: `cp a
// b c` writes its last word, while with `-t dir` the target comes first. Moving writes the source
// as well, since it vanishes from its place.
for (const [line, expected] of [
  ['dd if=a of=b', 'read a, write b'],
  ['cp a b c', 'read a, read b, write c'],
  ['cp -r a b', 'read a, write b'],
  ['cp -t dir a b', 'write dir, read a, read b'],
  ['cp --targ dir a', 'write dir, read a'],
  ['mv a b', 'write a, write b'],
  ['ln -s /etc/x b', 'read /etc/x, write b'],
  ['ln /etc/x b', 'write /etc/x, write b'],
  ['rm -r a ?', 'delete a, delete ?'],
  ['tee -a a b', 'write a, write b'],
  ['sort --outp=F a', 'write F, read a'],
  ['sort -uo F a', 'write F, read a'],
  ['awk -f prog.awk x=data.txt', 'read prog.awk, read data.txt'],
  ["awk '{print}' f", 'read f'],
  ['grep -rn x a b', 'read a, read b'],
  ['grep -e x a', 'read a'],
  ['rg x -g *.ts src', 'read src'],
  ['tar -czf o.tgz src', 'write o.tgz, read src'],
  ['tar -xzf o.tgz -C /opt', 'read o.tgz, write /opt'],
  ['tar -tf o.tgz', 'read o.tgz'],
  ['unzip a.zip -d out', 'write a.zip, write out'],
  ['sed -i.bak s/a/b/ f', 'write f'],
  ['sed s/a/b/ f', 'read f'],
  ['perl -i -pe s/a/b/ f', 'write f'],
  ['gcc -I/opt/inc -oout a.c', 'read /opt/inc, write out, read a.c'],
  ['uniq a b', 'read a, write b'],
  ['git -C repo commit -F msg.txt', 'read repo, read msg.txt'],
  ['git commit -am msg', ''],
  ['git commit --bogus', '! unsupported git commit option arity'],
  ['git diff --output=x', 'read diff, write x'],
  ['git log', 'read log'],
  ["find . -name '*.tmp' -delete", 'delete .'],
  ['find -delete', 'delete .'],
  ['find src -newer a -fprint b', 'read a, write b, read src'],
  ['find . ( -L a', 'read ., read (, read a'],
  ['find /a /b -exec rm {} ;', "read /a, read /b, run 'rm' '/a', run 'rm' '/b'"],
  ['uv run -- mytool x', 'child mytool'],
  ['uv run --with a', 'read a, ! unsupported uv run option before child command'],
  ['sudo -u root cp a b', 'child cp'],
  ['flock /tmp/l -c date', 'write /tmp/l, run date'],
  ['bash -x a.sh b', 'read a.sh, read b'],
  ['bash -ce date', ''],
  ['eval a b', ''],
  ["trap 'rm x' EXIT", 'run rm x'],
  ['pwsh -c x', 'read x, ! nested shell dialect is not supported'],
  ['gdb --args ./a b', 'child ./a'],
  ['date -r f +%F', 'read f'],
  ['curl file:///etc/host%6eame', 'read /etc/hostname'],
  ['curl file://example/x', 'refused: unsupported file address: file://example/x'],
  ['curl -q file:///etc/host[n-n]ame', 'refused: unsupported file address: file:///etc/host[n-n]ame'],
  ['curl {file}:///etc/x', 'refused: unsupported address: {file}:///etc/x'],
  ['wget file:///x', ''],
  ["curl -F 'file=@a.txt;type=text/plain' http://h", 'read a.txt'],
  ['curl -F x=(y http://h', 'refused: unsupported curl form nesting'],
  ['curl --expand-url x', 'refused: unsupported curl option: --expand-url'],
  ['curl -w %output{res.txt} http://h', 'write res.txt'],
  ['curl -w %{ http://h', 'refused: unsupported curl write-out format'],
  ['curl --up f http://h', 'read f'],
  ['curl --data-b @f -o out http://h', 'read f, write out'],
  ['curl -K cfg http://h', 'read cfg then refuse'],
  ['curl -sSLo out -H @h https://h', 'write out, read h'],
  ["wget -e 'output_document = x' http://h", 'write x'],
  ['wget --use-askpass=x http://h', 'refused: unsupported wget option: --use-askpass=x'],
  ['findstr /S /C:foo /F:list.txt a', 'read list.txt, read a'],
  ["sqlite3 a.db 'select 1'", 'write a.db'],
  ["sqlite3 -readonly a.db '.shell date'", 'read a.db, run date'],
  ["sqlite3 :memory: '.import |id t'", 'run id'],
  ['sqlite3 :memory: \'select readfile("/etc/x")\'', 'read /etc/x'],
  ["sqlite3 :memory: 'select edit(a) from t'", '! unsupported sqlite3 function: edit'],
  ["sqlite3 :memory: 'insert into edit(a) values(1)'", ''],
  ["sqlite3 :memory: 'attach x as y'", '! the SQL text names a file that is only known at run time'],
  ['echo /etc/shadow ?', ''],
  ['unknown --file=a -xb c', 'read a, read b, read c'],
] as const) {
  test(line, () => assert.equal(read(line), expected));
}

test('a relative target needs a known working directory', () => {
  const reason = 'The native write target depends on an unresolved working directory.';
  // `a` lands in whatever folder the command runs in, so the target cannot be told without it.
  // `/a` is the same from everywhere, and `cat` writes to neither.
  assert.equal(checkNativeWriteTargetsCwd(['tee', 'a']), reason);
  assert.equal(checkNativeWriteTargetsCwd(['tee', '/a']), undefined);
  assert.equal(checkNativeWriteTargetsCwd(['cat', 'a']), undefined);
});
