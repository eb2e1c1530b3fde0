/*
 * Takes the user's home folder out of text in two ways. For free text, patterns built once at load
 * from this machine's home run first, then general ones for other machines, and each match becomes
 * [home]. For a value that is a single path or file address, the home is removed only as a leading
 * prefix, written as <home>, and the result is shortened; audit payloads use this second way for
 * chosen members.
 */
import { homedir } from 'node:os';
import { pathToFileURL } from 'node:url';
import { isRecord } from '../../../shared/is-record.ts';
import { escapeRegExp } from '../../../shared/escape-regexp.ts';

const home = homedir();
const anyCase = process.platform === 'win32' ? 'gi' : 'g';
/** Another folder may begin with the same name. */
const END = String.raw`(?![\w-]|\.[\w-])`;
/**
 * END stops /home/al from matching inside /home/al-b or /home/al.b, yet a full stop that ends a
 * sentence still lets it match.
 */
const literal = (text: string, to: string): [RegExp, string] => [new RegExp(escapeRegExp(text) + END, anyCase), to];

const ownHome: [RegExp, string][] =
  home.length > 1
    ? [
        literal(`file://${home.replaceAll('\\', '/')}`, 'file://[home]'),
        literal(pathToFileURL(home).href.replace(/\/$/, ''), 'file://[home]'),
        literal(home.replaceAll('\\', '/'), '[home]'),
        literal(home, '[home]'),
      ]
    : [];

// Texts from other machines name their homes too.
const anyHome: [RegExp, string][] = [
  [/file:\/\/\/[a-z]:\/users\/[a-z\d._-]+/gi, 'file://[home]'],
  [/file:\/\/\/(?:users|home)\/[a-z\d._-]+/gi, 'file://[home]'],
  [/[a-z]:[/\\]+users[/\\]+[a-z\d._-]+/gi, '[home]'],
  [/\/(?:users|home)\/[a-z\d._-]+/gi, '[home]'],
];

/** A home folder carries the name of its user. */
export const redactHomePathsInText = (text: string): string =>
  [...ownHome, ...anyHome].reduce((rest, [pattern, replacement]) => rest.replace(pattern, replacement), text);

const MAX_SHOWN = 256;

/** For a whole path, or the address of a file. */
export function redactFsPath(path: string): string {
  const shown = home.length > 1 ? withoutHome(path) : path;
  // Splitting by code points keeps the cut from halving a surrogate pair.
  const characters = Array.from(shown);
  return characters.length > MAX_SHOWN ? `${characters.slice(0, MAX_SHOWN).join('')}…` : shown;
}

function withoutHome(path: string): string {
  const url = pathToFileURL(home).href.replace(/\/$/, '');
  const restBehind = (prefix: string) => {
    const rest = path.startsWith(prefix) ? path.slice(prefix.length) : undefined;
    // An empty rest means the path is the home itself, so callers compare with undefined and not
    // by truthiness. With /home/al as home, /home/alx leaves x and counts as no match.
    return rest === '' || rest?.startsWith('/') || rest?.startsWith('\\') ? rest : undefined;
  };
  const inUrl = restBehind(url) ?? restBehind(`file://${home}`)?.replaceAll('\\', '/');
  if (inUrl !== undefined) return `file://<home>${inUrl}`;
  const inPath = restBehind(home);
  return inPath === undefined ? path : `<home>${inPath}`;
}

const PATH_MEMBERS = ['entryUrl', 'entryFsPath', 'rawInstallRoot', 'realEntry', 'realRoot', 'frameUrl'];

/** What an audit row says about the files of a plugin. */
export function redactAuditPayload<T>(payload: T): T {
  if (!isRecord(payload)) return payload;
  const redact = (key: string, value: unknown) =>
    typeof value === 'string' && PATH_MEMBERS.includes(key) ? redactFsPath(value) : value;
  // Only top-level members are looked at; nested records pass unchanged.
  return Object.fromEntries(Object.entries(payload).map(([key, value]) => [key, redact(key, value)])) as T;
}
