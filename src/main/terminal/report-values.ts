// Shells write the values of their reports with some characters as "%XX".

/** Reads whatever can be read: a folder's name may hold any bytes. */
export function decodeReportValue(value: string): string {
  const bytes: Buffer[] = [];
  let start = 0;
  for (const { index, 1: hex } of value.matchAll(/%([\da-f]{2})/gi)) {
    bytes.push(Buffer.from(value.slice(start, index)), Buffer.from(hex!, 'hex'));
    start = index + 3;
  }
  return Buffer.concat([...bytes, Buffer.from(value.slice(start))]).toString('utf8');
}

/** Nothing unless the value is written without fault: what is typed for an agent is compared with it. */
export function decodeStrictReportValue(value: string): string | undefined {
  if (value.match(/\p{Cc}/gu)?.some((char) => char <= '\x7f')) return undefined;
  try {
    return decodeURIComponent(value);
  } catch {
    return undefined;
  }
}
