// The programs that build, test and install, with the words under which they stay in the folder that they work in.
import {
  type GuestGrammar,
  type GuestGrammars,
  isPlainOperand as plain,
  type TransferOptions,
} from './guest-grammar.ts';

/**
 * Splits at white space, line breaks included, so an entry cannot itself contain a space.
 */
const list = (text: string): readonly string[] => text.trim().split(/\s+/);
/**
 * The pattern must not carry the `g` or `y` flag: test() would then remember its position from one
 * word to the next.
 */
const matching = (pattern: RegExp) => (word: string) => pattern.test(word);

/** The same grammar for several verbs. */
const verbs = (names: string, grammar: GuestGrammar): GuestGrammars =>
  Object.fromEntries(list(names).map((name) => [name, grammar]));

/**
 * A name, extras in brackets, then version bounds: `requests[socks]>=2.31,<3` splits into
 * `requests`, `[socks]`, `>=` and `2.31,<3`. Slashes, colons and spaces fit nowhere, so neither an
 * address nor a path can match.
 */
const PYTHON_PACKAGE = /^[A-Za-z\d][\w.-]*(?:\[[\w,-]+\])?(?:(?:[=!~<>]=|[<>])[\w.*+!,<>=~-]+)?$/;
const isCrate = matching(/^[A-Za-z][\w-]*(?:@[\w.^~=*+-]+)?$/);
/**
 * The bare name only. A version has to come through `--version` or `-v`, so `rails:7.0` is
 * refused.
 */
const isGem = matching(/^[A-Za-z][\w.-]*$/);
/**
 * `conda-forge::numpy>=1.20,<2` matches: a channel, `::`, the name and its bounds. A channel given
 * as an address does not, because the part before `::` takes only word characters and dashes.
 */
const isCondaPackage = matching(/^(?:[\w-]+::)?[A-Za-z\d][\w.-]*(?:[=<>!]=?[\w.*<>=,]+)*$/);
/**
 * Stricter than the operands of pip, which may also be local paths: `uv add ./lib` is refused.
 */
const isUvPackage = matching(PYTHON_PACKAGE);
const isNodePackage = (word: string) => plain(word) && !/^(?:git|github|file|https?)\b.*[:+]/.test(word);
/**
 * Allows the colon that plain refuses, for names like `build:prod`, but no slash.
 */
const isScriptName = matching(/^[A-Za-z\d][\w:.-]*$/);
/**
 * No `@` here: a module with a version has to match isGoModuleVersion, which demands one, as in
 * `golang.org/x/tools@latest`.
 */
const isGoModule = matching(/^[A-Za-z\d][\w./~-]*$/);
const isGoModuleVersion = matching(/^[A-Za-z\d][\w./~-]*@[\w.+-]+$/);

/**
 * One grammar serves all pip verbs, so a flag that suits only one of them is accepted for the
 * others. An option that is missing here, such as `--index-url`, refuses the whole command. Values
 * are held to plain operands: `-r requirements.txt` and `-rrequirements.txt` pass, `--target=/opt`
 * does not.
 */
const pip = {
  flags: list(`--upgrade --user --quiet --verbose --no-deps --no-cache-dir --pre --force-reinstall --no-build-isolation
    --no-input --disable-pip-version-check --yes --outdated --break-system-packages`),
  values: list('--requirement --constraint --target --editable --timeout --retries --format'),
  short: 'Uqvyo',
  shortValues: 'rcte',
  positional: (word: string) => PYTHON_PACKAGE.test(word) || plain(word),
} satisfies GuestGrammar;

/**
 * Reached in three ways: by pip and pip3, by `python -m pip` and by `uv pip`. A change here
 * affects them all.
 */
export const pipGuestGrammars: GuestGrammars = Object.freeze(
  verbs('install uninstall list freeze show check download wheel', pip),
);

/**
 * Shared by npm, pnpm, yarn and bun, so a flag added for one is accepted for all four. In `npm i
 * -D typescript` the `D` is found in short and the name is an operand. `-g` is refused, as `g` is
 * not among the letters. `--omit=dev` is compared as a whole word, so `--omit=optional` does not
 * pass.
 */
