// The commands of PowerShell that the host knows, and what each does with files and the network. They go by several
// names, and a rule or a judgement means all of them.

export interface PowerShellDestination {
  readonly kind: 'file' | 'mail' | 'printer';
  /**
   * The names are in lower case and without a dash, as in the parameter lists of the rows:
   * "destination", not "-Destination".
   */
  readonly parameters: readonly string[];
  /** Which operand it is when no parameter names it. */
  readonly position: number;
}

/**
 * One row of the catalogue. It does not hold its own name: the key is the full name in lower case,
 * and canonicalPowerShellName turns an alias into that key before the lookup.
 */
export interface PowerShellCommandEntry {
  readonly aliases: readonly string[];
  /** In lower case; "?" marks a switch, "*" a name that takes everything behind it. */
  readonly parameters: readonly string[];
  /**
   * Empty for a command that is known but has none of these effects, such as "set-location". That
   * differs from a command without a row, for which powerShellCommandEntry gives undefined.
   */
  readonly effects: readonly ('read' | 'write' | 'network')[];
  /** Over the words of the command: it sends a file. */
  readonly sink?: RegExp;
  readonly destination?: PowerShellDestination;
  /** It keeps or shows credentials, always or with such words. */
  readonly credential?: true | RegExp;
  /** A program of its own, which reads its words as it likes. */
  readonly native?: 'opaque';
}

type Effects = PowerShellCommandEntry['effects'];
type Rest = Pick<PowerShellCommandEntry, 'sink' | 'destination' | 'credential'>;

/**
 * The empty text needs its own case: splitting "" gives one empty string, so a cmdlet without
 * aliases would otherwise register "" as an alias.
 */
const list = (text: string): readonly string[] => (text === '' ? [] : text.trim().split(/\s+/));

/**
 * Such a row lists no parameters, because the program makes its own sense of its words. The
 * "native" mark is what isNativePowerShellProgram asks for.
 */
const nativePolicy = (effects: Effects, native: 'opaque' = 'opaque'): PowerShellCommandEntry => ({
  aliases: [],
  parameters: [],
  effects,
  native,
});

const web = list('uri method infile body form headers outfile contenttype credential timeoutsec usebasicparsing?');
const paths = list('path literalpath filter include exclude force?');
const variable = list('name value scope option visibility description force? passthru?');
/**
 * Shared by the rows for copying, moving, creating and removing items and for setting or adding
 * content, so a change here reaches them together.
 */
const item = [...paths, ...list('value destination name itemtype recurse? passthru?')];
const property = list('property* inputobject');

/**
 * Positions count from 0 behind the command: in "Copy-Item a.txt b.txt" the operand at 1 is
 * "b.txt", the place that is written to.
 */
const destination: PowerShellDestination = { kind: 'file', parameters: ['destination'], position: 1 };
const path: PowerShellDestination = { kind: 'file', parameters: ['path', 'literalpath'], position: 0 };

/**
 * Filled by the calls below while the module loads. The maps near the end are built from it once,
 * so a row added after them would not be found.
 */
const rows: Record<string, PowerShellCommandEntry> = {};

function cmdlet(
  name: string,
  aliases: string,
  parameters: string | readonly string[],
  effects: Effects = [],
  rest: Rest = {},
): void {
  const named = typeof parameters === 'string' ? list(parameters) : parameters;
  // A second call with the same name replaces the earlier row without any notice. A single string
  // is split into names here, while a list that was put together by the caller is taken as it is.
  rows[name] = { aliases: list(aliases), parameters: named, effects, ...rest };
}

const read: Effects = ['read'];
const write: Effects = ['write'];
const network: Effects = ['network'];

