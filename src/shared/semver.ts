/**
 * Validates and orders version strings. The patterns are built from shared pieces: one for a full
 * version, one for a strict core with anything after it, and one for a bare release. Comparison
 * doesn't use them; it splits both strings, compares the core parts and then the pre-release
 * parts. The two checks at the end of the exported functions apply a pattern first, because
 * comparison itself refuses nothing.
 */
const NUMBER = '(0|[1-9]\\d*)';
const CORE = `${NUMBER}\\.${NUMBER}\\.${NUMBER}`;
/**
 * A part of digits alone may not start with 0, so '01' fails, but '0a' passes through the last
 * alternative.
 */
const PRERELEASE = '(?:0|[1-9]\\d*|\\d*[a-zA-Z-][0-9a-zA-Z-]*)';
const BUILD = '[0-9a-zA-Z-]+';

const SEMVER = new RegExp(`^${CORE}(?:-${PRERELEASE}(?:\\.${PRERELEASE})*)?(?:\\+${BUILD}(?:\\.${BUILD})*)?$`);
/**
 * Without the lookahead '1.2.03' would match as 1.2.0 with a rest of '3'.
 */
const STRICT_PREFIX = new RegExp(`^${CORE}(?!\\d)`);
const RELEASE = new RegExp(`^${CORE}$`);

const MAX_SEMVER_LENGTH = 128;

export function isSemver(text: string): boolean {
  return text.length <= MAX_SEMVER_LENGTH && SEMVER.test(text);
}

/** Orders loosely written versions too: a missing part counts as 0, build metadata not at all. */
export function compareSemver(a: string, b: string): -1 | 0 | 1 {
  const [coreA, prereleaseA] = splitVersion(a);
  const [coreB, prereleaseB] = splitVersion(b);
  for (let at = 0; at < Math.max(coreA.length, coreB.length); at += 1) {
    const order = compareCorePart(coreA[at] ?? '0', coreB[at] ?? '0');
    if (order !== 0) return order;
  }
  // A release ranks above its pre-releases: for '1.0.0-rc.1' and '1.0.0' this compares 0 with 1
  // and gives -1. Two releases give 0.
  if (!prereleaseA || !prereleaseB) return compare(prereleaseA ? 0 : 1, prereleaseB ? 0 : 1);
  for (let at = 0; at < Math.min(prereleaseA.length, prereleaseB.length); at += 1) {
    const order = comparePrereleasePart(prereleaseA[at]!, prereleaseB[at]!);
    if (order !== 0) return order;
  }
  // With all shared parts equal the longer list ranks higher, so 'alpha' comes before 'alpha.1'.
  return compare(prereleaseA.length, prereleaseB.length);
}

export function appVersionSatisfiesMin(
  appVersion: string | null | undefined,
  minimum: string | null | undefined,
): boolean {
  // Only the app's version has to be strict; the minimum may be as loose as '1.2'.
  if (!appVersion || !minimum || !STRICT_PREFIX.test(appVersion)) return false;
  return compareSemver(appVersion, minimum) >= 0;
}

export function isTwoMinorReleasesBehind(current: string, latest: string): boolean {
  const newest = RELEASE.exec(latest);
  // The current version may be a pre-release, of which just the core counts, while the latest has
  // to be a bare release.
  const own = isSemver(current) ? STRICT_PREFIX.exec(current) : null;
  if (!own || !newest) return false;
  const majors = Number(newest[1]) - Number(own[1]);
  // From 1.3.5 to 1.5.0 the minor distance is 2, which is enough. A higher major is enough
  // whatever the minors are.
  return majors > 0 || (majors === 0 && Number(newest[2]) - Number(own[2]) >= 2);
}

function splitVersion(version: string): [core: string[], prerelease: string[] | undefined] {
  // Build metadata goes first because it may hold a hyphen: in '1.2.0+build-5' that hyphen would
  // otherwise start a pre-release.
  const bare = version.split('+', 1)[0]!;
  // Only the first hyphen separates, so '1.0.0-a-b' keeps 'a-b' as one part.
  const dash = bare.indexOf('-');
  return dash === -1 ? [bare.split('.'), undefined] : [bare.slice(0, dash).split('.'), bare.slice(dash + 1).split('.')];
}

function compareCorePart(a: string, b: string): -1 | 0 | 1 {
  const [numberA, numberB] = [toNumber(a), toNumber(b)];
  // Number.isNaN accepts a bigint, where the global isNaN would throw. If either part is no
  // number, both are compared as text.
  return Number.isNaN(numberA) || Number.isNaN(numberB) ? compare(a, b) : compare(numberA, numberB);
}

function comparePrereleasePart(a: string, b: string): -1 | 0 | 1 {
  const [digitsA, digitsB] = [isDigits(a), isDigits(b)];
  if (digitsA && digitsB) return compare(BigInt(a), BigInt(b));
  if (digitsA !== digitsB) return digitsA ? -1 : 1;
  return compare(a, b);
}

/** Time stamps of 17 digits would be rounded into one another. */
function toNumber(part: string): number | bigint {
  return isDigits(part) ? BigInt(part) : Number(part);
}

function isDigits(part: string): boolean {
  return /^\d+$/.test(part);
}

/**
 * Strings are ordered by code unit, not by locale, so capitals come before small letters.
 */
function compare<T extends string | number | bigint>(a: T, b: T): -1 | 0 | 1 {
  return a < b ? -1 : a > b ? 1 : 0;
}
