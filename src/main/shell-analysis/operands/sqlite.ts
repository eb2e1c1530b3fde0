// sqlite3 runs shell commands, loads libraries and opens files from its SQL and its dot commands.
import type { OperandSlots, PathEffect } from '../contracts.ts';
import { noFindings } from './slots.ts';
import { type SqlToken, sqlRelationTokens, tokenizeSql } from './sql-tokens.ts';

/** The words of a dot command; nothing when they cannot be read for sure. */
export function splitSqliteDotCommand(line: string): string[] | null {
  if (/[\r\n]/.test(line)) return null;
  const words: string[] = [];
  // A quoted word must end at white space or at the end of the line, and double quotes may hold no
  // backslash; otherwise the match fails and the answer is null. ".read 'a b' c" gives read, "a b"
  // and c, while ".read 'a'b" gives null.
  const word = /\s*(?:'([^']*)'(?=\s|$)|"([^"\\]*)"(?=\s|$)|([^\s'"]\S*)|$)/y;
  word.lastIndex = 1;
  while (word.lastIndex < line.length) {
    const match = word.exec(line);
    if (!match) return null;
    const value = match[1] ?? match[2] ?? match[3];
    // An empty quoted word is still a word; only trailing white space matches without a group.
    if (value !== undefined) words.push(value);
    else break;
  }
  return words;
}

const HARMLESS = (
  'bail binary changes check connection crlf databases dbconfig dbinfo dbtotxt dump echo eqp exit expert explain ' +
  'filectrl fullschema headers help hex-rekey imposter indexes indices intck limit lint mode nonce nullvalue ' +
  'parameter print progress prompt quit schema scanstats selftest separator session sha3sum show stats tables ' +
  'timeout timer vfsinfo vfslist vfsname version width'
).split(' ');
const RUNNING = ['shell', 'system'];
/** Their last word is a file, or a command behind "|". */
const FILES: Readonly<Record<string, PathEffect>> = {
  archive: 'write',
  backup: 'write',
  cd: 'read',
  clone: 'write',
  import: 'read',
  log: 'write',
  once: 'write',
  open: 'write',
  output: 'write',
  read: 'read',
  restore: 'read',
  save: 'write',
  testcase: 'write',
  trace: 'write',
};
const FILE_FUNCTIONS: Readonly<Record<string, PathEffect>> = {
  readfile: 'read',
  writefile: 'write',
  fsdir: 'read',
  zipfile: 'read',
};
const VALUE_OPTIONS = new Set([
  ...['-separator', '-newline', '-nullvalue', '-mmap', '-maxsize', '-vfs', '-heap', '-nonce', '-escape'],
]);
const TWO_VALUE_OPTIONS = new Set(['-lookaside', '-pagecache']);

/**
 * Gathers the findings of one sqlite3 call, so each call needs an instance of its own. The public
 * methods put the index of their word into nonPathIndices: the files found inside the word are
 * reported instead of the word as a whole.
 */
class SqliteReading {
  readonly slots: OperandSlots = { ...noFindings(), programIndices: new Set() };

