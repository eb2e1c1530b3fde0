// Command lines where other parts of the program carry them.
import type { StaticArgv } from './contracts.ts';
import { readShellInvocation, isShellProgram } from './programs/shell-invocation.ts';
import { aliasedProgramName } from './programs/program-names.ts';
import { commandOptionSpecs } from './operands/command-option-specs.ts';

const TEXT_FIELDS = ['command', 'cmd', 'script', 'commandLine'] as const;

/** The shell command texts that the input of a tool carries. */
export function shellCommandTextsOf(input: unknown): string[] {
  if (typeof input !== 'object' || input === null) return [];
  const fields = input as Readonly<Record<string, unknown>>;
  const several = Array.isArray(fields.commands) ? (fields.commands as unknown[]) : [];
  const texts = [...TEXT_FIELDS.map((name) => fields[name]), ...several];
  return texts.filter((text) => typeof text === 'string' && text.trim() !== '') as string[];
}

const INTERPRETERS = new Set([
  'python',
  'python2',
  'python3',
  'node',
  'deno',
  'bun',
  'php',
  'perl',
  'ruby',
  'lua',
  'rscript',
]);
const INLINE = /^(?:-[A-Za-z]*[ceErpm]|--(?:eval|print|command))$/;

/** The scripts that a call of an interpreter runs. */
export function interpreterScriptPaths(argv: StaticArgv): string[] {
  const [program = ''] = argv;
  if (isShellProgram(program)) {
    const { script } = readShellInvocation(argv);
    return script !== undefined && argv[script] !== undefined ? [argv[script]] : [];
  }
  const name = aliasedProgramName(program).replace(/^(python\d?)[\d.]*$/, '$1');
  if (name === 'source' || name === '.') return argv[1] === undefined ? [] : [argv[1]];
  if (!INTERPRETERS.has(name)) return [];
  const valued = commandOptionSpecs.get(name)?.valueOptions;
  for (let i = 1; i < argv.length; i++) {
    const word = argv[i];
    if (word === undefined || INLINE.test(word)) return [];
    if (!word.startsWith('-')) return name === 'deno' || name === 'bun' ? runOperand(argv, i) : [word];
    if (valued?.has(word)) i++;
  }
  return [];
}

/** `deno run x.ts`, `bun x.ts` */
function runOperand(argv: StaticArgv, at: number): string[] {
  const script =
    argv[at] === 'run' ? argv.slice(at + 1).find((word) => word === undefined || !word.startsWith('-')) : argv[at];
  return script === undefined ? [] : [script];
}
