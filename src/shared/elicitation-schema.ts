/*
 * Turns an untrusted schema into a flat list of fields and checks answers against that list.
 * Reading is all or nothing: fieldOf returns undefined for a field it can't accept, and one such
 * field makes readElicitationSchema give up the whole form. The same isOfKind test judges the
 * choices while reading and the values while answering, so a choice that was accepted can also be
 * given as an answer of its kind.
 */
import { isRecord } from './is-record.ts';

// The form in which a server asks the user for something. Host and window read it by the same rules: what one of them
// doesn't understand is not asked at all.

export type ElicitationKind = 'string' | 'number' | 'integer' | 'boolean';
export type ElicitationValue = string | number | boolean;

export interface ElicitationField {
  readonly name: string;
  readonly label: string;
  readonly description?: string;
  readonly kind: ElicitationKind;
  readonly required: boolean;
  /**
   * Carried over as the schema has it, hence unknown; reading the form does not compare it with
   * the kind.
   */
  readonly defaultValue?: unknown;
  /** The key is the place in the list, so that values of any kind can be told apart. */
  readonly enumOptions?: readonly { readonly key: string; readonly label: string; readonly value: ElicitationValue }[];
}

const MAX_FIELDS = 12;
const MAX_TEXT = 500;
const NAME = /^[A-Za-z_][\w.-]{0,63}$/;
const KINDS: readonly unknown[] = ['string', 'number', 'integer', 'boolean'] satisfies ElicitationKind[];

/** Nothing for a form of another kind. */
export function readElicitationSchema(schema: unknown): readonly ElicitationField[] | undefined {
  if (!isRecord(schema) || schema.type !== 'object' || !isRecord(schema.properties)) return undefined;
  const { properties, required = [] } = schema;
  const names = Object.keys(properties);
  // Looks among the form's own keys, so an inherited name such as toString does not count as a
  // field.
  const isNamed = (name: unknown) => typeof name === 'string' && names.includes(name);
  if (names.length > MAX_FIELDS || !Array.isArray(required) || !required.every(isNamed)) return undefined;
  const fields = names.map((name) => fieldOf(name, properties[name], required.includes(name)));
  return fields.every((field) => field !== undefined) ? fields : undefined;
}

function fieldOf(name: string, property: unknown, required: boolean): ElicitationField | undefined {
  if (!NAME.test(name) || !isRecord(property)) return undefined;
  // A list of choices without a type is taken as text, so enum ['S', 'M'] works and enum [1, 2]
  // needs its type stated. With neither, type stays undefined and the field is refused.
  const { enum: values, enumNames, type = values === undefined ? undefined : 'string', title, description } = property;
  if (!KINDS.includes(type) || (values !== undefined && !isListOf(values, type as ElicitationKind))) return undefined;
  const text = textOf(description);
  // Optional parts are spread in only when present, so an absent one leaves no key behind. A
  // choice without a usable entry in enumNames shows its value as label.
  return {
    name,
    label: textOf(title) ?? name,
    ...(text !== undefined && { description: text }),
    kind: type as ElicitationKind,
    required,
    ...(property.default !== undefined && { defaultValue: property.default }),
    ...(values !== undefined && {
      enumOptions: (values as ElicitationValue[]).map((value, index) => ({
        key: String(index),
        label: textOf(Array.isArray(enumNames) ? enumNames[index] : undefined) ?? String(value),
        value,
      })),
    }),
  };
}

/**
 * Blank text counts as absent, which lets the callers fall back with ??.
 */
const textOf = (value: unknown) =>
  typeof value === 'string' && value.trim() !== '' ? value.trim().slice(0, MAX_TEXT) : undefined;

/**
 * An empty list is refused, since no answer could ever fit it.
 */
const isListOf = (values: unknown, kind: ElicitationKind): boolean =>
  Array.isArray(values) && values.length > 0 && values.every((value) => isOfKind(value, kind));

function isOfKind(value: unknown, kind: ElicitationKind): value is ElicitationValue {
  // Handled first because typeof never says integer. 5 passes; 2.5, '5' and 2 ** 53 do not.
  if (kind === 'integer') return Number.isSafeInteger(value);
  // typeof also says number for NaN and Infinity, so those are ruled out separately.
  return typeof value === kind && (kind !== 'number' || Number.isFinite(value));
}

export function fitsElicitationField({ kind, enumOptions, required }: ElicitationField, value: unknown): boolean {
  // An empty text means unanswered whatever the kind, so it passes for an optional field and fails
  // for a required one.
  if (value === undefined || value === '') return !required;
  // Choices are compared strictly, so '1' does not fit a choice of 1; a field without choices
  // takes any value of its kind.
  return isOfKind(value, kind) && (enumOptions?.some((option) => option.value === value) ?? true);
}

/** One value for each field, and none for what nobody asked. */
export const fitsElicitationFields = (
  fields: readonly ElicitationField[],
  content: Readonly<Record<string, unknown>>,
): boolean =>
  Object.keys(content).every((name) => fields.some((field) => field.name === name)) &&
  fields.every((field) => fitsElicitationField(field, content[field.name]));
