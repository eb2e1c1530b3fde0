import { type ReactNode, useId } from 'react';
import type { SystemSubagentModelRef } from '../../../../shared/models/llm-settings.ts';
import type { JudgeStage } from '../../../../shared/permission-judge-settings.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Input, Label, NativeSelect, NativeSelectOption, Textarea } from '../../kit/form.tsx';
import { Icon } from '../../kit/icon.tsx';
import { CompactionModelSelect } from '../llm/compaction-model-select.tsx';
import { type JudgeStageKind, kindOfStage, newJudgeStage } from './judge-draft.ts';

interface JudgeStageCardProps {
  position: number;
  stage: JudgeStage;
  models: readonly SystemSubagentModelRef[];
  onChange: (stage: JudgeStage) => void;
  onRemove: () => void;
}

const KINDS: readonly JudgeStageKind[] = ['model', 'program', 'service'];

export function JudgeStageCard({ position, stage, models, onChange, onRemove }: JudgeStageCardProps) {
  const { t } = useI18n();
  const ids = useId();
  const kind = kindOfStage(stage);
  const { id, external, escalateBelow, model } = stage;
  const heading = t('permissionsTab.judgeStage', { position });
  return (
    <li className="flex flex-col gap-3 rounded-card border border-border p-3">
      <div className="flex flex-wrap items-center gap-2">
        <NativeSelect
          aria-label={`${heading}: ${t('permissionsTab.judgeKind')}`}
          value={kind}
          onChange={({ target }) => onChange({ ...newJudgeStage(target.value as JudgeStageKind, []), id })}
        >
          {KINDS.map((each) => (
            <NativeSelectOption key={each} value={each}>
              {t(`permissionsTab.judgeKind.${each}`)}
            </NativeSelectOption>
          ))}
        </NativeSelect>
        <Input
          aria-label={`${heading}: ${t('permissionsTab.judgeStageName')}`}
          maxLength={64}
          spellCheck={false}
          className="min-w-32 flex-1"
          value={id}
          onChange={({ target }) => onChange({ ...stage, id: target.value })}
        />
        <Button
          variant="ghost"
          className="size-8! px-0!"
          aria-label={t('permissionsTab.judgeRemove', { name: id })}
          title={t('permissionsTab.judgeRemove', { name: id })}
          onClick={onRemove}
        >
          <Icon name="delete" />
        </Button>
      </div>
      {!external && (
        <CompactionModelSelect
          label={`${heading}: ${t('permissionsTab.judgeModel')}`}
          models={models}
          value={model ?? null}
          unsetLabel={t('permissionsTab.judgeStageModelUnset')}
          onChange={(picked) => {
            const { model: _model, ...rest } = stage;
            onChange(picked ? { ...rest, model: picked } : rest);
          }}
        />
      )}
      {external && 'command' in external && (
        <>
          <Field id={`${ids}-command`} label={t('permissionsTab.judgeCommand')}>
            <Textarea
              id={`${ids}-command`}
              spellCheck={false}
              rows={2}
              className="min-h-0! font-mono text-meta!"
              value={external.command.join('\n')}
              onChange={({ target }) =>
                onChange({ ...stage, external: { ...external, command: target.value.split('\n') } })
              }
            />
          </Field>
          <Field id={`${ids}-env`} label={t('permissionsTab.judgeEnv')}>
            <Input
              id={`${ids}-env`}
              spellCheck={false}
              className="font-mono text-meta!"
              value={external.env?.join(' ') ?? ''}
              onChange={({ target }) => onChange({ ...stage, external: { ...external, env: target.value.split(' ') } })}
            />
          </Field>
        </>
      )}
      {external && 'url' in external && (
        <Field id={`${ids}-url`} label={t('permissionsTab.judgeUrl')}>
          <Input
            id={`${ids}-url`}
            type="url"
            spellCheck={false}
            placeholder="https://"
            value={external.url}
            onChange={({ target }) => onChange({ ...stage, external: { url: target.value } })}
          />
        </Field>
      )}
      {external && (
        <Field id={`${ids}-escalate`} label={t('permissionsTab.judgeEscalate')}>
          <Input
            id={`${ids}-escalate`}
            type="number"
            min={0}
            max={100}
            step={1}
            className="w-24!"
            value={escalateBelow === undefined ? '' : Math.round(escalateBelow * 100)}
            onChange={({ target }) => {
              const { escalateBelow: _below, ...rest } = stage;
              onChange(target.value === '' ? rest : { ...rest, escalateBelow: target.valueAsNumber / 100 });
            }}
          />
        </Field>
      )}
    </li>
  );
}

const Field = ({ id, label, children }: { id: string; label: string; children: ReactNode }) => (
  <div className="flex flex-col gap-1.5">
    <Label htmlFor={id} className="font-normal text-muted-foreground">
      {label}
    </Label>
    {children}
  </div>
);
