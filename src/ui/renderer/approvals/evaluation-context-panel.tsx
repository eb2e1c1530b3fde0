/*
 * Draws the context in which a permission was judged as a folded list of labelled rows. The
 * context is first flattened into pairs of label and text, and each pair then becomes one row;
 * without a context, a warning takes the place of the whole list. No state is held here, since the
 * native details element does the folding.
 */
import type { ApprovalCard } from '../../../shared/approval.ts';
import { useI18n } from '../i18n-provider.tsx';
import { Icon } from '../kit/icon.tsx';
import { ApprovalRow } from './approval-row.tsx';

const NONE = '(none)';
/**
 * Joining an empty list gives an empty string, which falls through to NONE, so a row reads
 * sensitive=(none) and does not break off after the equals sign.
 */
const joined = (values: readonly string[]) => values.join(', ') || NONE;

/** For who wants to know from what the judgement was made. */
export function PermissionEvaluationContextPanel({ context }: { context: ApprovalCard['evaluationContext'] }) {
  const { t } = useI18n();
  // The missing context is told to the user instead of leaving a gap. The translation hook must
  // stay above this return.
  if (!context) {
    return (
      <p
        data-testid="permission-evaluation-context-missing"
        className="flex items-center gap-2 rounded-control border border-warning/25 bg-warning/8 px-2 py-1.5 text-ui"
      >
        <Icon name="warning" className="text-warning" />
        {t('permissionEvaluationContextPanel.missingPayload')}
      </p>
    );
  }
  // Keyed by plain string so that a category without an entry can be looked up as well; the source
  // row then shows the raw category.
  const categories: Record<string, string> = {
    read: t('permissionEvaluationContextPanel.categoryRead'),
    write: t('permissionEvaluationContextPanel.categoryWrite'),
    network: t('permissionEvaluationContextPanel.categoryNetwork'),
    shell: t('permissionEvaluationContextPanel.categoryShell'),
    meta: t('permissionEvaluationContextPanel.categoryMeta'),
  };
  const { policyMode, headless, version, source, category, trustOrigin, executionCwd } = context;
  const { allowedDirectories, targetFilePaths, reviewerFrameworkVersion, pathFields, sensitivePathsAdjacent } = context;
  // The labels also serve as React keys below, so no two rows may share a translated label. Paths
  // are put one to a line, and an empty list falls through to its own placeholder text.
  const rows: [label: string, value: string][] = [
    [
      t('permissionEvaluationContextPanel.labelPolicy'),
      [policyMode, headless ? 'headless' : 'foreground', version].join(' · '),
    ],
    [
      t('permissionEvaluationContextPanel.labelSource'),
      [source, categories[category] ?? category, trustOrigin].join(' · '),
    ],
    [t('permissionEvaluationContextPanel.labelWorkingDir'), executionCwd],
    [
      t('permissionEvaluationContextPanel.labelAllowedPaths'),
      allowedDirectories.join('\n') || t('permissionEvaluationContextPanel.emptyAllowedPaths'),
    ],
    [
      t('permissionEvaluationContextPanel.labelTargetPaths'),
      targetFilePaths.join('\n') || t('permissionEvaluationContextPanel.emptyTargetPaths'),
    ],
    [
      t('permissionEvaluationContextPanel.labelReviewerInput'),
      [
        `framework=${reviewerFrameworkVersion}`,
        `pathFields=${joined(pathFields)}`,
        `sensitive=${joined(sensitivePathsAdjacent)}`,
      ].join('\n'),
    ],
  ];
  return (
    <details data-testid="permission-evaluation-context" className="group text-ui">
      <summary className="flex cursor-pointer list-none items-center gap-1 rounded-control text-muted-foreground hover:text-foreground">
        <Icon name="chevronRight" className="transition-transform group-open:rotate-90" />
        {t('permissionEvaluationContextPanel.title')}
      </summary>
      <dl className="flex flex-col gap-1.5 pt-2">
        {rows.map(([label, value]) => (
          <ApprovalRow key={label} label={label} value={value} />
        ))}
      </dl>
    </details>
  );
}
