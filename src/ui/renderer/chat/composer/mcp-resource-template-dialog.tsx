/*
 * Asks for the values of a template's variables and hands them back as a record keyed by variable
 * name. The outer component shows nothing without a pending template and otherwise mounts an inner
 * one that holds what has been typed. The drawing is left to ServerFieldsDialog, which gets the
 * fields, the values and the callbacks.
 */
import { useState } from 'react';
import { displaySafeLabel } from '../../../../shared/display-safe-text.ts';
import { isTemplateVariableName, TEMPLATE_VARIABLE_LIMITS } from '../../../../shared/template-variable.ts';
import { useI18n } from '../../i18n-provider.tsx';
import type { ResourceTemplateTarget } from './mention-items.ts';
import { ServerFieldsDialog } from './server-fields-dialog.tsx';

const MAX_SHOWN_CHARS = 96;
/**
 * For display only: the record is built from the names as they were declared.
 */
const shown = (text: string) => displaySafeLabel(text, MAX_SHOWN_CHARS);

export interface McpResourceTemplateDialogProps {
  pending: ResourceTemplateTarget | undefined;
  onCancel: () => void;
  onSubmit: (values: Record<string, string>) => void;
}

export function McpResourceTemplateDialog({ pending, onCancel, onSubmit }: McpResourceTemplateDialogProps) {
  if (!pending) return null;
  const key = `${pending.serverId} ${pending.uriTemplate}`; // another template starts with empty values
  return <OpenDialog key={key} {...{ pending, onCancel, onSubmit }} />;
}

function OpenDialog({
  pending,
  onCancel,
  onSubmit,
}: McpResourceTemplateDialogProps & { pending: ResourceTemplateTarget }) {
  const { t } = useI18n();
  const [values, setValues] = useState<Readonly<Record<string, string>>>({});
  // A repeated variable gets one field, since the name is both its key and its place in the
  // values: id, id, lang gives two fields. The cap comes last, so rejected names take up no place.
  const names = [...new Set(pending.variables)].filter(isTemplateVariableName).slice(0, TEMPLATE_VARIABLE_LIMITS.count);
  // The length is checked because every() is true for an empty list. A value of spaces alone
  // counts as missing.
  const canSubmit = names.length > 0 && names.every((name) => Boolean(values[name]?.trim()));
  const submit = () => {
    // Enter in the form gets here even while the button is disabled, so the condition is checked
    // again. Values go out untrimmed.
    if (canSubmit) onSubmit(Object.fromEntries(names.map((name) => [name, values[name]!])));
  };
  return (
    <ServerFieldsDialog
      texts="app.mcpResourceTemplate"
      testId="mcp-resource-template"
      fieldTestId="mcp-resource-template-input"
      title={t('app.mcpResourceTemplateTitle', { name: shown(pending.label) })}
      description={t('app.mcpResourceTemplateDescription', { serverId: shown(pending.serverId) })}
      fields={names.map((name) => ({ name, label: shown(name), note: t('app.mcpResourceTemplateRequired') }))}
      maxValueChars={TEMPLATE_VARIABLE_LIMITS.valueChars}
      isRunnable={names.length > 0}
      onChange={setValues}
      onSubmit={submit}
      {...{ canSubmit, values, onCancel }}
    />
  );
}
