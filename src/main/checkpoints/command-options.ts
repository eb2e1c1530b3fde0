import { normalizedProgramName } from '../shell-analysis/programs/program-names.ts';

/** An option that a program takes before its first operand; with `value`, the next word belongs to it. */
export interface OptionSpec {
  readonly flag: RegExp;
  readonly value?: (word: string) => boolean;
}

export interface LeadingOptions {
  readonly options: readonly { readonly flag: string; readonly value?: string }[];
  /** Where the operands begin. */
  readonly next: number;
}

const any = (word: string) => word !== '';
const takes = (flag: RegExp): OptionSpec => ({ flag, value: any });

const SHELL: readonly OptionSpec[] = [
  takes(/^[-+]o$/),
  { flag: /^[-+][abefhklmnptuvxBCEHPT]+$/ }, // with "c" the program text stands in the command
  { flag: /^--(?:login|noprofile|norc|posix|restricted|verbose)$/ },
];
const NODE: readonly OptionSpec[] = [
  takes(/^(?:-r|-C|--require|--import|--loader|--conditions|--env-file)$/),
  { flag: /^--(?!eval\b|print\b)[a-z][a-z-]*(?:=.*)?$/ },
];
const PYTHON: readonly OptionSpec[] = [takes(/^-[WX]$/), { flag: /^-[bBdEiIOPqRsSuvx]+$/ }];

/** Programs that run the file which they are given first. */
const INTERPRETERS: ReadonlyMap<string, readonly OptionSpec[]> = new Map([
  ...['bash', 'sh', 'dash', 'zsh', 'ksh'].map((name) => [name, SHELL] as const),
  ...['source', '.'].map((name) => [name, []] as const),
  ...['node', 'nodejs', 'tsx', 'ts-node'].map((name) => [name, NODE] as const),
  ['ruby', [takes(/^-[IrC]$/), { flag: /^-[dUvwW]+\d?$/ }]],
  ['perl', [takes(/^-I$/), { flag: /^-[tTuUvwWX]+$/ }]],
  ['php', [takes(/^-[cd]$/), { flag: /^-[nq]+$/ }]],
]);

export function interpreterOptions(program: string): readonly OptionSpec[] | undefined {
  const name = normalizedProgramName(program);
  return /^python(?:\d+(?:\.\d+)*)?$/.test(name) ? PYTHON : INTERPRETERS.get(name);
}

export const MAKE_OPTIONS: readonly OptionSpec[] = [
  takes(/^-[CfI]$/),
  { flag: /^-j$/, value: (word) => /^[1-9]\d*$/.test(word) },
  { flag: /^-[bBdeikmnqRrsSt]+$/ },
  { flag: /^--(?:always-make|keep-going|silent|quiet|dry-run|just-print|no-print-directory|print-directory)$/ },
];

export const PACKAGE_MANAGER_OPTIONS: readonly OptionSpec[] = [
  takes(/^--loglevel$/),
  { flag: /^(?:-[sq]|--(?:silent|quiet|if-present|verbose|offline|prefer-offline|no-audit|no-fund))$/ },
];

/** They run the script of another package than the one in this folder. */
export const OTHER_PACKAGE_FLAGS = /^(?:-[CFrw]|-ws|--(?:dir|prefix|cwd|filter|recursive|workspaces?)(?:=.*)?)$/;

/** Answers nothing for an option that is not known, or whose value is missing. */
export function parseLeadingOptions(
  specs: readonly OptionSpec[],
  words: readonly string[],
): LeadingOptions | undefined {
  const options: { flag: string; value?: string }[] = [];
  let at = 0;
  while (/^[-+]/.test(words[at] ?? '')) {
    const word = words[at]!;
    at += 1;
    if (word === '--') break;
    const jobs = /^-j(\d+)$/.exec(word);
    if (jobs) {
      if (!/^[1-9]/.test(jobs[1]!)) return undefined;
      options.push({ flag: '-j', value: jobs[1]! });
      continue;
    }
    const spec = specs.find(({ flag }) => flag.test(word));
    if (!spec) return undefined;
    if (!spec.value) {
      options.push({ flag: word });
      continue;
    }
    const value = words[at];
    if (value === undefined || !spec.value(value)) return undefined;
    options.push({ flag: word, value });
    at += 1;
  }
  return { options, next: at };
}
