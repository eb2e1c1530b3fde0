// Calls of PowerShell's own executable. Its parameters may be abbreviated to one letter, and one of them takes a whole
// program in a form that nobody can read.
import type { ShellDialect } from '../syntax/command-model.ts';
import type { StaticArgv } from '../contracts.ts';
import { normalizedProgramName } from '../programs/program-names.ts';
import { splitSimpleCommandStages } from '../simple-stages.ts';
import { bindWrapperChain } from '../programs/wrapper-binding.ts';

const EXECUTABLES = new Set(['pwsh', 'powershell', 'pwsh-preview']);
const DASHES = '\\-\u2013-\u2015';
/** A program name, or a parameter; PowerShell takes several characters for a dash. */
const TOKEN = new RegExp(`[${DASHES}/]?[\\w.${DASHES}/\\\\:]+`, 'g');
const PROVEN = new RegExp(`^[\\w\\s${DASHES}./\\\\:=,+@%~^*?\\[\\]'"]*$`);

export const isPowerShellExecutable = (word: string): boolean => EXECUTABLES.has(normalizedProgramName(word));

/** Why the words behind a PowerShell executable cannot be trusted; null when none does or all can. */
export function checkPowerShellArguments(argv: StaticArgv, rawTexts: StaticArgv = []): string | null {
  return checkWords(argv) ?? checkWords(rawTexts);
}

function checkWords(words: StaticArgv): string | null {
  let isCalled = false;
  for (const word of words) {
    if (word === undefined) continue;
    if (isCalled && !PROVEN.test(word)) return 'unproven PowerShell argument characters';
    for (const match of word.matchAll(TOKEN)) {
      const [token] = match;
      if (isCalled) {
        if (new RegExp(`^[${DASHES}/]+e`, 'i').test(token)) return 'encoded PowerShell argument exclusion';
      } else if (isPowerShellExecutable(token)) {
        isCalled = true;
        if (!PROVEN.test(word.slice(match.index + token.length))) return 'unproven PowerShell argument characters';
      }
    }
  }
  return null;
}

const isBeginningOf = (name: string, parameter: string, shortest: number) =>
  name.length >= shortest && parameter.startsWith(name);
const ENDING = ['command', 'file', 'commandwithargs'];
const VALUED = [
  ...['executionpolicy', 'inputformat', 'outputformat', 'windowstyle', 'workingdirectory', 'version', 'custompipename'],
  ...['configurationname', 'configurationfile', 'settingsfile', 'psconsolefile'],
];

/** What "-EncodedCommand" stands for: base64 of UTF-16. Text that is no such thing stays as it is. */
function decodeCommand(value: string): string {
  const bytes = Buffer.from(value, 'base64');
  const isEncoded = /^[A-Za-z\d+/]+=*$/.test(value) && bytes.length > 1 && bytes.length % 2 === 0;
  const text = isEncoded ? bytes.toString('utf16le') : '';
  return text && text.isWellFormed() && !text.includes('\0') ? text : value;
}

/** The programs that a command line hands to PowerShell in encoded form, readable again. */
export function collectPowerShellInvocationValues(
  command: string | { readonly command: string },
  dialect: ShellDialect | 'powershell',
): string[] {
  const stages = splitSimpleCommandStages(typeof command === 'string' ? command : command.command, dialect) ?? [];
  const values = new Set<string>();
  for (const words of stages) {
    const { index } = bindWrapperChain(words, words.length);
    if (!isPowerShellExecutable(words[index] ?? '')) continue;
    for (let i = index + 1; i < words.length; i++) {
      const [, given = '', attached] = new RegExp(`^[${DASHES}/]+(\\w+)(?::(.*))?$`, 's').exec(words[i]!) ?? [];
      const name = given.toLowerCase();
      if (!name || ENDING.some((parameter) => isBeginningOf(name, parameter, 1))) break;
      const takes = VALUED.some((parameter) => isBeginningOf(name, parameter, 2)) || name === 'ep' || name === 'wd';
      if (name === 'ec' || (isBeginningOf(name, 'encodedcommand', 1) && !takes)) {
        const value = attached ?? words[i + 1];
        if (value) values.add(decodeCommand(value));
        break;
      }
      if (takes && attached === undefined) i++;
    }
  }
  return [...values];
}