cmdlet('invoke-webrequest', 'iwr curl wget', web, network);
cmdlet('invoke-restmethod', 'irm', web, network);
cmdlet(
  'start-bitstransfer',
  '',
  'source destination transfertype credential description displayname priority asynchronous?',
  ['network', 'read'],
  { destination },
);
cmdlet('send-mailmessage', '', 'to from subject body attachments smtpserver cc bcc port credential usessl?', network, {
  destination: { kind: 'mail', parameters: ['to'], position: 0 },
});
cmdlet('out-printer', 'lp', 'name inputobject', ['network'], {
  destination: { kind: 'printer', parameters: ['name'], position: 0 },
});
for (const [name, aliases] of [
  ['get-content', 'gc cat type'],
  ['get-item', 'gi'],
  ['get-itemproperty', 'gp'],
  ['test-path', ''],
  ['resolve-path', 'rvpa'],
] as const) {
  // These commands share one list of parameters, so the row of "test-path" also knows "tail", and
  // the row of "get-content" also knows "pathtype".
  cmdlet(name, aliases, [...paths, ...list('encoding tail totalcount raw? wait? name delimiter pathtype')], read);
}
cmdlet(
  'get-childitem',
  'gci dir ls',
  [...paths, ...list('depth attributes recurse? name? file? directory? hidden?')],
  read,
);
cmdlet(
  'select-string',
  'sls',
  'pattern path literalpath encoding simplematch? casesensitive? quiet? list? allmatches?',
  read,
);
cmdlet('get-filehash', '', 'path literalpath algorithm inputstream', read);
cmdlet('import-csv', 'ipcsv', 'path literalpath delimiter header encoding', read);
cmdlet('import-clixml', '', 'path literalpath', read);
for (const [name, aliases] of [
  ['copy-item', 'cpi copy cp'],
  ['move-item', 'mi move mv'],
] as const) {
  cmdlet(name, aliases, [...item, ...list('tosession fromsession container?')], ['read', 'write'], { destination });
}
cmdlet('rename-item', 'rni ren', 'path literalpath newname force? passthru?', write);
cmdlet('new-item', 'ni md mkdir', item, write, { destination: path });
cmdlet('remove-item', 'ri rm rmdir del erase rd', item, write);
cmdlet('clear-content', 'clc', paths, write);
for (const name of ['set-content', 'add-content']) {
  cmdlet(name, name === 'add-content' ? 'ac' : 'sc', [...item, 'encoding', 'nonewline?'], write, { destination: path });
}
cmdlet('out-file', '', 'filepath literalpath encoding width inputobject append? force? noclobber? nonewline?', write, {
  destination: { kind: 'file', parameters: ['filepath', 'literalpath'], position: 0 },
});
cmdlet('tee-object', 'tee', 'filepath literalpath variable inputobject append?', write, {
  destination: { kind: 'file', parameters: ['filepath', 'literalpath'], position: 0 },
});
for (const name of ['export-csv', 'export-clixml', 'start-transcript']) {
  cmdlet(name, name === 'export-csv' ? 'epcsv' : '', 'path literalpath encoding delimiter inputobject force?', write, {
    destination: path,
  });
}
cmdlet('compress-archive', '', 'path literalpath destinationpath compressionlevel update? force?', ['read', 'write'], {
  destination: { kind: 'file', parameters: ['destinationpath'], position: 1 },
});
cmdlet('expand-archive', '', 'path literalpath destinationpath force?', ['read', 'write']);
for (const [name, aliases] of [
  ['set-variable', 'sv set'],
  ['new-variable', 'nv'],
  ['get-variable', 'gv'],
  ['clear-variable', 'clv'],
  ['remove-variable', 'rv'],
] as const) {
  // No effects are passed, so the default empty list applies: the row gives the command its
  // aliases and parameters but no file or network access.
  cmdlet(name, aliases, variable);
}
for (const [name, aliases] of [
  ['select-object', 'select'],
  ['sort-object', 'sort'],
  ['group-object', 'group'],
  ['measure-object', 'measure'],
  ['format-table', 'ft'],
  ['format-list', 'fl'],
] as const) {
  cmdlet(name, aliases, property);
}
cmdlet('compare-object', 'compare diff', 'referenceobject differenceobject property');
cmdlet('foreach-object', 'foreach %', 'process begin end inputobject membername argumentlist');
cmdlet('where-object', 'where ?', 'filterscript property value inputobject');
cmdlet('write-output', 'echo write', 'inputobject noenumerate?');
cmdlet('write-host', '', 'object separator foregroundcolor backgroundcolor nonewline?');
cmdlet('out-string', 'oss', 'width inputobject stream?');
cmdlet('out-null', '', 'inputobject');
cmdlet('set-location', 'cd chdir sl', 'path literalpath passthru?');
cmdlet('push-location', 'pushd', 'path literalpath passthru?');
cmdlet('pop-location', 'popd', 'stackname passthru?');
cmdlet('get-location', 'gl pwd', '');
cmdlet('get-date', '', 'date format uformat');
cmdlet('get-process', 'gps ps', 'name id');
cmdlet('stop-process', 'kill spps', 'name id force?');
cmdlet('start-process', 'start saps', 'filepath argumentlist workingdirectory verb wait? passthru? nonewwindow?');
cmdlet('invoke-expression', 'iex', 'command');
cmdlet('invoke-command', 'icm', 'scriptblock computername session argumentlist filepath credential', network);
cmdlet('get-secret', '', 'name vault asplaintext?', read, { credential: true });
cmdlet('get-storedcredential', '', 'target type', read, { credential: true });
cmdlet('get-credential', '', 'username message credential');

