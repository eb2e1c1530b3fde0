/** The name becomes part of what the system's certificate tools are asked for, so it holds no control characters. */
export function normalizeCorpCaCommonName(value: unknown): string | null {
  const name = typeof value === 'string' ? value.trim() : '';
  // oxlint-disable-next-line no-control-regex
  return name.length >= 1 && name.length <= 256 && !/[\x00-\x1f\x7f]/.test(name) ? name : null;
}
