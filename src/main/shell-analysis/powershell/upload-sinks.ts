// How a command of PowerShell would send a file away.
import { canonicalPowerShellName, powerShellCommandEntry } from './catalogue.ts';
import { payloadOf, plainSigns, type PowerShellStage } from './stage.ts';
import { bindStageParameters, type StageParameters } from './stage-parameters.ts';

const isWebCmdlet = (name: string): boolean =>
  ['invoke-webrequest', 'invoke-restmethod'].includes(canonicalPowerShellName(name));

/**
 * `\\server\share` and `//server/share` match; `\\?\C:\a` and `\\.\pipe\a` do not, because the
 * character behind the two slashes may not be `?` or `.`. One leading quote is ignored.
 */
const isNetworkPlace = (text: string) => /^(?:\\\\|\/\/)[^/\\?.]/.test(text.replace(/^['"]/, ''));
const isRemotePlace = (text: string) => isNetworkPlace(text) || /^(?:https?|ftp|sftp|webdav|davs?):\/\//i.test(text);

const has = ({ named }: StageParameters, ...names: string[]) => names.some((name) => named.has(name));

/**
 * The static program asks this for stages inside control blocks, which never reach
 * powerShellUploadSink through its list of stages.
 */
export const hasInFile = (stage: PowerShellStage): boolean =>
  isWebCmdlet(stage.name) && has(bindStageParameters(stage), 'infile');

/** What the commands that the host knows best do; nothing when it is none of them. */
function knownSink({ name, fedByPipeline }: PowerShellStage, bound: StageParameters): string | undefined {
  const sink = (what: string) => `PowerShell upload sink (${what})`;
  switch (canonicalPowerShellName(name)) {
    case 'invoke-webrequest':
    case 'invoke-restmethod':
      if (has(bound, 'infile')) return sink(`${name} -InFile`);
      // Piped input counts only together with a bound body or method; a web cmdlet that is merely
      // fed by a pipeline is no sink here.
      return fedByPipeline && has(bound, 'body', 'method') ? sink(`${name} pipeline`) : undefined;
    case 'start-bitstransfer': {
      // Without the parameter the list is empty and nothing is reported. The test takes a prefix,
      // so `UploadReply` counts like `Upload`.
      const types = bound.named.get('transfertype') ?? [];
      return types.some(({ value }) => /^upload/i.test(plainSigns(value))) ? sink('start-bitstransfer') : undefined;
    }
    case 'send-mailmessage':
      return has(bound, 'attachments') ? sink('send-mailmessage attachments') : undefined;
    case 'copy-item':
      return has(bound, 'tosession') ? sink('copy-item tosession') : undefined;
    default:
      return undefined;
  }
}

/**
 * Returns the first reason that applies, or null. `skipped` holds indexes into `visible`; those
 * words are left out of the word tests, but the parameters are still bound from the whole stage.
 */
export function powerShellUploadSink(
  stage: PowerShellStage,
  skipped: ReadonlySet<number> = payloadOf(stage),
): string | null {
  const { name, visible } = stage;
  const words = visible.filter((word, index) => word !== undefined && !skipped.has(index)) as string[];
  // Comes before any look at the command's name, so a network path in a remaining word is enough
  // for every command.
  if (words.some(isNetworkPlace)) return 'PowerShell visible UNC upload';
  const entry = powerShellCommandEntry(name);
  if (entry?.sink?.test(plainSigns(words.join(' ')))) return `${name} catalogued transfer`;
  const program = name.replace(/\.exe$/, '');
  if (program === 'ftp' && words.some((word) => /^-s:/i.test(word))) return 'ftp scripted file transfer';
  if (program === 'tftp' && words.some((word) => word.toLowerCase() === 'put')) return 'tftp file upload';
  const bound = bindStageParameters(stage);
  const known = knownSink(stage, bound);
  if (known) return known;
  const { destination } = entry ?? {};
  if (!destination) return null;
  if (destination.kind === 'mail') return `${name} output upload`;
  if (destination.kind === 'printer') return `${name} printer output upload`;
  // Named parameters win. The positional operand is consulted only when none of them was bound,
  // and with neither there is no place to judge.
  const given = destination.parameters.flatMap((parameter) => bound.named.get(parameter) ?? []);
  const operand = bound.positional[destination.position];
  const places = given.length > 0 ? given : operand ? [operand] : [];
  return places.some(({ value }) => isRemotePlace(value)) ? `${name} UNC file upload` : null;
}

/**
 * Anchored at the start, so it must be tried at each statement start. The lookahead demands a
 * space or the end: `iwr -Uri` matches, `iwr-x` does not.
 */
const WEB_CMDLET =
  /^\s*(?:&\s*)?(?:[\w.]+\\)?(?:invoke-webrequest|invoke-restmethod|iwr|irm|curl|wget)(?:\.exe)?(?=\s|$)/i;

/** The places at which a command can begin, outside of quotes and blocks. */
function statementStarts(text: string): number[] {
  // The start of the text is one place; the others lie just behind a separator. `a; b` gives 0 and
  // 2, and the space at 2 is left to WEB_CMDLET's `\s*`.
  const starts = [0];
  let depth = 0;
  for (let at = 0; at < text.length; at++) {
    const character = text[at]!;
    // A backtick escapes the next character, so an escaped quote or separator has no effect.
    if (character === '`') at++;
    else if (character === "'" || character === '"') {
      // Backticks escape only inside double quotes; in single quotes they are plain characters. A
      // quote that is never closed swallows the rest, so no further start is found.
      for (at++; at < text.length && text[at] !== character; at++) if (character === '"' && text[at] === '`') at++;
    } else if (character === '{' || character === '(') depth++;
    else if (character === '}' || character === ')') depth = Math.max(0, depth - 1);
    else if (depth === 0 && /[;|\r\n]/.test(character)) starts.push(at + 1);
  }
  return starts;
}

/** Names that are put together from quoted pieces: `& ('Invoke-Web' + "Request")`. */
function calledNames(text: string): string[] {
  // Double-quoted pieces with `$` or a backtick are refused, because their written text need not
  // be their value. One such piece keeps the whole expression from matching.
  const pieces = /&\s*\(\s*((?:'[^']*'|"[^"$`]*")(?:\s*\+\s*(?:'[^']*'|"[^"$`]*"))*)\s*\)/g;
  return [...text.matchAll(pieces)].map(([, joined]) =>
    [...joined!.matchAll(/'([^']*)'|"([^"]*)"/g)].map(([, single, double]) => single ?? double ?? '').join(''),
  );
}

/** Seen in the text itself, also when it cannot be parsed. */
export function visibleInFileUpload(given: string): string | null {
  const text = plainSigns(given);
  // Accepts each shortening from `-i` to `-infile`, followed by a colon or a space: `-inf a`
  // counts, `-input a` does not. A web address must also appear somewhere in the text.
  const sendsFile = /(?:^|[\s'"])-i(?:n(?:f(?:i(?:l(?:e)?)?)?)?)?[:\s]/i.test(text) && /https?:\/\//i.test(text);
  if (!sendsFile) return null;
  // Either a statement begins with a web cmdlet, or a joined name turns out to be one. 200
  // characters per start are enough for a name and keep the slices short.
  const isCalled =
    statementStarts(text).some((start) => WEB_CMDLET.test(text.slice(start, start + 200))) ||
    calledNames(text).some(isWebCmdlet);
  return isCalled ? 'PowerShell upload of a file (visible -InFile)' : null;
}
