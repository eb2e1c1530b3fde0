/*
 * Collects the arguments of a prompt that an MCP server declares. The declared arguments are first
 * narrowed to those that can be shown, which also settles whether the prompt can run at all. The
 * dialog then keeps the typed values by argument name and hands them over once the required ones
 * are filled.
 */
import { useState } from 'react';
import { displaySafeLabel, hasInvisibleOrReorderingChars } from '../../../../../shared/display-safe-text.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { ServerFieldsDialog } from '../../composer/server-fields-dialog.tsx';
import type { McpPromptOffer } from '../../composer/slash-sources.ts';

const MAX_FIELDS = 16;
const MAX_NAME_CHARS = 64;
const MAX_VALUE_CHARS = 4096;
/**
 * For display alone; the values stay filed under the unchanged name.
 */
const shown = (text: string) => displaySafeLabel(text, 96);

type Argument = McpPromptOffer['arguments'][number];

/** The fields that can be shown, and whether all that the prompt needs is among them. */
function promptFields({ arguments: declared }: Pick<McpPromptOffer, 'arguments'>): {
  fields: readonly Argument[];
  isRunnable: boolean;
} {
  // An argument is dropped if its name cannot be shown, repeats an earlier one or comes after 16
  // accepted fields. Dropping an optional one does no harm, but a dropped required one makes the
  // prompt impossible to run: a 17th argument blocks it only when required.
  const fields: Argument[] = [];
  let isRunnable = true;
  for (const argument of declared) {
    const isNew = !fields.some(({ name }) => name === argument.name);
    if (isShowable(argument.name) && isNew && fields.length < MAX_FIELDS) fields.push(argument);
    else if (argument.required) isRunnable = false;
  }
  return { fields, isRunnable };
}

/**
 * A bad name is refused and not repaired, because it is also the key under which the value is
 * sent. Two white-space characters in a row are refused as well.
 */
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
  // A required value needs more than white space, though the value itself is sent untrimmed.
  const canSubmit = isRunnable && fields.every(({ name, required }) => !required || Boolean(values[name]?.trim()));
  const submit = () => {
    // The check is repeated here, so the dialog cannot submit too early by another route. Cleared
    // fields are left out, as if they had never been touched.
    if (canSubmit) onSubmit(prompt, Object.fromEntries(Object.entries(values).filter(([, value]) => value !== '')));
  };
  return (
    <ServerFieldsDialog
      texts="app.mcpPromptArgs"
      testId="mcp-prompt-args"
      fieldTestId="mcp-prompt-arg-input"
      title={t('app.mcpPromptArgsTitle', { name: shown(prompt.title || prompt.name) })}
      description={t('app.mcpPromptArgsDescription', { serverId: shown(prompt.serverId) })}
      fields={fields.map(({ name, required, description }) => ({
        name,
        label: shown(name),
        note: t(required ? 'app.mcpPromptArgsRequired' : 'app.mcpPromptArgsOptional'),
        description: description && displaySafeLabel(description, 240),
      }))}
      maxValueChars={MAX_VALUE_CHARS}
      onChange={setValues}
      onSubmit={submit}
      {...{ isRunnable, canSubmit, values, onCancel }}
    />
  );
}
