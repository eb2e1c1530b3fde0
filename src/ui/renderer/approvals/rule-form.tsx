/*
 * Lets the user change a derived rule before it is saved: its pattern and how long it holds. Both
 * are local state seeded from the props, and submitting turns them into one rule for onSave. The
 * allow scopes and the denial share a single select, so the action follows from the entry picked.
 */
import { useId, useState } from 'react';
import type { ApprovalCardRule } from '../../../contract/types/permissions.ts';
import type { Translate } from '../../../i18n/runtime.ts';
import { useI18n } from '../i18n-provider.tsx';
import { Button } from '../kit/button.tsx';
import { Input, NativeSelect, NativeSelectOption } from '../kit/form.tsx';

interface RuleFormProps {
  pattern: string;
  /**
   * The scopes in which the rule may be allowed, in the order shown. The first is preselected, and
   * an empty list starts the form on the denial.
   */
  scopes: readonly ApprovalCardRule['scope'][];
  disabled: boolean;
  onSave: (rule: ApprovalCardRule) => void;
  onCancel: () => void;
}

/**
 * There is no default case, so a scope added to the type needs its own case here or its entry
 * would have no text.
 */
const scopeLabel = (scope: ApprovalCardRule['scope'], t: Translate) => {
  switch (scope) {
    case 'session':
      return t('toolApprovalDialog.allowSession');
    case 'project':
      return t('toolApprovalDialog.allowProject');
    case 'always':
      return t('toolApprovalDialog.allowEverywhere');
  }
};

/** The rule that would be saved, for the user to change. The host checks that it is about this very request. */
export function RuleForm({ pattern: derived, scopes, disabled, onSave, onCancel }: RuleFormProps) {
  const { t } = useI18n();
  // Gives each mounted form its own prefix, so that labels point to the right fields when several
  // forms are on the page.
  const id = useId();
  const [pattern, setPattern] = useState(derived);
  const [holds, setHolds] = useState<ApprovalCardRule['scope'] | 'deny'>(scopes[0] ?? 'deny');
  const isDenied = holds === 'deny';
  const save = () => {
    // Trimmed before the comparison, so blanks at the ends do not count as a change.
    const own = pattern.trim();
    // A denial has no choice of scope: it is saved for always.
    const rule = isDenied ? { action: 'deny', scope: 'always' } : { action: 'allow', scope: holds };
    // The pattern is sent only when it differs from the derived one. With "npm test" derived, "npm
    // test " sends no pattern while "npm *" does. The cast is needed because the spread loses
    // which action goes with which scope.
    onSave({ ...rule, ...(own !== derived && { pattern: own }) } as ApprovalCardRule);
  };
  return (
    <form
      className="flex flex-col gap-2 rounded-control border border-border p-2"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and reload the page. Saving hangs
        // on the submit event, so Enter in the pattern field works as well as the button.
        event.preventDefault();
        save();
      }}
    >
      <div className="grid grid-cols-[6rem_minmax(0,1fr)] items-center gap-2 @max-[38rem]:grid-cols-1">
        <label htmlFor={`${id}-rule`} className="text-ui text-muted-foreground">
          {t('toolApprovalDialog.ruleLabel')}
        </label>
        <Input
          id={`${id}-rule`}
          className="font-mono text-meta!"
          value={pattern}
          autoFocus
          spellCheck={false}
          onChange={(event) => setPattern(event.target.value)}
        />
        <label htmlFor={`${id}-scope`} className="text-ui text-muted-foreground">
          {t('toolApprovalDialog.ruleScope')}
        </label>
        <NativeSelect
          id={`${id}-scope`}
          value={holds}
          onChange={(event) => setHolds(event.target.value as typeof holds)}
        >
          {scopes.map((scope) => (
            <NativeSelectOption key={scope} value={scope}>
              {scopeLabel(scope, t)}
            </NativeSelectOption>
          ))}
          <NativeSelectOption value="deny">{t('toolApprovalDialog.denyAlways')}</NativeSelectOption>
        </NativeSelect>
      </div>
      {!isDenied && pattern.includes('*') && (
        <p className="text-meta text-muted-foreground">{t('toolApprovalDialog.wildcardRuleHint')}</p>
      )}
      <div className="flex justify-end gap-2">
        <Button size="sm" variant="ghost" onClick={onCancel}>
          {t('toolApprovalDialog.ruleCancel')}
        </Button>
        <Button size="sm" variant="outline" type="submit" disabled={disabled || pattern.trim() === ''}>
          {isDenied ? t('toolApprovalDialog.ruleSaveDeny') : t('toolApprovalDialog.ruleSaveAllow')}
        </Button>
      </div>
    </form>
  );
}
