// Recognises in the words of a command that it would send file data away.
import { type CommandHeads, findCommandHeads } from '../programs/command-heads.ts';
import type { StaticArgv } from '../contracts.ts';
import type { ShellFloorContext } from './floor-context.ts';
import { operandPathCandidates } from '../operands/operand-paths.ts';
import { normalizedProgramName } from '../programs/program-names.ts';
import { sensitiveArgumentHit } from './sensitive-tokens.ts';

/**
 * Trimming comes first because the lists begin with a line break, which would otherwise add an
 * empty name to the set.
 */
const set = (text: string): ReadonlySet<string> => new Set(text.trim().split(/\s+/));

const NETWORK_PROGRAMS = set(`
  curl wget scp rsync sftp ftp lftp tftp socat ssh nc ncat netcat telnet openssl aws gcloud gsutil az rclone gh dig host
  nslookup ping twine http https xh aria2c mail mailx mutt sendmail s3cmd`);
/**
 * After one of these, a word that is neither an option nor a known program counts as a file being
 * read. The statement walk uses the same set for words it cannot resolve.
 */
export const FILE_READERS = set(`
  cat tac head tail less more nl base64 base32 xxd od hexdump strings gzip bzip2 xz zstd zcat tar zip 7z cp dd sed awk
  gawk mawk grep egrep fgrep rg cut sort uniq jq split paste diff cmp wc md5sum sha1sum sha256sum sha512sum tr`);
const FTP_FAMILY = set('sftp ftp lftp tftp');
/** Options that take the next word, so that it is no operand. */
const COPY_VALUES: Readonly<Record<string, ReadonlySet<string>>> = {
  scp: set('-c -D -F -i -J -l -o -P -S -X'),
  rsync: set(`
    -e --rsh -f --filter --exclude --exclude-from --include --include-from --files-from -B --block-size -T --temp-dir
    --backup-dir --suffix --chmod --chown --port --password-file --bwlimit --timeout --contimeout --max-size --min-size
    --partial-dir --compare-dest --copy-dest --link-dest --log-file --log-file-format --out-format --rsync-path
    --skip-compress --compress-level --usermap --groupmap --max-delete --modify-window --address --sockopts`),
};

const UPLOAD = set('-T --upload-file');
/**
 * `--data-raw` is absent because curl sends its text as given, so a leading `@` there names no
 * file.
 */
const DATA = set('-d --data --data-ascii --data-binary --data-urlencode --json --url-query');
const FORM = set('-F --form');
const HEADER = set('-H --header --proxy-header');
/**
 * The order decides what a shortened option stands for, since the first name that fits is taken:
 * `--dat` becomes `--data`, not `--data-ascii`.
 */
const SENDING = [...UPLOAD, ...DATA, ...FORM, ...HEADER];
/**
 * Letters whose option takes the rest of the word as its value. Reading on past one would mistake
 * that value for more options.
 */
const CURL_VALUE_LETTERS = 'AbcCdDeEFhHKmoPQrtTuUwxXyYz';

type Pending = 'upload' | 'data' | 'form' | 'header';

const roleOf = (option: string): Pending | undefined => {
  if (UPLOAD.has(option)) return 'upload';
  if (DATA.has(option)) return 'data';
  if (FORM.has(option)) return 'form';
  return HEADER.has(option) ? 'header' : undefined;
};

interface CurlOption {
  name: string;
  role: Pending;
  value: string | undefined;
}

/** An option of curl that may send a file, by its full name. Curl takes the beginning of a long option for the whole. */
function readCurlOption(word: string): CurlOption | undefined {
  if (word.startsWith('--')) {
    const equals = word.indexOf('=');
    const given = equals < 0 ? word : word.slice(0, equals);
    // An exact name is tried before a beginning, and a beginning needs more than three characters:
    // `--da` is read as `--data`, while `--d` is left alone.
    const name = SENDING.includes(given) ? given : SENDING.find((each) => given.length > 3 && each.startsWith(given));
    const role = name && !/^--data-raw$/.test(given) ? roleOf(name) : undefined;
    return name && role ? { name, role, value: equals < 0 ? undefined : word.slice(equals + 1) } : undefined;
  }
  for (let i = 1; word.startsWith('-') && i < word.length; i++) {
    const name = `-${word[i]}`;
    const role = roleOf(name);
    if (role) return { name, role, value: word.slice(i + 1) || undefined };
    if (CURL_VALUE_LETTERS.includes(word[i]!)) return undefined;
  }
  return undefined;
}

const namesFileInField = (value: string) => /^[@<]|=[@<]/.test(value);

