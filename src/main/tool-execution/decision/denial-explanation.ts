import { t } from '../../../i18n/runtime.ts';

// A model that only hears "denied" tries the same thing in other words. It is told what was refused, whether another
// attempt can help, and what to do instead.
const SHOWN_DIRECTORIES = 5;

export interface JudgedDenial {
  readonly rule: string;
  readonly operand?: string;
  readonly retry?: 'never' | 'needs-grant';
  readonly filesystemRootReference?: boolean;
  readonly alternative?: 'restructure-command' | 'path-never-readable';
  readonly allowedDirectories: readonly string[];
  /** Only writes are bound to the allowed folders. */
  readonly readsUnfenced?: boolean;
}

export function explainDenial(denial: JudgedDenial): string {
  const { rule, operand, retry, filesystemRootReference } = denial;
  const sentences = [
    operand === undefined
      ? t('be_executor.denialJudgedRule', { rule })
      : t('be_executor.denialJudgedOperand', { operand, rule }),
    t(retry === 'never' ? 'be_executor.denialRetryNever' : 'be_executor.denialRetryNeedsGrant'),
    ...(filesystemRootReference ? [t('be_executor.denialFilesystemRoot')] : []),
    ...whatElse(denial),
  ];
  return sentences.map((sentence) => ` ${sentence}`).join('');
}

function whatElse({ alternative, allowedDirectories, readsUnfenced }: JudgedDenial): string[] {
  if (alternative === 'restructure-command') return [t('be_executor.denialRestructureCommand')];
  if (alternative === 'path-never-readable') return [t('be_executor.denialSensitivePathPermanent')];
  const more = allowedDirectories.length - SHOWN_DIRECTORIES;
  const directories = allowedDirectories.slice(0, SHOWN_DIRECTORIES).join(', ') + (more > 0 ? `, …(+${more})` : '');
  return [
    allowedDirectories.length === 0
      ? t('be_executor.denialNoAllowedDirectories')
      : t('be_executor.denialAllowedDirectories', { directories }),
    ...(readsUnfenced ? [t('be_executor.denialReadsNotConfined')] : []),
  ];
}
