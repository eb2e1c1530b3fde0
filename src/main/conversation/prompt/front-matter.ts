import { isRecord } from '../../../shared/is-record.ts';

export interface FrontMatter {
  fields: Record<string, unknown>;
  body: string;
}

/** Documents that people write for agents may begin with their settings, as YAML between two lines of hyphens. */
export async function loadFrontMatterReader(): Promise<(text: string) => FrontMatter> {
  const { parse } = await import('yaml');
  return (text) => {
    const lines = text.replace(/^\ufeff/, '').split(/\r?\n/);
    const isMarker = (line: string) => line.trimEnd() === '---';
    const end = lines.findIndex((line, at) => at > 0 && isMarker(line));
    if (end === -1 || !isMarker(lines[0]!)) return { fields: {}, body: lines.join('\n') };
    const fields: unknown = parse(lines.slice(1, end).join('\n'));
    return { fields: isRecord(fields) ? fields : {}, body: lines.slice(end + 1).join('\n') };
  };
}
