/**
 * Lists the keys that can be pressed, each name leading to the values a key event carries and,
 * where the key types something, its text.
 */
export interface Key {
  readonly key: string;
  readonly code: string;
  readonly keyCode: number;
  /** What it types. */
  readonly text?: string;
}

/**
 * Serves keys whose name, `key` and `code` are one word; Space differs in `key` and is written
 * out. Without text the property is absent, not undefined.
 */
const plain = (name: string, keyCode: number, text?: string): [string, Key] => [
  name,
  { key: name, code: name, keyCode, ...(text !== undefined && { text }) },
];

/** The keys that agents can press, by the names they know. */
export const KEYS: ReadonlyMap<string, Key> = new Map([
  plain('Enter', 13, '\r'),
  plain('Tab', 9),
  plain('Escape', 27),
  plain('Backspace', 8),
  plain('Delete', 46),
  ['Space', { key: ' ', code: 'Space', keyCode: 32, text: ' ' }],
  plain('ArrowUp', 38),
  plain('ArrowDown', 40),
  plain('ArrowLeft', 37),
  plain('ArrowRight', 39),
  plain('Home', 36),
  plain('End', 35),
  plain('PageUp', 33),
  plain('PageDown', 34),
]);