const installing = {
  flags: list(`--save --save-dev --save-exact --save-optional --save-peer --no-save --production --frozen-lockfile
    --prefer-offline --offline --no-audit --no-fund --ignore-scripts --legacy-peer-deps --force --silent --quiet --dev
    --exact --omit=dev --no-optional --package-lock-only --dry-run --json`),
  values: list('--workspace --filter --tag --depth'),
  short: 'DEPOSwqs',
  positional: isNodePackage,
} satisfies GuestGrammar;
/**
 * npm passes words to the script only behind `--`. `npm run build -- --watch` is accepted as soon
 * as the `--` is reached, whatever follows; in `npm run build --watch` the option is checked as
 * one of npm's own and refused.
 */
const script = {
  flags: list('--silent --if-present --workspaces --parallel --recursive'),
  values: list('--workspace --filter'),
  short: 'sr',
  positional: isScriptName,
  restAfterDoubleDash: true,
} satisfies GuestGrammar;
/** These hand all words behind the name to the script. */
const directScript = { ...script, restAfterPositionals: 1 } satisfies GuestGrammar;

/**
 * What follows `--` goes to the test or program: `cargo test parser -- --nocapture` passes. `-j8`
 * and `-j 8` are equal, since `j` takes the rest of its cluster or else the next word. Options
 * that are not named, `--config` among them, refuse the command.
 */
const cargo = {
  flags: list(`--release --all --workspace --all-features --no-default-features --all-targets --lib --bins --tests
    --examples --benches --doc --locked --frozen --offline --quiet --verbose --no-run --no-deps --check --fix
    --allow-dirty --keep-going --no-fail-fast`),
  values: list('--package --bin --test --example --bench --features --target --target-dir --profile --jobs --exclude'),
  short: 'rqv',
  shortValues: 'pFj',
  positional: plain,
  restAfterDoubleDash: true,
} satisfies GuestGrammar;

/**
 * Go writes long options with one dash, so they stand whole in flags and values, and there are no
 * letters for clusters. An unlisted one such as `-exec` is then read as a cluster and fails at its
 * first letter. Patterns and templates are free text: `-f '{{.Dir}}\n'` has a backslash that a
 * plain operand may not contain.
 */
const go = {
  flags: list('-v -x -race -cover -short -json -a -n -i -u -t -d -m -trimpath -failfast -benchmem -e -c'),
  values: list('-o -run -bench -count -timeout -tags -coverprofile -covermode -p -parallel -mod -f -benchtime -skip'),
  textValues: list('-run -bench -f -skip'),
  // `./...` passes, because only a path segment of exactly two dots is refused; `../other` is not
  // accepted.
  positional: (word: string) => plain(word) || isGoModuleVersion(word),
} satisfies GuestGrammar;

/**
 * Used for apt, apk, dnf and yum alike. The pattern allows `curl=7.88.1` and `libc6:amd64`, whose
 * colon plain would refuse. A package file such as `./tool.deb` is refused by its first character.
 */
const system = {
  flags: list(`--yes --assume-yes --no-install-recommends --quiet --no-cache --update --upgrade --fix-broken
    --allow-downgrades --purge --best --setopt=install_weak_deps=False`),
  short: 'yqUu',
  positional: matching(/^[A-Za-z\d][\w.+:~-]*(?:=[\w.+:~-]+)?$/),
} satisfies GuestGrammar;

/**
 * The outer key is the program, the inner one its verb, and a verb without a row is refused; that
 * is how `npm publish` and `cargo publish` stay out. The verb must be the first word: `apt-get
 * install -y curl` matches, while `apt-get -y install curl` looks for a row named `-y` and finds
 * none. Forms that start another command, such as `bundle exec` or `pnpm dlx`, are unwrapped
 * before this table is asked, so they need no row.
 */
