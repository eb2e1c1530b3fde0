// A command that walks a whole tree reaches files that nobody named. Where secrets lie below its start, it is refused.
import path from 'node:path';
import { t } from '../../../i18n/runtime.ts';
import { commandOperandSlots } from '../operands/command-operand-slots.ts';
import { commandPaths } from './command-paths.ts';
import type { StaticArgv } from '../contracts.ts';
import { holdsSensitiveLocation } from './path-policy.ts';
import { recursiveTraversalMessage } from '../powershell/recursion.ts';
import { aliasedProgramName } from '../programs/program-names.ts';

export type TraversalGuidance = 'search' | 'find' | 'list' | 'copy' | 'archive';

/**
 * The kind picks the sentence and the key picks the text put into it, so `copy` and `archive`
 * share a hint but word it differently.
 */
const guidance: Readonly<Record<string, { kind: 'builtin' | 'conditional' | 'unavailable'; messageKey: string }>> = {
  search: { kind: 'builtin', messageKey: 'be_shellPathPolicy.altSearch' },
  find: { kind: 'builtin', messageKey: 'be_shellPathPolicy.altFind' },
  list: { kind: 'builtin', messageKey: 'be_shellPathPolicy.altList' },
  copy: { kind: 'conditional', messageKey: 'be_shellPathPolicy.altNarrow' },
  archive: { kind: 'unavailable', messageKey: 'be_shellPathPolicy.altNarrow' },
};

export function recursiveTraversalRefusal(commandText: string, guidanceKey: string, detail?: string): string {
  const refusal = `Sandbox: ${recursiveTraversalMessage}: ${commandText}${detail ? ` ${detail}` : ''}`;
  // An own-property check keeps a key such as `constructor` from finding an inherited member;
  // unknown keys get the sentence without an alternative.
  const entry = Object.hasOwn(guidance, guidanceKey) ? guidance[guidanceKey] : undefined;
  if (!entry) return `${refusal} ${t('be_shellPathPolicy.guidanceNoAlt')}`;
  const sentences = {
    builtin: 'guidanceWithAlt',
    conditional: 'guidanceConditional',
    unavailable: 'guidanceUnavailable',
  };
  const alt = t(entry.messageKey);
  return `${refusal} ${t(`be_shellPathPolicy.${sentences[entry.kind]}`, { alt })}`;
}

/**
 * Bundled flags such as `-rn` are matched by letters, long names by equality. A word whose value
 * is not known reads as empty and matches neither.
 */
const has = (argv: StaticArgv, letters: RegExp, ...names: string[]) =>
  argv.some((word) => letters.test(word ?? '') || names.some((name) => word === name));

/** What a command does with whole trees; nothing when it stays with the files that it names. */
export function recursiveReader(argv: StaticArgv): TraversalGuidance | undefined {
  switch (aliasedProgramName(argv[0] ?? '')) {
    case 'grep':
      return has(argv, /^-[A-Za-z]*[rR]/, '--recursive', '--dereference-recursive') ? 'search' : undefined;
    case 'rg':
    case 'ag':
    case 'ack':
      // These descend into folders without being asked, so no flag is needed.
      return 'search';
    case 'find':
    case 'fd':
      return 'find';
    case 'ls':
      // The capital alone counts, since `-r` merely reverses the order; digits are let through for
      // bundles such as `-1R`.
      return has(argv, /^-[A-Za-z\d]*R/, '--recursive') ? 'list' : undefined;
    case 'tree':
    case 'du':
      return 'list';
    case 'diff':
      return has(argv, /^-[A-Za-z]*r/, '--recursive') ? 'copy' : undefined;
    case 'cp':
    case 'scp':
      return has(argv, /^-[A-Za-z]*[rRa]/, '--recursive', '--archive') ? 'copy' : undefined;
    case 'rsync':
      // Capital `R` is left out, because for rsync it means relative names.
      return has(argv, /^-[A-Za-z]*[ra]/, '--recursive', '--archive') ? 'copy' : undefined;
    case 'tar':
      return has(argv, /^-?[A-Za-z]*[cru]/, '--create', '--append', '--update') ? 'archive' : undefined;
    case 'zip':
    case '7z':
      return 'archive';
    default:
      return undefined;
  }
}

/**
 * `folder` is absolute but spelled as the command reaches it, before links are followed.
 */
export interface SensitiveTraversal {
  guidance: TraversalGuidance;
  folder: string;
}

/** A command that walks a tree in which secrets lie. */
export function findSensitiveTraversal(
  argv: StaticArgv,
  cwd: string,
  canonicalize: (target: string) => string,
): SensitiveTraversal | undefined {
  const guidance = recursiveReader(argv);
  if (!guidance) return undefined;
  // Unknown words become empty strings instead of being dropped, so that the indexes of the slots
  // still fit `argv`.
  const known = argv.map((word) => word ?? '');
  const starts = commandPaths({ argv, known, slots: commandOperandSlots(known) })
    .filter(({ index, value }) => value !== undefined && !known[index]!.startsWith('-'))
    .map(({ value }) => value!);
  // Without a named start the walk begins in the working directory: `ls -R` in `/home/u` is judged
  // as `/home/u`. Links are followed for the judgement, so a harmless-looking link to a home
  // counts as that home. The first start that holds secrets is reported.
  const folder = (starts.length > 0 ? starts : ['.'])
    .map((start) => path.resolve(cwd, start))
    .find((start) => holdsSensitiveLocation(canonicalize(start)));
  return folder === undefined ? undefined : { guidance, folder };
}
