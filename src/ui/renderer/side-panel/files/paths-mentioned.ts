/*
 * Finds file paths in loosely typed data: in a tool's input of unknown shape, and in the result of
 * a document search. `pathsMentioned` walks nested values and lets `pathsOfText` judge each string
 * by the key it stands under. `searchHitsOfResult` keeps only hits with a usable path and drops
 * fields of the wrong type.
 */
import { isRecord } from '../../../../shared/is-record.ts';
import { isPath, patchedPaths, PATH_KEYS } from '../../chat/pane/activity/paths-in-value.ts';
import { parseRecord } from '../../chat/transcript/changes/file-edit.ts';

/**
 * The `://` is required, so a drive path such as `C:/src` does not count as a URL.
 */
const isUrl = (text: string): boolean => /^[a-z][a-z\d+.-]*:\/\//i.test(text);
/**
 * `notes.txt` passes; `src/notes.txt` fails for its slash and `README` for its missing extension.
 */
const isBareFileName = (text: string): boolean => /^[^\s/\\]+\.[A-Za-z\d]{1,12}$/.test(text);

/** Each file that a value names, in the order in which they are met. */
export function pathsMentioned(value: unknown): string[] {
  const paths = new Set<string>();
  const walk = (inner: unknown, key: string): void => {
    // Items of an array inherit the key of the field that holds it, so a list of names is judged
    // like a single name.
    if (Array.isArray(inner)) for (const item of inner) walk(item, key);
    else if (isRecord(inner)) for (const [name, field] of Object.entries(inner)) walk(field, name.toLowerCase());
    else if (typeof inner === 'string') for (const path of pathsOfText(inner.trim(), key)) paths.add(path);
  };
  walk(value, '');
  return [...paths];
}

function pathsOfText(text: string, key: string): Iterable<string> {
  // Text under `patch` is never taken as a path itself; the paths are read out of it.
  if (key === 'patch') return patchedPaths(text).keys();
  if (isUrl(text)) return [];
  // A bare file name could be ordinary text, so it counts only under a key that is known to hold
  // paths.
  return isPath(text) || (PATH_KEYS.has(key) && isBareFileName(text)) ? [text] : [];
}

export interface SearchHit {
  path: string;
  docName?: string;
  page?: number;
  text?: string;
}

/** What a search in documents found, when the result is one. */
export function searchHitsOfResult(result: string | undefined): SearchHit[] {
  const record = parseRecord(result);
  // `results` is looked at only when `hits` is null or absent; a `hits` that is no array yields an
  // empty list.
  const list = record?.hits ?? record?.results;
  if (!Array.isArray(list)) return [];
  return list.flatMap((hit: unknown): SearchHit[] => {
    if (!isRecord(hit) || typeof hit.path !== 'string' || !isPath(hit.path)) return [];
    const { path, docName, page, rawText, snippet } = hit;
    const text = typeof rawText === 'string' ? rawText : snippet;
    return [
      {
        path,
        ...(typeof docName === 'string' && { docName }),
        ...(typeof page === 'number' && { page }),
        ...(typeof text === 'string' && { text: text.replace(/<\/?(?:mark|em|b)>/g, '').trim() }),
      },
    ];
  });
}