export const guestVerbGrammars: Readonly<Record<string, GuestGrammars>> = Object.freeze({
  pip: pipGuestGrammars,
  pip3: pipGuestGrammars,
  npm: {
    ...verbs('install i ci uninstall un remove rm update up dedupe prune rebuild ls list pack', installing),
    ...verbs('test t start run run-script', script),
    init: { flags: ['--yes'], short: 'y' },
  },
  pnpm: { ...verbs('install i add remove rm update up', installing), ...verbs('run test start', directScript) },
  yarn: { ...verbs('install add remove', installing), ...verbs('run test', directScript) },
  bun: {
    ...verbs('install i add remove rm update', installing),
    ...verbs('test build', {
      flags: list('--watch --minify --sourcemap --bail --coverage --production'),
      values: list('--outdir --outfile --target --timeout --test-name-pattern'),
      textValues: list('--test-name-pattern -t'),
      shortValues: 't',
      positional: plain,
    }),
  },
  cargo: {
    ...verbs('build b check c test t bench clippy doc run r clean fetch tree metadata fmt', cargo),
    install: {
      flags: list('--locked --force --offline --quiet'),
      values: list('--version --vers --root --features --bin'),
      short: 'fq',
      shortValues: 'F',
      positional: isCrate,
    },
    ...verbs('add remove', {
      flags: list('--dev --build --optional'),
      values: list('--features --package'),
      shortValues: 'Fp',
      positional: isCrate,
    }),
    ...verbs('new init', { flags: list('--lib --bin'), values: list('--name --edition --vcs'), positional: plain }),
  },
  go: {
    ...verbs('build vet list clean generate install get', go),
    test: { ...go, flags: [...go.flags, '-args'] },
    run: { ...go, restAfterPositionals: 1 },
    version: { flags: list('-m -v'), positional: plain },
    env: { flags: ['-json'], positional: matching(/^[A-Z\d_]+$/) },
  },
  ...Object.fromEntries(
    ['apt', 'apt-get'].map((name) => [
      name,
      verbs('install update upgrade remove purge autoremove clean dist-upgrade', system),
    ]),
  ),
  apk: verbs('add del update upgrade', system),
  dnf: verbs('install update upgrade remove', system),
  yum: verbs('install update upgrade remove', system),
  gem: verbs('install uninstall list', {
    flags: list('--no-document --user-install --conservative --quiet'),
    values: ['--version'],
    short: 'Nq',
    shortValues: 'v',
    positional: isGem,
  }),
  bundle: verbs('install update check list', {
    flags: list('--quiet --frozen --deployment --local --prefer-local'),
    values: list('--jobs --retry --gemfile'),
    shortValues: 'j',
    positional: isGem,
  }),
  conda: verbs('install create remove list', {
    flags: list('--yes --quiet'),
    values: list('--name --prefix --file'),
    short: 'yq',
    shortValues: 'npf',
    positional: isCondaPackage,
  }),
});

/**
 * `sync`, `lock` and `tree` have no positional, so an operand behind them refuses the command. `uv
 * run`, `uv pip` and `uv python` are handled before this table is consulted and have no row here.
 * The letter `p` takes a value: `-p 3.12` and `-p3.12` both work.
 */
export const uvGuestGrammars: GuestGrammars = Object.freeze({
  sync: {
    flags: list(`--frozen --locked --no-dev --all-extras --dev --quiet --all-packages --no-install-project --inexact
      --no-editable`),
    values: list('--extra --group --python --package'),
    short: 'q',
    shortValues: 'p',
  },
  lock: {
    flags: list('--locked --frozen --upgrade --check'),
    values: list('--upgrade-package --python'),
    short: 'U',
    shortValues: 'Pp',
  },
  ...verbs('add remove', {
    flags: list('--dev --no-sync --frozen --locked'),
    values: list('--group --optional --python --extra'),
    shortValues: 'p',
    positional: isUvPackage,
  }),
  venv: {
    flags: list('--seed --quiet --clear --system-site-packages'),
    values: list('--python --prompt'),
    short: 'q',
    shortValues: 'p',
    positional: plain,
  },
  init: {
    flags: list('--lib --app --package --no-readme --bare'),
    values: list('--name --python'),
    shortValues: 'p',
    positional: plain,
  },
  build: {
    flags: list('--wheel --sdist --quiet'),
    values: ['--out-dir'],
    short: 'q',
    shortValues: 'o',
    positional: plain,
  },
  tree: { flags: list('--frozen --locked'), values: ['--depth'], shortValues: 'd' },
});