  #dynamic(reason: string): void {
    this.slots.dynamicExecution ??= reason;
  }

  #file(value: string, index: number, effect: PathEffect): void {
    if (!value || /^:memory:|^(?:stdout|off|on)$/.test(value)) return;
    const path = /^file:(?:\/\/(?:localhost)?(?=\/))?([^?#]*)/.exec(value)?.[1];
    // Percent escapes are not decoded, so the path found may differ from the one sqlite3 opens.
    if (path?.includes('%')) this.#dynamic('unsupported sqlite3 file address');
    this.slots.extraCandidates.push({ value: path ?? value, index, effect });
  }

  database(value: string, index: number, isReadOnly: boolean): void {
    this.slots.nonPathIndices.add(index);
    this.#file(value, index, isReadOnly ? 'read' : 'write');
  }

  option(value: string, index: number): void {
    this.slots.nonPathIndices.add(index);
    this.#file(value, index, 'read');
  }

  /** Text as sqlite3 reads it: lines that begin with "." are commands of its own. */
  program(text: string, index: number): void {
    this.slots.programIndices!.add(index);
    this.slots.nonPathIndices.add(index);
    let sql = '';
    for (const line of text.split('\n')) {
      // A line is a command only if the SQL gathered so far is blank or ends in ";". After "select
      // 1;" the line ".shell ls" is a command. After "select 1" it joins the SQL, and the loop
      // below still checks it as a command too.
      if (line.startsWith('.') && !/[^;\s]\s*$/.test(sql)) this.#dotCommand(line, index);
      else sql += `${line}\n`;
    }
    // inside a statement that is still open the line belongs to it
    for (const line of sql.split('\n').filter((part) => part.startsWith('.'))) this.#dotCommand(line, index);
    this.#sql(sql, index);
  }

  #dotCommand(line: string, index: number): void {
    const [name = '', ...words] = splitSqliteDotCommand(line.trimEnd()) ?? [];
    // Commands may be shortened, so one name can fit several. RUNNING is tried first, then FILES,
    // then HARMLESS: ".s" fits both "shell" and "schema" and counts as running a command. An
    // unreadable line gives an empty name, which must fit nothing, as every command starts with
    // it.
    const fits = (command: string) => name !== '' && command.startsWith(name);
    const files = Object.entries(FILES).filter(([command]) => fits(command));
    if (RUNNING.some(fits)) {
      this.slots.nestedCommands.push({ value: words.join(' '), index });
    } else if (files.length > 0) {
      // Writing wins when a short name is ambiguous: ".c" fits "cd" and "clone".
      const effect = files.some(([, each]) => each === 'write') ? 'write' : 'read';
      const operands = words.filter((each) => !each.startsWith('-'));
      // behind the file of an import stands its table
      for (const word of fits('import') ? operands.slice(0, 1) : operands) {
        if (word.startsWith('|')) this.slots.nestedCommands.push({ value: word.slice(1), index });
        else this.#file(word, index, effect);
      }
    } else if (!HARMLESS.some(fits)) this.#dynamic(`unsupported sqlite3 command: .${name || '?'}`);
  }

  #sql(text: string, index: number): void {
    const tokens = tokenizeSql(text);
    const relations = tokens && sqlRelationTokens(tokens);
    if (!tokens || !relations) return this.#dynamic('unreadable SQL text');
    for (const [i, token] of tokens.entries()) {
      if (token.kind === 'symbol') continue;
      const name = token.value.toLowerCase();
      const isCall = tokens[i + 1]?.kind === 'symbol' && tokens[i + 1]!.value === '(';
      // hasOwn keeps SQL names such as "constructor" from finding members that the object
      // inherits.
      const effect = Object.hasOwn(FILE_FUNCTIONS, name) ? FILE_FUNCTIONS[name] : undefined;
      // Relations are not excluded here, since a function such as fsdir can stand in FROM. For the
      // names in the next branch they are: in INSERT INTO edit(a) the word "edit" is a table.
      if (isCall && effect) this.#fileArgument(tokens, i + 2, index, effect);
      else if (isCall && !relations.has(i) && (name === 'load_extension' || name === 'edit')) {
        this.#dynamic(`unsupported sqlite3 function: ${name}`);
      } else if (token.kind === 'word' && name === 'attach') {
        this.#fileArgument(tokens, /^database$/i.test(tokens[i + 1]?.value ?? '') ? i + 2 : i + 1, index, 'write');
      } else if (token.kind === 'word' && name === 'vacuum') {
        // A schema name may stand between the two words, as in VACUUM main INTO 'f'.
        const into = tokens.findIndex((each, at) => at > i && /^into$/i.test(each.value));
        if (into > 0) this.#fileArgument(tokens, into + 1, index, 'write');
      }
    }
  }

  /**
   * Accepts only a quoted token that is the whole argument. readfile('a.txt') reports a.txt; in
   * readfile('a' || b) the next token is "|", so the name depends on the run and the call becomes
   * dynamic. A bare word may be a column and is treated the same way.
   */
  #fileArgument(tokens: readonly SqlToken[], at: number, index: number, effect: PathEffect): void {
    const [token, next] = [tokens[at], tokens[at + 1]];
    const isWhole = !next || next.kind === 'word' || (next.kind === 'symbol' && '),;'.includes(next.value));
    if (token && token.kind !== 'symbol' && token.kind !== 'word' && isWhole) this.#file(token.value, index, effect);
    else this.#dynamic('the SQL text names a file that is only known at run time');
  }
}

/** `input` is the text on standard input, which is read when no statement stands in the arguments. */
export function sqliteOperandSlots(argv: readonly string[], input?: string): OperandSlots {
  const reading = new SqliteReading();
  // Looked up before the loop, because the option may stand behind the database.
  const isReadOnly = argv.some((word) => /^--?readonly$/.test(word));
  let hasDatabase = false;
  let hasStatement = false;
  for (let i = 1; i < argv.length; i++) {
    const word = argv[i]!;
    const option = word.replace(/^--/, '-');
    if (!word.startsWith('-')) {
      if (hasDatabase) reading.program(word, i);
      else reading.database(word, i, isReadOnly);
      // Set before hasDatabase changes, so the database word itself does not count as a statement.
      hasStatement ||= hasDatabase;
      hasDatabase = true;
    } else if (option === '-cmd') reading.program(argv[++i] ?? '', i);
    else if (option === '-init') reading.option(argv[++i] ?? '', i);
    else if (VALUE_OPTIONS.has(option)) reading.slots.nonPathIndices.add(i).add(++i);
    else if (TWO_VALUE_OPTIONS.has(option)) reading.slots.nonPathIndices.add(i).add(++i).add(++i);
    else reading.slots.nonPathIndices.add(i);
  }
  // The index one past the last word marks findings from standard input, so they cannot be mixed
  // up with those of an argument.
  if (!hasStatement && input !== undefined) reading.program(input, argv.length);
  return reading.slots;
}

/** Whether the program comes from standard input. */
export function sqliteReadsInput(argv: readonly (string | undefined)[]): boolean {
  // After the slice, argv[i] is the word before `word`, so the value of an option is not counted:
  // "-separator , a.db" leaves one operand, the database, and the SQL must come from input.
  const operands = argv.slice(1).filter((word, i) => !word?.startsWith('-') && !VALUE_OPTIONS.has(argv[i] ?? ''));
  return operands.length < 2;
}
