// What the options of programs carry: paths, data, program text. Looser than the grammars: an option that is missing
// here is taken for one that may name a path, so a gap makes the path checks stricter, never blind.
export interface CommandOptionSpec {
  /**
   * Set for pwsh, powershell and cmd, whose row holds nothing else, so their entry tells nothing
   * about which operands are paths or data.
   */
  readonly unsupportedExecution?: true;
  /** The value is neither a path nor an operand. */
  readonly valueOptions?: ReadonlySet<string>;
  /**
   * The value may name a path. This is also the place for mixed values, such as awk's `-v
   * name=value`, where the assigned text may turn out to be a file name.
   */
  readonly pathValueOptions?: ReadonlySet<string>;
  /**
   * Options whose value names a file that gets written. In the openssl row the same names also
   * stand in `pathValueOptions`, so this set adds the effect and does not replace the path entry;
   * keep the two in step when adding one.
   */
  readonly writePathValueOptions?: ReadonlySet<string>;
  /**
   * Long options may be cut short, as gdb accepts them, so an exact lookup in the sets would miss
   * such a spelling.
   */
  readonly abbreviatedValueOptions?: true;
  /** What follows belongs to another program. */
  readonly forwardingOptions?: ReadonlySet<string>;
  /**
   * The value is a command line of its own. For the shells `-c` is listed here and in
   * `valueOptions`: the text is no path in itself, but the command in it still has operands.
   */
  readonly nestedCommandOptions?: ReadonlySet<string>;
  /** Letters that carry program code inside a cluster. */
  readonly clusteredCodeOption?: string;
  /** The first operand is a script, a pattern or a format. */
  readonly firstPositionalIsProgram?: true;
  /** Options that bring that text instead. */
  readonly programSuppliedBy?: ReadonlySet<string>;
}

/**
 * Splits on any run of blanks, so the long lists below can wrap over lines inside a template
 * string. Without the trim, a leading or trailing line break would put an empty string into the
 * set.
 */
const set = (text: string): ReadonlySet<string> => new Set(text.trim().split(/\s+/));

const shellOptions = set('-c');
/**
 * Program text (`-e`, `-p`) and plain data (`--port`, `--log-level`) share one set, since neither
 * kind of value is a path.
 */
const scriptOptions = set('-e --eval -p --print --port --filter --inspect --log-level --reload --v8-flags');
const lineOptions = set('-e -l -s');
/**
 * `-M` and `-m` carry module names for perl. The row adds `clusteredCodeOption` for the same `e`
 * and `E`, because a cluster such as `-ne` is a different word and is not found in this set.
 */
const perlRubyOptions = set('-e -E -M -m');

/**
 * Each row starts with program names parted by exactly one space, since they are split on a single
 * space below; a second space would create an entry with an empty name. All names of a row share
 * one spec, and a name that is repeated in a later row takes the later spec.
 */
const rows: [string, CommandOptionSpec][] = [
  ['pwsh powershell cmd', { unsupportedExecution: true }],
  ['ssh-keygen', { pathValueOptions: set('-f') }],
  ['patch', { pathValueOptions: set('-o --output -i --input'), valueOptions: set('-p --strip -F --fuzz') }],
  ['gzip', { pathValueOptions: set('-S --suffix') }],
  [
    'gdb',
    {
      valueOptions: set('-ex --ex -iex --eval-command --init-eval-command -b --baud -l -p --pid -i --interpreter --ui'),
      pathValueOptions: set(
        `-x --command -ix --init-command -s --symbols -e --exec -se -c --core -d --directory -cd --cd -D
         --data-directory -tty --tty`,
      ),
      abbreviatedValueOptions: true,
      forwardingOptions: set('--args --no-escape-args'),
    },
  ],
  ['sh bash zsh dash ksh', { valueOptions: shellOptions, nestedCommandOptions: shellOptions }],
  ['python python2 python3', { valueOptions: set('-c -m -W -X -Q --check-hash-based-pycs') }],
  [
    'node',
    {
      valueOptions: set(
        `-e --eval -p --print -C --conditions --input-type --title --max-old-space-size --stack-trace-limit
         --unhandled-rejections --test-name-pattern --test-reporter --test-concurrency --test-timeout`,
      ),
    },
  ],
  ['deno bun', { valueOptions: scriptOptions }],
  ['php', { valueOptions: set('-r -d -B -R -E -S') }],
  ['rscript r lua osascript', { valueOptions: lineOptions }],
  ['perl ruby', { valueOptions: perlRubyOptions, clusteredCodeOption: 'eE' }],
  [
    'awk gawk mawk nawk',
    {
      valueOptions: set('-F --field-separator --source'),
      pathValueOptions: set('-v --assign -f --file'),
      firstPositionalIsProgram: true,
      programSuppliedBy: set('-f --file --source'),
    },
  ],
  [
    'rg ag ack',
    {
      valueOptions: set('-e --regexp -g --glob --include --exclude --include-dir --exclude-dir'),
      pathValueOptions: set('-f --file'),
      firstPositionalIsProgram: true,
      programSuppliedBy: set('-e --regexp -f --file'),
    },
  ],
  [
    'sort',
    {
      valueOptions: set('-k --key -t --field-separator -S --buffer-size'),
      pathValueOptions: set('-o --output -T --temporary-directory --files0-from'),
    },
  ],
  ['cp mv ln', { valueOptions: set('-S --suffix'), pathValueOptions: set('-t --target-directory') }],
  [
    'install',
    {
      valueOptions: set('-S --suffix -m --mode -o --owner -g --group'),
      pathValueOptions: set('-t --target-directory'),
    },
  ],
  [
    'gh glab',
    {
      valueOptions: set(
        `-t --title -b --body -d --description -m --message -n --notes -l --label -a --assignee -r --reviewer -s --search
         --json --jq -q --template --head --base -B -H --milestone`,
      ),
      pathValueOptions: set('-F --body-file --notes-file'),
    },
  ],
  ['tee', {}],
  ['shuf', { pathValueOptions: set('-o --output') }],
  ['make', { pathValueOptions: set('-C --directory -f --file') }],
  [
    'tar',
    {
      valueOptions: set('-b --blocking-factor -H --format'),
      pathValueOptions: set('-f --file -C --directory -T --files-from -X --exclude-from'),
    },
  ],
  [
    'openssl',
    {
      valueOptions: set(
        `-subj -days -newkey -addext -passin -passout -pass -md -inform -outform -connect -servername -starttls -K -iv
         -S -iter -pkeyopt -set_serial`,
      ),
      pathValueOptions: set('-out -keyout'),
      writePathValueOptions: set('-out -keyout'),
    },
  ],
  ['printf', { firstPositionalIsProgram: true }],
  ['stat', { valueOptions: set('-c --format --printf') }],
  ['dpkg-query', { valueOptions: set('-f --showformat') }],
  ['identify convert magick', { valueOptions: set('-format') }],
];

/**
 * `cp mv ln` becomes three keys that point to the same object, which is why it is frozen: a change
 * made through one name would show under the others. The freeze is shallow and leaves the sets to
 * their readonly types. A row with an empty spec, such as tee, still yields an entry, so a lookup
 * can tell it from an unlisted program.
 */
export const commandOptionSpecs: ReadonlyMap<string, CommandOptionSpec> = new Map(
  rows.flatMap(([names, spec]) => names.split(' ').map((name) => [name, Object.freeze(spec)] as const)),
);
