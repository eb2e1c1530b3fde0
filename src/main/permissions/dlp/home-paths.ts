import { homedir } from 'node:os';
import { pathToFileURL } from 'node:url';
import { escapeRegExp } from '../../../shared/escape-regexp.ts';

const home = homedir();
const anyCase = process.platform === 'win32' ? 'gi' : 'g';
const literal = (text: string, to: string): [RegExp, string] => [new RegExp(escapeRegExp(text), anyCase), to];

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
