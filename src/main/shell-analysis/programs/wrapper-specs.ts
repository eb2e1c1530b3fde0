// Programs that run another program, with what stands between the two. An option that is missing here leaves the
// binding unproven: all words behind it are then looked at as possible commands.
export interface WrapperSpec {
  /** A word of the wrapper's own before the command. */
  readonly operand?: true | RegExp;
  /**
   * The wrapper's options may also stand behind its operand, as in `su root -c ls`. Specs with an
   * operand but without this mark, such as `timeout` and `chroot`, have the command right behind
   * it, so in `timeout 5 ls -v` the `-v` belongs to `ls`.
   */
  readonly optionsAfterOperand?: true;
  /**
   * Options that stand alone, so the word behind one is not its value. Each spelling is an entry
   * of its own, dashes included: `-f` says nothing about `--fork`.
   */
  readonly flags?: ReadonlySet<string>;
  /**
   * For flags that are too many to list. `nice` takes its number as the option itself: `-5` raises
   * the niceness by five and `--5` lowers it, and the pattern there accepts both.
   */
  readonly flagPattern?: RegExp;
  /**
   * Options whose value is the next word. In `nice -n 5 ls` the `5` belongs to `-n`; with `-n`
   * listed as a flag, `5` would be taken for the command.
   */
  readonly values?: ReadonlySet<string>;
  /** The value is program text. */
  readonly code?: ReadonlySet<string>;
  /** On some systems these take a value, on others the command may follow at once. */
  readonly alternateFlags?: ReadonlySet<string>;
  /** No option of the wrapper follows, and its words go to a program instead of a shell. */
  readonly boundary?: ReadonlySet<string>;
  /** The command follows without the wrapper's operand. */
  readonly direct?: ReadonlySet<string>;
  /**
   * With one of these the wrapper does a job of its own instead of running a command: `command -v
   * ls` tells what `ls` stands for, and `strace -p 12` attaches to a process that already runs.
   */
  readonly noCommand?: ReadonlySet<string>;
  /** NAME=value may stand before the command. */
  readonly assignments?: true;
  /** The words are joined and given to a shell. */
  readonly shell?: true;
  /** Arguments are added at run time. */
  readonly runtimeArgv?: true;
}

/**
 * Splitting at any run of blanks lets a list go over several lines. The trim is needed because a
 * leading line break would otherwise add an empty word to the set.
 */
const set = (text: string): ReadonlySet<string> => new Set(text.trim().split(/\s+/));

/**
 * Shared by `su` and `runuser`. With `satisfies` in place of a type annotation, `values` is known
 * to be present, which the spread in the `runuser` entry needs. The single `-` is listed as a
 * flag, so that in `su - root` the operand is `root` and not the dash.
 */
const switchUser = {
  operand: true,
  optionsAfterOperand: true,
  flags: set('- -l --login -m -p --preserve-environment -P --pty -f --fast'),
  values: set('-s --shell -g --group -G --supp-group -w --whitelist-environment'),
  code: set('-c --command --session-command'),
} as const satisfies WrapperSpec;
/**
 * `linux32` and `linux64` use this as it is. `setarch` adds an operand, since the architecture may
 * come first there: `setarch i686 ls` against `linux32 ls`.
 */
const architecture: WrapperSpec = {
  flags: set('-R --addr-no-randomize -v --verbose -3 --3gb -B --32bit -X --read-implies-exec -Z --mmap-page-zero'),
};
/**
 * One object serves both `strace` and `ltrace`. Upper and lower case are different options: `-f`
 * stands alone while `-P` takes a value. In `strace -f -o out.txt ls`, `-f` is a flag, `out.txt`
 * goes with `-o`, and `ls` is the command.
 */
const tracer: WrapperSpec = {
  flags: set('-f -ff -F -c -C -d -i -k -n -q -qq -r -t -tt -ttt -T -v -w -x -xx -y -yy -z -Z --follow-forks'),
  values: set('-a -b -e -E -I -o -O -P -s -S -u -U -X'),
  noCommand: set('-p --attach'),
};

/**
 * Keys are bare program names in lower case. An empty spec is not the same as no entry: it marks a
 * wrapper for which no option is known, such as `nohup`. Where the operand is a pattern, it tells
 * the operand from other words: for `timeout`, `5`, `1.5m` and `.5s` match but `5.` and `ls` do
 * not; for `taskset`, `0x3` and `0-3,8` do. `runuser` copies the old `values` into its new set,
 * because the later key replaces the one from the spread.
 */
