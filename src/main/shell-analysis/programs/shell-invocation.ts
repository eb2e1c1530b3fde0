// How a shell finds its program: all options are read first, and then the first operand is the program if one of them
// held a "c", wherever it stood.
import type { StaticArgv } from '../contracts.ts';
import { normalizedProgramName } from './program-names.ts';

export interface ShellInvocation {
  /** The word that holds the program text. */
  program?: number;
  /** The script that is run instead. */
  script?: number;
  readsInput: boolean;
  /** Words that are options or their values. */
  options: number[];
  /** A word in front of the program is only known at run time: anything may be the program. */
  isOpen: boolean;
}

const SHELLS = new Set(['sh', 'bash', 'zsh', 'dash', 'ksh']);
/** They run text as well, but read it by rules of their own. */
const OTHER_SHELLS = new Set([
  'ash',
  'fish',
  'mksh',
  'pdksh',
  'oksh',
  'yash',
  'csh',
  'tcsh',
  'rbash',
  'rksh',
  'elvish',
  'nu',
  'xonsh',
]);
const LONG_VALUES = new Set(['--rcfile', '--init-file']);

export const isShellProgram = (program: string): boolean => SHELLS.has(normalizedProgramName(program));
export const isOtherShell = (program: string): boolean => OTHER_SHELLS.has(normalizedProgramName(program));

export function readShellInvocation(argv: StaticArgv): ShellInvocation {
  const read: ShellInvocation = { readsInput: false, options: [], isOpen: false };
  let hasCode = false;
  let readsStandardInput = false;
  let at = 1;
  for (; at < argv.length; at++) {
    const word = argv[at];
    if (word === undefined) {
      read.isOpen = true;
      return read;
    }
    if (word === '--' || word === '-') {
      read.options.push(at++);
      break;
    }
    if (!/^[-+]./.test(word)) break;
    read.options.push(at);
    if (word.startsWith('--')) {
      if (LONG_VALUES.has(word)) read.options.push(++at);
      continue;
    }
    if (word.startsWith('-')) {
      hasCode ||= word.includes('c');
      readsStandardInput ||= word.includes('s');
    }
    for (const _ of word.match(/[oO]/g) ?? []) read.options.push(++at);
  }
  const hasOperand = at < argv.length;
  if (hasCode && hasOperand) read.program = at;
  else if (!hasCode && hasOperand && !readsStandardInput) read.script = at;
  read.readsInput = !hasCode && (readsStandardInput || !hasOperand);
  return read;
}