/**
 * In `uv python install 3.12` the first operand is looked up in subcommands and only those after
 * it go through positional. `cpython-3.12` and `pypy3.10` match as well. There are no flags, so an
 * option of any kind is refused.
 */
export const uvPythonGrammar: GuestGrammar = Object.freeze({
  subcommands: list('install list find pin'),
  positional: matching(/^(?:[A-Za-z]*-?)\d[\d.]*$/),
});

/** Programs without verbs. */
export const guestProgramGrammars: GuestGrammars = Object.freeze({
  rustc: {
    flags: list('--test -O -g'),
    values: list('--edition -o --crate-type --crate-name --out-dir -L'),
    positional: plain,
  },
  tar: {
    flags: list(`--extract --create --list --gzip --gunzip --bzip2 --xz --zstd --verbose --exclude-vcs --no-same-owner
      --no-same-permissions --preserve-permissions --overwrite --keep-old-files --skip-old-files --wildcards
      --numeric-owner --totals --auto-compress --to-stdout --one-top-level --null --force-local`),
    values: list(`--file --directory --strip-components --exclude --owner --group --mode --mtime --sort --files-from
      --exclude-from`),
    textValues: list('--exclude --owner --group --mode --mtime --sort'),
    short: 'cxtuarzjJavpkhSmOWP',
    shortValues: 'fCTX',
    positional: plain,
  },
  zip: { flags: list('--recurse-paths --quiet --junk-paths'), short: 'rqjyXD0123456789x', positional: plain },
  rsync: {
    flags: list(`--archive --verbose --compress --recursive --progress --partial --human-readable --dry-run --checksum
      --update --quiet --stats --times --perms --links --hard-links --relative --itemize-changes --whole-file --sparse
      --one-file-system --prune-empty-dirs --no-perms --no-owner --no-group --mkpath --inplace --append
      --ignore-existing --existing --size-only --copy-links`),
    values: list('--exclude --include --exclude-from --info --chmod'),
    textValues: list('--exclude --include --info --chmod'),
    short: 'avzrPhnpogtlDHAXucqiWSxRmL',
    positional: plain,
  },
  ...verbs('mvn mvnw gradle gradlew', {
    flags: list(`--batch-mode --quiet --offline --no-transfer-progress --fail-at-end --also-make --no-daemon --daemon
      --info --stacktrace --parallel --build-cache --no-build-cache --continue --rerun-tasks --console=plain -ntp -am
      -DskipTests -DskipTests=true -Dmaven.test.skip=true`),
    values: list('--projects --threads --tests --exclude-task --max-workers'),
    textValues: ['--tests'],
    short: 'BqoUXeis',
    shortValues: 'Txp',
    positional: matching(/^:?[\w.-]+(?::[\w.-]+)*$/),
  }),
});

/**
 * Reached with the words behind `go mod`, since the tables for verbs know only one level. `edit`
 * is not in the list and is therefore refused. Flags may stand before the subcommand, because it
 * is the first operand that is compared and not the first word.
 */
export const goModGrammar: GuestGrammar = Object.freeze({
  flags: list('-x -v -json -e'),
  subcommands: list('download tidy verify graph why vendor init'),
  positional: (word: string) => isGoModule(word) || isGoModuleVersion(word),
});

/** Nothing that sends a file or reads its orders from one. */
export const transferOptions: Readonly<Record<string, TransferOptions>> = Object.freeze({
  curl: {
    flags: list(`--silent --show-error --fail --fail-with-body --location --head --include --verbose --compressed
      --remote-name --remote-header-name --create-dirs --no-progress-meter --progress-bar --disable --retry-connrefused`),
    values: list('--output --output-dir --max-time --connect-timeout --retry --retry-delay --range'),
    short: 'sSfLIivOJqg#',
    shortValues: 'omr',
  },
  wget: {
    flags: list(`--quiet --continue --no-clobber --no-verbose --verbose --show-progress --timestamping
      --content-disposition -nc -nv`),
    values: list('--output-document --directory-prefix --tries --timeout --wait'),
    short: 'qcvN',
    shortValues: 'OPtTw',
  },
});
