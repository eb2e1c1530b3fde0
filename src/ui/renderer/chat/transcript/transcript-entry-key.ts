/*
 * Builds a text key from an entry, its index and, for an answer, its highlight and star. A switch
 * on the kind chooses the fields; long texts and objects go in as short digests, so that the key
 * stays small however long the answer is. A kind without a case of its own is known by index and
 * kind alone.
 */
import { canonicalStringify } from '../../../../shared/canonical-json.ts';
import type { ToolGroupEntry, ToolRow, TranscriptEntry } from '../../../../shared/transcript-entries.ts';

export interface KeyedEntry {
  entry: TranscriptEntry;
  idx: number;
  searchHighlight?: string;
  starred?: boolean;
}

/**
 * A short text that changes with what an entry shows of an answer or of work. It serves lists whose records are made
 * anew each time; the transcript itself compares the records, which costs less and misses nothing.
 */
export function transcriptEntryKey({ entry, idx, searchHighlight = '', starred = false }: KeyedEntry): string {
  // A missing field becomes an empty text but keeps its place, so later fields do not shift.
  // Without fields, a user entry at index 3 gives "3:user".
  const key = (...fields: (string | number | boolean | undefined)[]) =>
    [idx, entry.kind, ...fields.map((field) => field ?? '')].join(':');
  switch (entry.kind) {
    case 'reasoning':
      return key(digest(entry.text), bit(entry.streaming));
    case 'assistant': {
      const { text, streaming, phase, systemNotice, restored } = entry;
      return key(digest(text), streaming, phase, systemNotice, bit(restored), digest(searchHighlight), bit(starred));
    }
    case 'permission_review': {
      const { toolUseId, groupId, displayOrder, status, verdictLevel, toolName, source, toolCategory } = entry;
      return key(
        ...[toolUseId, groupId, displayOrder, status, verdictLevel, toolName, source, toolCategory],
        digest(entry.reason),
        objectDigest(entry.approvalPurpose),
      );
    }
    case 'tool_group':
      return key(groupKey(entry));
    case 'ask_user_answer':
      return key(bit(entry.dismissed), entry.rows.map(({ label, value }) => `${label}:${digest(value)}`).join('|'));
    default:
      return key();
  }
}

const groupKey = ({ groupId, groupIds, status, tools }: ToolGroupEntry) =>
  [groupId, groupIds.join(','), status, tools.map(toolKey).join('|')].join('#');

function toolKey(tool: ToolRow): string {
  const { toolUseId, name, displayOrder, status, source, category, pluginId, mcpServerId } = tool;
  return [
    ...[toolUseId, name, displayOrder, status, objectDigest(tool.input), digest(tool.result)],
    ...[source, category, pluginId, mcpServerId, tool.durationMs, tool.startedAt],
    ...[digest(tool.liveOutput), objectDigest(tool.uiPayload), tool.browserPreview?.dataUrl.length],
  ].join(':');
}

const bit = (flag: boolean | undefined) => (flag ? '1' : '0');

/**
 * An absent object gives an empty text, which no digest equals, since a digest has at least its
 * dot.
 */
const objectDigest = (value: unknown) => (value === undefined ? '' : digest(canonicalStringify(value)));

/**
 * Math.imul keeps the low 32 bits exact, where a plain product could outgrow what a number holds.
 * The shift by zero makes the hash unsigned, so no minus sign appears. The length stands in front
 * in base 36: a text of 36 units starts with "10.". A missing text counts as an empty one.
 */
function digest(text = ''): string {
  let hash = 0x811c9dc5;
  for (let at = 0; at < text.length; at += 1) hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193);
  return `${text.length.toString(36)}.${(hash >>> 0).toString(36)}`;
}
