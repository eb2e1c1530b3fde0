import { useState } from 'react';
import { displaySafeLabel } from '../../../../shared/display-safe-text.ts';
import { isTemplateVariableName, TEMPLATE_VARIABLE_LIMITS } from '../../../../shared/template-variable.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Dialog, DialogContent } from '../../kit/dialog.tsx';
import { Input, Label } from '../../kit/form.tsx';
import type { ResourceTemplateTarget } from './mention-items.ts';

const MAX_SHOWN_CHARS = 96;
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
  const names = [...new Set(pending.variables)].filter(isTemplateVariableName).slice(0, TEMPLATE_VARIABLE_LIMITS.count);
  const canSubmit = names.length > 0 && names.every((name) => values[name]?.trim());
  const submit = () => {
    if (canSubmit) onSubmit(Object.fromEntries(names.map((name) => [name, values[name]!])));
  };
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && onCancel()}>
      <DialogContent
        size="medium"
        data-testid="mcp-resource-template-dialog"
        title={t('app.mcpResourceTemplateTitle', { name: shown(pending.label) })}
        description={t('app.mcpResourceTemplateDescription', { serverId: shown(pending.serverId) })}
        footer={
          <>
            <Button size="sm" variant="outline" data-testid="mcp-resource-template-cancel" onClick={onCancel}>
              {t('app.mcpResourceTemplateCancel')}
            </Button>
            <Button size="sm" data-testid="mcp-resource-template-submit" disabled={!canSubmit} onClick={submit}>
              {t('app.mcpResourceTemplateSubmit')}
            </Button>
          </>
        }
      >
        {names.length === 0 && (
          <p role="alert" data-testid="mcp-resource-template-unrunnable" className="text-ui">
            {t('app.mcpResourceTemplateUnrunnable')}
          </p>
        )}
        <form
          className="flex flex-col gap-3"
          onSubmit={(event) => {
            event.preventDefault();
            submit();
          }}
        >
          {names.map((name) => (
            <div key={name} className="flex flex-col gap-1">
              <Label htmlFor={`mcp-resource-template-var-${name}`}>
                {shown(name)}
                <span className="text-meta font-normal text-muted-foreground">
                  {t('app.mcpResourceTemplateRequired')}
                </span>
              </Label>
              <Input
                id={`mcp-resource-template-var-${name}`}
                data-testid={`mcp-resource-template-input-${name}`}
                autoComplete="off"
                maxLength={TEMPLATE_VARIABLE_LIMITS.valueChars}
                value={values[name] ?? ''}
                onChange={({ target }) => setValues({ ...values, [name]: target.value })}
              />
            </div>
          ))}
          <button type="submit" hidden aria-hidden="true" tabIndex={-1} />
        </form>
        <p className="text-meta text-muted-foreground">{t('app.mcpResourceTemplateUntrusted')}</p>
      </DialogContent>
    </Dialog>
  );
}