for (const name of list(
  'robocopy xcopy findstr fc more sort where tar 7z certutil git node python npm cmd pwsh powershell',
)) {
  // "sort" and "where" are also aliases of cmdlets. The rows do not clash, because the cmdlets are
  // stored under their full names. A plain "sort" goes through the alias to "sort-object", while
  // "sort.exe" is no alias and reaches this row.
  rows[name] ??= nativePolicy(read);
}
for (const name of list('ftp tftp ssh scp sftp rsync ping nslookup telnet')) rows[name] = nativePolicy(network);
// "bitsadmin /transfer job /upload" matches, and so does "/upload" alone; a "/transfer" without a
// later "/upload" does not count as sending a file.
rows['bitsadmin'] = { ...nativePolicy(network), sink: /\bbitsadmin\b.*\/(?:upload|transfer\b.*\/upload)\b/i };
rows['certreq'] = { ...nativePolicy(network), sink: /\bcertreq\b.*[-/]post\b/i };
rows['cmdkey'] = { ...nativePolicy(read), credential: true };
rows['vaultcmd'] = { ...nativePolicy(read), credential: true };
// Needs both a verb that copies a hive out and the name of the hive behind it: "reg save HKLM\SAM
// out" matches, "reg query HKLM\SAM" does not.
rows['reg'] = { ...nativePolicy(read), credential: /\b(?:save|export)\b.*\b(?:sam|security|system)\b/i };

/**
 * The lookup goes through a Map because the words come from command lines: "constructor" finds
 * nothing here, whereas a plain object would answer with an inherited member.
 */
const entries: ReadonlyMap<string, PowerShellCommandEntry> = new Map(Object.entries(rows));
const aliases: ReadonlyMap<string, string> = new Map(
  [...entries].flatMap(([name, { aliases: others }]) => others.map((alias) => [alias, name] as const)),
);

/** A command may be named with the module that it comes from. */
const withoutModule = (word: string) => word.replace(/^[A-Za-z][\w.]*\\(?=[A-Za-z][\w-]*$)/, '');

/**
 * "Microsoft.PowerShell.Management\RM" loses its module, becomes "rm" and then "remove-item". A
 * word that is no alias comes back in lower case, with any ".exe" still on it, so the result need
 * not be a command that the catalogue knows.
 */
export function canonicalPowerShellName(word: string): string {
  const name = withoutModule(word).toLowerCase();
  return aliases.get(name) ?? name;
}

export const powerShellCommandEntry = (word: string): PowerShellCommandEntry | undefined => {
  const name = canonicalPowerShellName(word);
  // The full word goes first and the ending is dropped only when that finds nothing. Aliases are
  // not tried again after the drop, so "curl.exe" does not become the cmdlet that "curl" stands
  // for.
  return entries.get(name) ?? entries.get(name.replace(/\.exe$/, ''));
};

/**
 * Looks into the rows directly, past aliases and module names: "Git.EXE" and "sort" give true,
 * "sort-object" and an unknown name give false.
 */
export const isNativePowerShellProgram = (name: string): boolean =>
  entries.get(name.toLowerCase().replace(/\.exe$/, ''))?.native !== undefined;