function curlReason({ name, role, value }: CurlOption): string | undefined {
  if (value === undefined) return undefined;
  if (role === 'upload') return 'curl upload of a file';
  if (role === 'form') return namesFileInField(value) ? 'curl form from a file' : undefined;
  if (role === 'header') return value.startsWith('@') ? 'curl header from a file' : undefined;
  const isEncoded = name === '--data-urlencode' || name === '--url-query';
  return value.startsWith('@') || (isEncoded && /^[^=]*@/.test(value)) ? 'curl body from a file' : undefined;
}

function pendingReason(kind: Pending, value: string, name: string): string | undefined {
  if (kind === 'upload') return 'curl upload of a file';
  const isEncoded = name === '--data-urlencode' || name === '--url-query';
  const isFile =
    kind === 'form' ? namesFileInField(value) : value.startsWith('@') || (isEncoded && /^[^=]*@/.test(value));
  return isFile ? `curl ${kind} from a file` : undefined;
}

/**
 * Recognises a wget setting given as a command, for example `post_file = a`, with a hyphen, an
 * underscore or nothing between its words.
 */
const WGET_FILE_COMMAND = /^\s*(?:post|body)[-_]?file\s*=/i;

export interface TransportFacts {
  sensitive: string | null;
  exfiltration: string | null;
  network: boolean;
  readsPath: boolean;
}

/**
 * Makes one pass from left to right, and its state grows on the way: a program influences the
 * words after it, not those before. An instance serves a single scan, since nothing is reset.
 */
class ArgvScan {
  readonly #argv: StaticArgv;
  readonly #cwd: string | undefined;
  readonly #context: ShellFloorContext;
  readonly #heads: CommandHeads;
  readonly facts: TransportFacts = { sensitive: null, exfiltration: null, network: false, readsPath: false };
  readonly #seen = new Set<string>();
  #afterReader = false;
  /**
   * The option whose value is expected in the next word. While it is set, that word is read as a
   * value even if it looks like an option.
   */
  #pending: { kind: Pending; name: string } | undefined;
  #operands = 0;
  /**
   * Overwritten at each operand, so after the loop it describes the last one, which is the
   * destination of a copy.
   */
  #isLastRemote = false;
  #skipsNext = false;

  constructor(argv: StaticArgv, cwd: string | undefined, context: ShellFloorContext, heads: CommandHeads) {
    this.#argv = argv;
    this.#cwd = cwd;
    this.#context = context;
    this.#heads = heads;
  }

  scan(skipped: ReadonlySet<number>): TransportFacts {
    for (const [index, word] of this.#argv.entries()) {
      this.#context.visits.staticTokens++;
      // Open words and payload words are passed over, but positions are kept because the heads are
      // given by index.
      if (word === undefined || skipped.has(index)) continue;
      this.#context.visits.staticArguments++;
      this.#context.visits.staticChars += word.length;
      const isHead = this.#head(index, word);
      // A known program in first place is no argument. Further on it is treated both as a program
      // and as an argument, since it may be just a word given to the program before it.
      if (!isHead || index > 0) this.#argument(word, index, isHead);
    }
    const isCopy = this.#seen.has('scp') || this.#seen.has('rsync');
    // Only a remote destination sends: `scp a host:/b` has two operands and a remote last one,
    // while `scp host:/b a` fetches and is not reported here.
    if (isCopy && this.#operands >= 2 && this.#isLastRemote) {
      this.#found(`${this.#seen.has('scp') ? 'scp' : 'rsync'} to a remote target`);
    }
    const transfers = ['curl', 'wget', 'scp', 'rsync', 'ftp'].some((name) => this.#seen.has(name));
    if (this.facts.sensitive && transfers) this.#found(`sensitive path argument (${this.facts.sensitive})`);
    return this.facts;
  }

  #found(reason: string | undefined): void {
    if (reason) this.facts.exfiltration ??= reason;
  }

