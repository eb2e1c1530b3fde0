/*
 * Reads a form or an address out of a request's arguments, holds the user's picks in React state
 * and draws them. The hook seeds the values from the schema's defaults; the view writes back
 * through setValue, and completeness is worked out anew on the next render. Fields with options
 * become a select and booleans a checkbox, while other kinds are shown read-only, so their value
 * can only come from a default.
 */
import { useState } from 'react';
import type { ApprovalCard } from '../../../shared/approval.ts';
import {
  type ElicitationField,
  fitsElicitationField,
  readElicitationSchema,
} from '../../../shared/elicitation-schema.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { useI18n } from '../i18n-provider.tsx';
import { Checkbox, Label, NativeSelect, NativeSelectOption } from '../kit/form.tsx';

// What a server asks the user for. It is chosen, never typed: nobody is to be talked into writing a secret here.

type Values = Readonly<Record<string, unknown>>;

export interface Elicitation {
  readonly message: string;
  readonly address?: string;
  readonly fields: readonly ElicitationField[];
  /**
   * True when a schema was given but could not be read; fields is then empty and isComplete false.
   */
  readonly isUnsupported: boolean;
  readonly values: Values;
  /**
   * Also true for a request that only leads to an address, because a check over an empty list of
   * fields holds.
   */
  readonly isComplete: boolean;
  readonly setValue: (name: string, value: unknown) => void;
  /** Absent for a request that only leads to an address. */
  readonly content?: Values;
}

export function useElicitation({ args, category }: ApprovalCard): Elicitation | undefined {
  const hasForm = isRecord(args['requestedSchema']);
  // A request without a schema gets an empty list, since undefined is kept for a schema that
  // cannot be read.
  const fields = hasForm ? readElicitationSchema(args['requestedSchema']) : [];
  // A boolean without a default starts as false, so an untouched checkbox still has a value to
  // send. Other fields without a default stay out of the object: a boolean a and a text b, neither
  // with a default, start as { a: false }. The initializer runs once per mount.
  const [values, setValues] = useState<Values>(() =>
    Object.fromEntries(
      (fields ?? []).flatMap(({ name, kind, defaultValue = kind === 'boolean' ? false : undefined }) =>
        defaultValue === undefined ? [] : [[name, defaultValue]],
      ),
    ),
  );
  const address = typeof args['url'] === 'string' ? args['url'] : undefined;
  // This return has to come after useState, because hooks must run in the same order on each
  // render. An agent action counts as an elicitation when it carries a schema record or an
  // elicitationId.
  if (category !== 'agent-action' || (!hasForm && !('elicitationId' in args))) return undefined;
  return {
    message: typeof args['message'] === 'string' ? args['message'] : '',
    ...(address !== undefined && { address }),
    fields: fields ?? [],
    isUnsupported: fields === undefined,
    values,
    isComplete: fields?.every((field) => fitsElicitationField(field, values[field.name])) === true,
    // Builds on the latest state and not on the rendered values, so two changes in one batch both
    // survive.
    setValue: (name, value) => setValues((before) => ({ ...before, [name]: value })),
    ...(hasForm && { content: values }),
  };
}

export function ElicitationFields({ elicitation, disabled }: { elicitation: Elicitation; disabled: boolean }) {
  const { t } = useI18n();
  const { message, address, fields, isUnsupported, values, setValue } = elicitation;
  return (
    <div className="flex flex-col gap-3 text-ui">
      <p className="text-read whitespace-pre-wrap">{message}</p>
      {address !== undefined && (
        <div>
          <p className="text-muted-foreground">{t('toolApprovalDialog.inputAddress')}</p>
          <p className="font-mono text-meta wrap-anywhere">{address}</p>
          <p>{t('toolApprovalDialog.inputAddressHint')}</p>
        </div>
      )}
      {isUnsupported && <p role="alert">{t('toolApprovalDialog.unsupportedInput')}</p>}
      {fields.map((field) => (
        <FieldView
          key={field.name}
          field={field}
          value={values[field.name]}
          disabled={disabled}
          onChange={(value) => setValue(field.name, value)}
        />
      ))}
    </div>
  );
}

interface FieldViewProps {
  field: ElicitationField;
  value: unknown;
  disabled: boolean;
  onChange: (value: unknown) => void;
}

function FieldView({ field, value, disabled, onChange }: FieldViewProps) {
  const { name, label, required, description } = field;
  const id = `mcp-elicitation-${name}`;
  return (
    <div className="flex flex-col gap-1">
      <Label htmlFor={id}>
        {label}
        {required && ' *'}
      </Label>
      <FieldControl {...{ field, value, disabled, onChange, id }} />
      {description && <p className="text-meta text-muted-foreground">{description}</p>}
    </div>
  );
}

function FieldControl({ field, value, disabled, onChange, id }: FieldViewProps & { id: string }) {
  const { t } = useI18n();
  const { name, kind, enumOptions } = field;
  // Only a value that is present and does not fit is marked invalid. A field still without a value
  // is not marked, though it can keep isComplete false.
  const shared = {
    id,
    'data-testid': `mcp-elicitation-field-${name}`,
    ...(value !== undefined && !fitsElicitationField(field, value) && { 'aria-invalid': true }),
  };
  // Options are tested before the kind, so a boolean with options is drawn as a select too. The
  // select works with option keys and maps the picked key back to its value; a key that matches no
  // option reports undefined, which clears the field.
  if (enumOptions) {
    const chosen = enumOptions.find((option) => option.value === value);
    return (
      <NativeSelect
        {...shared}
        disabled={disabled}
        value={chosen?.key ?? ''}
        onChange={({ target }) => onChange(enumOptions.find(({ key }) => key === target.value)?.value)}
      >
        <NativeSelectOption value="">{t('toolApprovalDialog.selectValue')}</NativeSelectOption>
        {enumOptions.map((option) => (
          <NativeSelectOption key={option.key} value={option.key}>
            {option.label}
          </NativeSelectOption>
        ))}
      </NativeSelect>
    );
  }
  if (kind === 'boolean') {
    return (
      <span className="flex items-center gap-2">
        <Checkbox
          {...shared}
          disabled={disabled}
          checked={value === true}
          onCheckedChange={(isChecked) => onChange(isChecked === true)}
        />
        {t('toolApprovalDialog.trueValue')}
      </span>
    );
  }
  // A number becomes text first, so 0 is shown as "0" and not taken for empty. A missing value, an
  // empty string or a value of another type gets the placeholder.
  const text = typeof value === 'number' ? String(value) : value;
  const isGiven = typeof text === 'string' && text !== '';
  return (
    <output {...shared} data-readonly="true" className="rounded-control border border-border bg-code-bg px-2 py-1.5">
      {isGiven ? (
        <code className="font-mono text-meta wrap-anywhere">{text}</code>
      ) : (
        <span className="text-muted-foreground">{t('toolApprovalDialog.noTypedValueProvided')}</span>
      )}
    </output>
  );
}
