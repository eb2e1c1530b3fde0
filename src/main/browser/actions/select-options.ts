// The options of a drop-down list. An agent names one by its value, so lists in which that could mean two are refused.
import { BrowserActionError } from '../contracts.ts';
import { attributesOf, type DomNode } from './dom-node.ts';

export interface SelectOption {
  readonly value: string;
  readonly label: string;
  readonly disabled: boolean;
}

const MAX_OPTIONS = 200;

export function nativeSelectOptions(select: DomNode): readonly SelectOption[] {
  const own = attributesOf(select);
  // A list that takes several choices, or none at all, is refused before its options are read.
  if (select.nodeName !== 'SELECT' || own.has('multiple') || own.has('disabled'))
    throw new BrowserActionError('not-native-select', 'only an enabled native single select is supported');
  const options = (select.children ?? []).flatMap((child) => optionsIn(child, false));
  const isDistinct = (texts: string[]) => new Set(texts).size === texts.length;
  // Labels must differ as well as values: two options called "Same" are refused even with the
  // values 1 and 2. Disabled options count too, both here and towards the limit.
  const isClear =
    options.length > 0 &&
    options.length <= MAX_OPTIONS &&
    isDistinct(options.map(({ value }) => value)) &&
    isDistinct(options.map(({ label }) => label));
  if (isClear) return options;
  throw new BrowserActionError(
    'ambiguous-select',
    'the native select options are empty, ambiguous or exceed the limit',
  );
}

/**
 * Goes down through groups and passes their disabled state on, so an option in a disabled group is
 * disabled without saying so itself.
 */
function optionsIn(node: DomNode, isGroupDisabled: boolean): SelectOption[] {
  const attributes = attributesOf(node);
  const disabled = isGroupDisabled || attributes.has('disabled');
  if (node.nodeName !== 'OPTION') return (node.children ?? []).flatMap((child) => optionsIn(child, disabled));
  if (!node.backendNodeId) throw new BrowserActionError('bad-select', 'the select has an unreadable option');
  const text = normalize(textOf(node));
  // An empty value attribute is kept as the value, but an empty label gives way to the text. A
  // value from the attribute is not normalized.
  return [{ value: attributes.get('value') ?? text, label: normalize(attributes.get('label') || text), disabled }];
}

const TEXT_NODE = 3;
const textOf = ({ nodeType, nodeValue, children }: DomNode): string =>
  nodeType === TEXT_NODE ? (nodeValue ?? '') : (children ?? []).map(textOf).join('');
const normalize = (text: string) => text.replaceAll(/[\t\n\f\r ]+/g, ' ').trim();