export const wrapperSpecs: ReadonlyMap<string, WrapperSpec> = new Map<string, WrapperSpec>([
  ['command', { flags: set('-p'), noCommand: set('-v -V') }],
  ['builtin', {}],
  ['exec', { flags: set('-c -l'), values: set('-a') }],
  [
    'env',
    {
      flags: set('- -i --ignore-environment -0 --null -v --debug --list-signal-handling'),
      values: set('-u --unset -C --chdir -P'),
      code: set('-S --split-string'),
      assignments: true,
    },
  ],
  ['nice', { flagPattern: /^--?\d+$/, values: set('-n --adjustment') }],
  [
    'ionice',
    {
      flags: set('-t --ignore'),
      values: set('-c --class -n --classdata'),
      noCommand: set('-p --pid -P --pgid -u --uid'),
    },
  ],
  ['nohup', {}],
  ['setsid', { flags: set('-c --ctty -f --fork -w --wait') }],
  ['stdbuf', { values: set('-i -o -e --input --output --error') }],
  [
    'timeout',
    {
      operand: /^\d*\.?\d+[smhd]?$/,
      flags: set('--preserve-status -p --foreground -f -v --verbose'),
      values: set('-k --kill-after -s --signal'),
    },
  ],
  ['time', { flags: set('-p -v --verbose -a --append -q --quiet -l'), values: set('-f --format -o --output') }],
  [
    'sudo',
    {
      flags: set('-A --askpass -b --background -E --preserve-env -H --set-home -k -n --non-interactive -P -S --stdin'),
      values: set(
        `-u --user -g --group -h --host -p --prompt -C --close-from -D --chdir -r --role -t --type -R --chroot -T
         --command-timeout`,
      ),
      noCommand: set('-l --list -v --validate -K --remove-timestamp -V'),
      assignments: true,
    },
  ],
  ['doas', { flags: set('-n -L'), values: set('-u -a'), noCommand: set('-C') }],
  ['pkexec', { flags: set('--disable-internal-agent --keep-cwd'), values: set('--user') }],
  ['su', switchUser],
  ['runuser', { ...switchUser, values: new Set([...switchUser.values, '-u', '--user']), direct: set('-u --user') }],
  [
    'xargs',
    {
      runtimeArgv: true,
      flags: set('-0 --null -r --no-run-if-empty -t --verbose -p --interactive -x --exit -o --open-tty'),
      values: set('-I -n --max-args -P --max-procs -L -d --delimiter -a --arg-file -E -s --max-chars -J -R'),
    },
  ],
  ['parallel', { runtimeArgv: true, shell: true, values: set('-j --jobs'), flags: set('-k --keep-order -0 --null') }],
  [
    'watch',
    {
      shell: true,
      flags: set('-b --beep -c --color -e --errexit -g --chgexit -t --no-title -w --no-wrap -d --differences'),
      values: set('-n --interval -q --equexit'),
      boundary: set('-x --exec'),
    },
  ],
  [
    'flock',
    {
      operand: true,
      optionsAfterOperand: true,
      flags: set('-s --shared -x -e --exclusive -u --unlock -n --nb --nonblock -o --close -F --no-fork --verbose'),
      values: set('-w --wait --timeout -E --conflict-exit-code'),
      code: set('-c --command'),
    },
  ],
  [
    'script',
    {
      operand: true,
      optionsAfterOperand: true,
      flags: set('-a --append -e --return -f --flush --force -q --quiet'),
      values: set('-t -E --echo -I --log-in -O --log-out -B --log-io -T --log-timing -m --logging-format'),
      alternateFlags: set('-t'),
      boundary: set('--'),
      code: set('-c --command'),
    },
  ],
  [
    'taskset',
    { operand: /^(?:0x)?[\da-f][\da-f,:-]*$/i, flags: set('-a --all-tasks -c --cpu-list'), noCommand: set('-p --pid') },
  ],
  [
    'chrt',
    {
      operand: /^\d+$/,
      flags: set('-b --batch -f --fifo -i --idle -o --other -r --rr -R --reset-on-fork -v --verbose'),
      values: set('-T --sched-runtime -P --sched-period -D --sched-deadline'),
      noCommand: set('-p --pid -m --max'),
    },
  ],
  ['chroot', { operand: true, flags: set('--skip-chdir'), values: set('--userspec --groups') }],
  [
    'unshare',
    {
      flags: set('-r --map-root-user -m --mount -n --net -p --pid -f --fork -U --user -i --ipc -u --uts -C --cgroup'),
      values: set('-R --root -w --wd -S --setuid -G --setgid'),
    },
  ],
  [
    'nsenter',
    { flags: set('-a --all -m -n -p -u -i -U -C -r -w -F --no-fork'), values: set('-t --target -S --setuid -G') },
  ],
  ['setarch', { ...architecture, operand: true }],
  ['linux32', architecture],
  ['linux64', architecture],
  ['strace', tracer],
  ['ltrace', tracer],
  ['numactl', { values: set('-i --interleave -m --membind -N --cpunodebind -C --physcpubind -p --preferred') }],
  ['busybox', { noCommand: set('--list --install') }],
  ['toybox', {}],
  ['unbuffer', { flags: set('-p') }],
  ['fakeroot', { values: set('-l --lib -s -i -b'), flags: set('-u --unknown-is-real') }],
  ['caffeinate', { flags: set('-d -i -m -s -u'), values: set('-t -w') }],
  ['proxychains', { flags: set('-q'), values: set('-f') }],
  ['proxychains4', { flags: set('-q'), values: set('-f') }],
  ['torsocks', { flags: set('-i --isolate -d --debug -q --quiet'), values: set('-u -p -a -P') }],
  ['xvfb-run', { flags: set('-a --auto-servernum -l'), values: set('-e -f -n -s --server-args -w') }],
  ['dbus-run-session', { values: set('--config-file --dbus-daemon') }],
  [
    'systemd-run',
    {
      flags: set('--user --scope -P --pipe -t --pty -q --quiet --wait -G --collect -d --same-dir'),
      values: set('-u --unit -p --property --uid --gid --working-directory -E --setenv --slice --description'),
    },
  ],
]);

/**
 * Presence alone counts, so a wrapper with an empty spec gives true as well. The name has to come
 * without its folder and in the listed case: `/usr/bin/env` and `ENV` both give false.
 */
export const isWrapperProgram = (name: string): boolean => wrapperSpecs.has(name);
