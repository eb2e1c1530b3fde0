/*
 * Checks the quoting and reading of wrapper lines, and then what the Linux and macOS checks
 * refuse, drop or add. The Linux cases share one set of isolation options, to which each adds its
 * own or from which it takes one away. The expected texts are exact, so the order of mounts is
 * tested too.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { checkLinuxWrappedCommand } from './linux-wrapper.ts';
import { checkMacWrappedCommand } from './mac-wrapper.ts';
import { quoteWrapperArgument, tokenizeWrapperCommand } from './wrapper-tokens.ts';

const isolation = '--new-session --die-with-parent --unshare-net --unshare-pid --unshare-user --cap-drop ALL';
const wrap = (options: string, needs = {}) =>
  checkLinuxWrappedCommand(['/bin/bash', '-c', `bwrap ${options} -- /bin/sh -c 'echo "$HOME"'`], {
    sockets: [],
    ...needs,
  });
/**
 * Cuts the isolation options off the front and the command off the end, which leaves just the
 * mounts. This works only while the check returns the isolation options unchanged and first. The
 * space before `--` is optional because nothing precedes it when no mount is left.
 */
const optionsOf = (options: string, needs = {}) =>
  wrap(`${isolation} ${options}`, needs)
    .argv[2]!.slice(`bwrap ${isolation} `.length)
    .replace(/ ?-- .*/s, '');

test('what is quoted reads back as it was', () => {
  // "it's" is written as three pieces, 'it', "'" and 's', that read back as one word; the empty
  // word needs its quotes to be a token at all.
  const words = ["it's", 'a b', '', '$HOME\n', '-x=1', "''"];
  const read = tokenizeWrapperCommand(words.map(quoteWrapperArgument).join('  '));
  assert.deepEqual(
    read.map(({ value }) => value),
    words,
  );
  // Double quotes are read only around a lone apostrophe, so "b" is refused.
  assert.throws(() => tokenizeWrapperCommand('a "b"', 'X'), { message: 'X has an unsupported argument encoding' });
  assert.throws(() => tokenizeWrapperCommand("a 'b", 'X'), { message: 'X has an unterminated argument' });
});

for (const [options, message] of [
  [`${isolation} --chdir /`, /unsupported option: --chdir$/],
  [`${isolation} --bind /tmp`, /missing operand: --bind$/],
  [`${isolation} --bind /etc /tmp`, /unsupported mount source: --bind$/],
  [`${isolation} --tmpfs tmp`, /invalid mount target: --tmpfs$/],
  [isolation.replace(' --unshare-net', ''), /missing required process isolation: --unshare-net$/],
  [`--cap-add CAP_SETFCAP ${isolation}`, /requires an isolated user namespace/],
  [`${isolation} --cap-add CAP_SYS_ADMIN`, /unsupported capability addition$/],
  [`${isolation} --tmpfs /proc --proc /proc`, /replaces a mask with an unsupported mount$/],
] as const) {
  test(`a wrapper with "${options}" is not run`, () => assert.throws(() => wrap(options), { message }));
}

test('the mounts are those of our policy, and no cover can be written on', () => {
  assert.equal(optionsOf('--tmpfs /var'), '--tmpfs /var --remount-ro /var');
  // Without a policy that allows it, the writable mount goes, and so does the variable.
  assert.equal(optionsOf('--bind /opt /opt --setenv A b'), '');
  const policy = { allowWrite: ['/usr/lib'], denyWrite: ['/usr/lib/x/own'], allowRead: ['/usr'] };
  // Mounts apply in order, so `/usr` read-only would hide the writable `/usr/lib` below it. Hence
  // that one is mounted again after it, and the cover on `/` is made read-only last.
  assert.equal(
    optionsOf('--tmpfs / --bind /usr/lib /usr/lib --ro-bind /usr /usr', { policy }),
    '--tmpfs / --bind /usr/lib /usr/lib --ro-bind /usr /usr --bind /usr/lib /usr/lib --remount-ro /',
  );
  // Only the mask for a path in `denyWrite` stays.
  assert.equal(
    optionsOf('--ro-bind /dev/null /usr/lib/x/own --ro-bind /dev/null /usr/lib/x/theirs', { policy }),
    '--ro-bind /dev/null /usr/lib/x/own',
  );
});

test('a profile of macOS gets our rules at its end', () => {
  const line = (profile: string) => [
    '/bin/sh',
    '-c',
    `env A=b /usr/bin/sandbox-exec -p '${profile}' /bin/sh -c 'echo a'`,
  ];
  const [, , text] = checkMacWrappedCommand(line('(version 1)(deny default)'));
  const words = tokenizeWrapperCommand(text!).map(({ value }) => value);
  // Index 4 is the profile, after env, A=b, sandbox-exec and -p.
  assert.equal(words[4], '(version 1)(deny default)\n(deny file-write-setugid)');
  assert.equal(words.at(-1), 'echo a');
  assert.throws(() => checkMacWrappedCommand(line('(version 2)')), /unexpected profile shape/);
});
