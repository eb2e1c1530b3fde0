import { t } from '../../../i18n/runtime.ts';
import { neutralizeFenceClose, neutralizeFenceOpen } from '../../../shared/fence-text.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { estimateTokens } from '../../../shared/models/token-estimate.ts';
import { isUnicodeBoundary } from '../../../shared/text-window.ts';
import { FENCED_OUTPUT_CAP, PAGE_STRING_CAP } from '../tabs/tool-names.ts';

// All that a web page can have written reaches a model between these tags, after a notice that it is data. First comes a
// line of JSON, in which no single text of the page can take much room, then the page's own text if there is one.

const TAG = 'browser-content';
const MAX_DEPTH = 20;
/** For the note that something is missing. */
const RESERVED_CHARS = 20;
/** Well below what the history still shows a model whole. */
const MAX_READ_TOKENS = 1_600;

interface Cut {
  truncated: boolean;
}

export function fenceBrowserContent(value: unknown, text?: string): string {
  const before = `<${TAG} trust="untrusted-web-data">\n${t('be_browserTools.untrusted')}\n`;
  const after = `\n</${TAG}>`;
  const separator = text === undefined ? '' : '\n';
  const room = FENCED_OUTPUT_CAP - before.length - after.length - separator.length;
  const cut: Cut = { truncated: false };
  const fields = isRecord(value) ? value : { result: value };
  let header = boundedJson(fields, room - RESERVED_CHARS, cut) ?? '{}';
  let body = neutralize((text ?? '').slice(0, FENCED_OUTPUT_CAP));
  if ((text ?? '').length > FENCED_OUTPUT_CAP || body.length > room - header.length) cut.truncated = true;
  if (cut.truncated) header = JSON.stringify({ ...(JSON.parse(header) as object), truncated: true });
  body = body.slice(0, Math.max(0, room - header.length));
  return before + header + separator + body + after;
}

/** A text to read: as much of it as reaches the model in one piece. */
export function fenceBrowserReadContent(value: object, text: string): string {
  const candidate = (length: number): string => {
    if (length >= text.length) return fenceBrowserContent(value, text);
    const end = isUnicodeBoundary(text, length) ? length : length - 1;
    return fenceBrowserContent({ ...value, truncated: true }, `${text.slice(0, end)}\n[truncated]`);
  };
  const fits = (fence: string) =>
    estimateTokens(fence) <= MAX_READ_TOKENS && estimateTokens(JSON.stringify(fence)) <= MAX_READ_TOKENS;
  const whole = candidate(text.length);
  if (fits(whole)) return whole;
  let low = 0;
  let high = Math.min(text.length, FENCED_OUTPUT_CAP);
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (fits(candidate(middle))) low = middle;
    else high = middle - 1;
  }
  return candidate(low);
}

const neutralize = (text: string): string => neutralizeFenceOpen(neutralizeFenceClose(text, TAG), TAG);

function pageString(text: string, cut: Cut): string {
  const safe = neutralize(text.slice(0, PAGE_STRING_CAP));
  if (text.length <= PAGE_STRING_CAP && safe.length <= PAGE_STRING_CAP) return safe;
  cut.truncated = true;
  return `${safe.slice(0, PAGE_STRING_CAP - 1)}…`;
}

/** The value as JSON, without the members that do not fit any more. Nothing when not even its beginning does. */
function boundedJson(value: unknown, room: number, cut: Cut, depth = 0): string | undefined {
  if (depth > MAX_DEPTH) {
    cut.truncated = true;
    return room >= 4 ? 'null' : undefined;
  }
  if (typeof value !== 'object' || value === null) {
    const json = JSON.stringify(typeof value === 'string' ? pageString(value, cut) : value) ?? 'null';
    return json.length <= room ? json : undefined;
  }
  if (room < 2) return undefined;
  const isList = Array.isArray(value);
  const members: string[] = [];
  let size = 2;
  for (const [key, member] of Object.entries(value)) {
    const comma = members.length > 0 ? 1 : 0;
    const prefix = isList ? '' : `${JSON.stringify(pageString(key, cut))}:`;
    const json = boundedJson(member, room - size - comma - prefix.length, cut, depth + 1);
    if (json === undefined) {
      cut.truncated = true;
      break;
    }
    members.push(prefix + json);
    size += comma + prefix.length + json.length;
  }
  return isList ? `[${members.join(',')}]` : `{${members.join(',')}}`;
}
