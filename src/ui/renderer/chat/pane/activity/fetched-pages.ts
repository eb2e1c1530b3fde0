import type { ToolRow, TranscriptEntries } from '../../../../../shared/transcript-entries.ts';

export interface UrlRecord {
  url: string;
  toolUseId: string;
  origin: 'argument' | 'result';
  status: ToolRow['status'];
}

const MAX_RESULT_URLS = 5;

export const isWebTool = (name: string): boolean => /^(?:web_|browser_)/.test(name);

const urlsIn = (text: string): string[] =>
  [...text.matchAll(/https?:\/\/[^\s"'<>`\\]+/g)].map(([url]) => url.replace(/[).,;:!?\]}]+$/, ''));

/**
 * The pages that the agent went to, the latest first. A result may link to any number of pages that nobody opened, so only
 * the latest few of those are kept.
 */
export function urlRecordsOfEntries(entries: TranscriptEntries): UrlRecord[] {
  const records = new Map<string, UrlRecord>(); // in the order in which each was met last
  for (const entry of entries) {
    if (entry.kind !== 'tool_group') continue;
    for (const tool of entry.tools) {
      if (!isWebTool(tool.name)) continue;
      const asked = new Set(urlsIn(JSON.stringify(tool.input ?? '')));
      const found = new Set(urlsIn(tool.result ?? '').filter((url) => !asked.has(url)));
      for (const url of asked) note(records, { ...idOf(tool), url, origin: 'argument' });
      for (const url of found) note(records, { ...idOf(tool), url, origin: 'result' });
    }
  }
  let shownResults = 0;
  return [...records.values()]
    .toReversed()
    .filter(({ origin }) => origin === 'argument' || ++shownResults <= MAX_RESULT_URLS);
}

const idOf = ({ toolUseId, status }: ToolRow) => ({ toolUseId, status });

function note(records: Map<string, UrlRecord>, record: UrlRecord): void {
  const known = records.get(record.url);
  records.delete(record.url);
  records.set(record.url, known?.origin === 'argument' && record.origin === 'result' ? known : record);
}

/** Without what every address has. */
export function shortUrl(address: string): string {
  const url = URL.parse(address);
  return url ? `${url.host.replace(/^www\./, '')}${url.pathname === '/' ? '' : url.pathname}` : address;
}
