// Whether a word may name a secret, even when its value is not known or the line cannot be parsed: from its raw text,
// with homes filled in and patterns taken for everything that they could stand for.
import path from 'node:path';
import { ShellFloorContext } from './floor-context.ts';
import { globSegmentMatches, hasPatternSigns } from './glob-segments.ts';
import { expandShellTildePaths } from '../paths/path-policy.ts';
import { applicationHome } from '../paths/sensitive-matcher.ts';
import { resolveShellOperandPath } from '../paths/canonical.ts';
import { SENSITIVE_HOME_LOCATIONS as sensitiveLocations } from '../paths/sensitive-table.ts';

/** Names of secrets that lie anywhere. */
const FRAGMENTS = [
  ...['.env', 'id_rsa', 'id_dsa', 'id_ecdsa', 'id_ed25519', '.netrc', '.npmrc', '.pypirc', '.pgpass', '.htpasswd'],
  '.git-credentials',
];
const isAddress = (text: string) => /^(?!file:)[a-z][a-z\d+.-]*:\/\//i.test(text);
const hasDrive = (text: string) => /^[A-Za-z]:[/\\]/.test(text);

/** The path texts that a token may name. */
export function tokenPathCandidates(token: string): string[] {
  // Cuts at the first sign, so "a=b=c" gives "b=c".
  const behind = (text: string, sign: string) => (text.includes(sign) ? text.slice(text.indexOf(sign) + 1) : undefined);
  const value = behind(token, '=');
  if (isAddress(token.replace(/^-[A-Za-z]/, '')) || (value !== undefined && isAddress(value))) return [];
  // A value glued to a one-letter option counts when it begins like a path: "-o~/x" gives "~/x",
  // but "-Tf" gives nothing.
  const attached = /^-[A-Za-z](?=[~./\\]|[A-Za-z]:[/\\])/.test(token) ? token.slice(2) : undefined;
  return [token, value, behind(token, '@'), attached]
    .filter((text) => text !== undefined)
    .map((text) => text.replace(/^(?:<|(?:FILE|OPEN|GOPEN):(?!\/\/))/i, '').replace(/^file:\/\//i, ''))
    .filter((text) => text !== '' && text !== '-' && (!text.startsWith('-') || /[=@]/.test(text)))
    .flatMap((text) => {
      // The search starts behind the colon of a drive, so "C:/a" is not cut into "C" and "/a".
      const colon = text.indexOf(':', hasDrive(text) ? 2 : 1);
      const front = colon > 0 ? text.slice(0, colon) : '';
      // The front counts when it looks like a path: "~/.ssh:/mnt" adds "~/.ssh", while "host:c"
      // stays whole.
      return /[/\\]|^[.~]/.test(front) ? [text, front] : [text];
    });
}

export interface SensitivePathHit {
  hit: string | null;
  /**
   * Stays false when there is a hit, because the hit returns before this question is asked.
   */
  sessionRead: boolean;
}

/** For a path without pattern signs. */
export function sensitiveHitOfPath(
  candidate: string,
  cwd: string | undefined,
  context: ShellFloorContext,
): SensitivePathHit {
  const base = cwd ?? process.cwd();
  let sessionRead = false;
  try {
    const canonical = resolveShellOperandPath(candidate, base);
    const hit = context.matchPath(canonical);
    // The canonical path is judged first, and a hit there outweighs a session read.
    if (hit) return { hit, sessionRead };
    sessionRead = context.isSessionReadPath(canonical);
  } catch (error) {
    // An error with a code is taken as an answer about the path: it is noted, and the text is
    // still judged below. Anything else is a programming error and goes on to the caller.
    if (!(error as NodeJS.ErrnoException).code) throw error;
    context.unresolvedPath = true;
  }
  // The path as written is judged too, as its canonical form may lie under another name. A session
  // read skips this second look.
  return { hit: sessionRead ? null : context.matchPath(path.resolve(base, candidate)), sessionRead };
}

/** For a path, cut at "/", whose names may hold pattern signs. */
export function sensitiveHitOfSegments(
  segments: readonly string[],
  sessionRead: boolean,
  context: ShellFloorContext,
): string | null {
  const open = segments.findIndex(hasPatternSigns);
  const alternatives: string[][] = [];
  if (open > 0) {
    const canonical = context.canonicalize(segments.slice(0, open).join('/') || '/');
    const hit = context.matchPath(canonical);
    if (hit) return hit;
    // Without the trailing slash removed, "/" would split into two empty names and shift the
    // places that follow.
    alternatives.push([...canonical.replace(/\/$/, '').split('/'), ...segments.slice(open)]);
  }
  const all = [segments, ...alternatives];
  for (const entry of sensitiveLocations) {
    if (entry.access === 'read-only' && sessionRead) continue;
    const isOurs = entry.anchor === 'qor-home';
    for (const candidate of isOurs && alternatives.length > 0 ? alternatives : all) {
      const hit = entryHit(candidate, entry.segments, entry.kind === 'dir', isOurs);
      if (hit) return hit;
    }
  }
  // A fixed name must be equal to the fragment, while a pattern such as ".en*" counts because it
  // can stand for ".env".
  const fragment = FRAGMENTS.find((name) =>
    all.some((each) => each.some((segment) => globSegmentMatches(segment, name))),
  );
  return fragment ? `**/${fragment}**` : null;
}

/**
 * Slides the entry along the path and accepts the first place where all its names fit; names
 * behind that place do not matter. An entry of the application counts only right behind a ".qor"
 * folder or the application home.
 */
function entryHit(
  segments: readonly string[],
  entry: readonly string[],
  isFolder: boolean,
  isOurs: boolean,
): string | null {
  const home = isOurs ? applicationHome().split('/') : [];
  for (let start = 0; start + entry.length <= segments.length; start++) {
    const before = segments.slice(0, start);
    const isNamed = isOurs && start > 0 && globSegmentMatches(before.at(-1)!, '.qor');
    const isHome = isOurs && start === home.length && home.every((name, i) => globSegmentMatches(before[i]!, name));
    if (isOurs && !isNamed && !isHome) continue;
    // The folder before it is already settled for an application entry, so even "*" may count
    // there; elsewhere a short beginning would fit far too much.
    if (!entry.every((name, i) => globSegmentMatches(segments[start + i]!, name, isOurs))) continue;
    const place = entry.join('/') + (isFolder ? '/**' : '');
    if (!isOurs) return `**/${place}`;
    return isNamed ? `**/.qor/${place}` : `qor-home:${entry.join('/')}`;
  }
  return null;
}

/**
 * A cheap first test: a word like "src" has none of these signs and is dropped, unless it equals a
 * name in the table of secret places.
 */
const WORTH_A_LOOK = /[/\\~.@=$*?[\]{}]/;
const HOME_REFERENCE = /(?<!\\)~(?=\/|$)|\$\{HOME\}|\$HOME\b/g;

/** The pattern of the secret that a raw word may name. */
export function sensitiveTokenHit(
  token: string,
  cwd?: string,
  context: ShellFloorContext = new ShellFloorContext(),
): string | null {
  context.visits.staticChars += token.length;
  const plain = token.replace(/['"]/g, '');
  const isName = sensitiveLocations.some(({ segments }) => segments.includes(plain));
  if (!WORTH_A_LOOK.test(token) && !isName) return null;
  // Without a reference to a home the list holds one undefined, so the loop below still runs once.
  const homes = HOME_REFERENCE.test(token) ? expandShellTildePaths('~') : [undefined];
  // The expression is global, and test() leaves its position behind; without the reset the next
  // token would be searched from the middle.
  HOME_REFERENCE.lastIndex = 0;
  for (const home of homes) {
    for (const found of tokenPathCandidates(plain)) {
      const candidate = home === undefined ? found : found.replace(HOME_REFERENCE, home);
      const hit = hasPatternSigns(candidate)
        ? patternHit(candidate, cwd, context)
        : sensitiveHitOfPath(candidate, cwd, context).hit;
      if (hit) return hit;
    }
  }
  return null;
}

/**
 * Judges the fixed folders through the file system first, then compares the whole path name by
 * name. Normalizing removes ".." before the cut, so such steps cannot shift the names.
 */
function patternHit(candidate: string, cwd: string | undefined, context: ShellFloorContext): string | null {
  const segments = candidate.split('/');
  const open = segments.findIndex(hasPatternSigns);
  if (open > 0) {
    const { hit } = sensitiveHitOfPath(segments.slice(0, open).join('/') || '/', cwd, context);
    if (hit) return hit;
  }
  const absolute = path.isAbsolute(candidate) ? candidate : `${cwd ?? process.cwd()}/${candidate}`;
  const sessionRead = context.isSessionReadPath(context.canonicalize(absolute));
  return sensitiveHitOfSegments(path.normalize(absolute).split('/'), sessionRead, context);
}

/** The same question for a word whose value is known. */
export function sensitiveArgumentHit(
  value: string,
  cwd: string | undefined,
  context: ShellFloorContext,
): string | null {
  // Pattern signs are ordinary characters here, because the value is already what the program
  // receives.
  for (const candidate of tokenPathCandidates(value)) {
    for (const expansion of expandShellTildePaths(candidate)) {
      const { hit } = sensitiveHitOfPath(expansion, cwd, context);
      if (hit) return hit;
    }
  }
  return null;
}
