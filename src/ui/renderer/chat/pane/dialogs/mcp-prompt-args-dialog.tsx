import { useState } from 'react';
import { displaySafeLabel, hasInvisibleOrReorderingChars } from '../../../../../shared/display-safe-text.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { Button } from '../../../kit/button.tsx';
import { Dialog, DialogContent } from '../../../kit/dialog.tsx';
import { Input, Label } from '../../../kit/form.tsx';
import type { McpPromptOffer } from '../../composer/slash-sources.ts';

const MAX_FIELDS = 16;
const MAX_NAME_CHARS = 64;
const MAX_VALUE_CHARS = 4096;
const shown = (text: string) => displaySafeLabel(text, 96);

type Argument = McpPromptOffer['arguments'][number];

/** The fields that can be shown, and whether all that the prompt needs is among them. */
function promptFields({ arguments: declared }: Pick<McpPromptOffer, 'arguments'>): {
  fields: readonly Argument[];
  isRunnable: boolean;
} {
  const fields: Argument[] = [];
  let isRunnable = true;
  for (const argument of declared) {
    const isNew = !fields.some(({ name }) => name === argument.name);
    if (isShowable(argument.name) && isNew && fields.length < MAX_FIELDS) fields.push(argument);
    else if (argument.required) isRunnable = false;
  }
  return { fields, isRunnable };
}

const isShowable = (name: string) =>
  name.trim() !== '' &&
  name.length <= MAX_NAME_CHARS &&
  !/\s{2}|[\n\r\t]/.test(name) &&
  !hasInvisibleOrReorderingChars(name);

interface McpPromptArgsDialogProps {
  prompt: McpPromptOffer | undefined;
  onCancel: () => void;
  onSubmit: (prompt: McpPromptOffer, args: Record<string, string>) => void;
}

export function McpPromptArgsDialog({ prompt, ...rest }: McpPromptArgsDialogProps) {
  // Another prompt starts with empty fields.
  return prompt ? <OpenDialog key={`${prompt.serverId} ${prompt.name}`} prompt={prompt} {...rest} /> : null;
}

function OpenDialog({ prompt, onCancel, onSubmit }: McpPromptArgsDialogProps & { prompt: McpPromptOffer }) {
  const { t } = useI18n();
  const [values, setValues] = useState<Readonly<Record<string, string>>>({});
  const { fields, isRunnable } = promptFields(prompt);
  const canSubmit = isRunnable && fields.every(({ name, required }) => !required || values[name]?.trim());
  const submit = () => {
    if (canSubmit) onSubmit(prompt, Object.fromEntries(Object.entries(values).filter(([, value]) => value !== '')));
  };
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && onCancel()}>
      <DialogContent
        size="medium"
        data-testid="mcp-prompt-args-dialog"
        title={t('app.mcpPromptArgsTitle', { name: shown(prompt.title || prompt.name) })}
        description={t('app.mcpPromptArgsDescription', { serverId: shown(prompt.serverId) })}
        footer={
          <>
            <Button size="sm" variant="outline" onClick={onCancel}>
              {t('app.mcpPromptArgsCancel')}
            </Button>
            <Button size="sm" data-testid="mcp-prompt-args-submit" disabled={!canSubmit} onClick={submit}>
              {t('app.mcpPromptArgsSubmit')}
            </Button>
          </>
        }
      >
        {!isRunnable && (
          <p role="alert" data-testid="mcp-prompt-args-unrunnable" className="text-ui">
            {t('app.mcpPromptArgsUnrunnable')}
          </p>
        )}
        <form
          className="flex flex-col gap-3"
          onSubmit={(event) => {
            event.preventDefault();
            submit();
          }}
        >
          {fields.map(({ name, required, description }) => (
            <div key={name} className="flex flex-col gap-1">
              <Label htmlFor={`mcp-prompt-arg-${name}`}>
                {shown(name)}
                <span className="text-meta font-normal text-muted-foreground">
                  {t(required ? 'app.mcpPromptArgsRequired' : 'app.mcpPromptArgsOptional')}
                </span>
              </Label>
              {description && <p className="text-meta text-muted-foreground">{displaySafeLabel(description, 240)}</p>}
              <Input
                id={`mcp-prompt-arg-${name}`}
                data-testid={`mcp-prompt-arg-input-${name}`}
                autoComplete="off"
                maxLength={MAX_VALUE_CHARS}
                disabled={!isRunnable}
                value={values[name] ?? ''}
                onChange={({ target }) => setValues({ ...values, [name]: target.value })}
              />
            </div>
          ))}
          <button type="submit" hidden aria-hidden="true" tabIndex={-1} />
        </form>
        <p className="text-meta text-muted-foreground">{t('app.mcpPromptArgsUntrusted')}</p>
      </DialogContent>
    </Dialog>
  );
}