  #head(index: number, word: string): boolean {
    const { headIndexes, headRange, headNames } = this.#heads;
    // The range includes its start and excludes its end.
    const isHead =
      headIndexes.has(index) || (headRange !== undefined && index >= headRange.from && index < headRange.to);
    if (!isHead) return false;
    const name = headNames?.get(index) ?? normalizedProgramName(word);
    // The family name is recorded beside the program's own, so the shared checks ask for `ftp` and
    // the special ones for `lftp` or `tftp`.
    if (FTP_FAMILY.has(name)) this.#seen.add('ftp').add(name);
    else if (['curl', 'wget', 'scp', 'rsync', 'socat'].includes(name)) this.#seen.add(name);
    if (NETWORK_PROGRAMS.has(name)) this.facts.network = true;
    if (FILE_READERS.has(name)) this.#afterReader = true;
    return NETWORK_PROGRAMS.has(name) || FILE_READERS.has(name);
  }

  #argument(word: string, index: number, isHead: boolean): void {
    if (this.#afterReader && !isHead && !word.startsWith('-')) this.facts.readsPath = true;
    this.facts.sensitive ??= this.#sensitive(word);
    if (this.#pending) {
      this.#found(pendingReason(this.#pending.kind, word, this.#pending.name));
      this.#pending = undefined;
    } else if (this.#seen.has('curl')) this.#curl(word, this.#argv[index + 1]);
    const next = this.#argv[index + 1];
    // These tests do not exclude one another, because several possible programs may have been seen
    // in one list of words.
    if (this.#seen.has('wget')) this.#wget(word, next);
    if (this.#seen.has('ftp')) this.#ftp(word);
    if (this.#seen.has('socat') && /^(?:FILE|OPEN|GOPEN):/i.test(word)) this.#found('socat reads a file');
    if ((this.#seen.has('scp') || this.#seen.has('rsync')) && !isHead) this.#copyOperand(word);
  }

  #sensitive(word: string): string | null {
    const hit = sensitiveArgumentHit(word, this.#cwd, this.#context);
    // Curl reads local files through `file:` addresses, so such a word is turned into paths and
    // each is tested for secrets.
    if (hit || !this.#seen.has('curl') || !/^file:/i.test(word)) return hit;
    try {
      const paths = operandPathCandidates(word, false, 'curl');
      return paths.map((path) => sensitiveArgumentHit(path, this.#cwd, this.#context)).find(Boolean) ?? null;
    } catch {
      this.#context.unresolvedPath = true; // an address that stands for several
      return null;
    }
  }

  #curl(word: string, next: string | undefined): void {
    const option = readCurlOption(word);
    if (!option) return;
    const isLong = option.name.startsWith('--');
    // A long option can be judged at once with the next word. A short one waits, and either way
    // the option stays pending so that its value is not read as another option.
    this.#found(curlReason({ ...option, value: option.value ?? (isLong ? next : undefined) }));
    if (option.value === undefined) this.#pending = { kind: option.role, name: option.name };
  }

  #wget(word: string, next: string | undefined): void {
    // The setting may be attached, as in `-epost_file=a` or `--execute=post_file=a`, or stand in
    // the next word after `-e` or a shortened `--execute`.
    const command =
      /^(?:-e|--execute=)([^]+)$/.exec(word)?.[1] ?? (/^(?:-e|--ex[a-z]*)$/.test(word) ? next : undefined);
    const sendsFile = /^--(?:post|body)-f/.test(word) || (command !== undefined && WGET_FILE_COMMAND.test(command));
    if (sendsFile) this.#found('wget body from a file');
  }

  #ftp(word: string): void {
    const isBatch = /^(?:-b|--batch-file|--input-file)(?:=|$)/.test(word);
    // The same letter means different things to different programs, so these options count only
    // once the program that reads orders from them was seen.
    const isScript = (this.#seen.has('lftp') && /^-[ecf]/.test(word)) || (this.#seen.has('tftp') && word === '-c');
    if (isBatch || isScript) this.#found('scripted transfer from a file');
  }

  #copyOperand(word: string): void {
    if (this.#skipsNext) {
      this.#skipsNext = false;
      return;
    }
    if (word.startsWith('-')) {
      // In `scp -P 22 a h:b`, `-P` makes `22` be skipped, which leaves two operands. The whole
      // word must match, so `-P22` carries its value and skips nothing.
      this.#skipsNext = Object.entries(COPY_VALUES).some(([name, values]) => this.#seen.has(name) && values.has(word));
      return;
    }
    this.#operands++;
    // The colon must come before any slash: `user@host:dir` is remote, `./a:b` is a local file.
    this.#isLastRemote = /^(?:[^\s@/]+@)?[^:\s/]+:/.test(word) || /^(?:rsync|scp|sftp):\/\//.test(word);
  }
}

/**
 * A caller that already found the heads can pass them in; otherwise they are worked out from the
 * same words.
 */
export function scanArgvTransports(
  argv: StaticArgv,
  cwd: string | undefined,
  context: ShellFloorContext,
  skipped: ReadonlySet<number> = new Set(),
  heads: CommandHeads = findCommandHeads(argv, context),
): TransportFacts {
  return new ArgvScan(argv, cwd, context, heads).scan(skipped);
}
