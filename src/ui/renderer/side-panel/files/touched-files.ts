import type { ToolGroupEntry } from '../../../../shared/transcript-entries.ts';
import { type CallFileOperation, fileOperationsOfCall } from '../../chat/pane/activity/file-operations.ts';
import { isPath } from '../../chat/pane/activity/paths-in-value.ts';
import { splitPath } from '../../chat/transcript/changes/file-name.tsx';
import { isChange } from '../../chat/transcript/changes/turn-changes.ts';
import { pathsMentioned } from './paths-mentioned.ts';

/** A file that the agent had to do with in a conversation. */
export interface TouchedFile {
  id: string;
  path: string;
  operation: CallFileOperation['operation'] | 'mention';
  label: string;
  /** The tool that touched it. */
  sourceLabel: string;
  status: string;
  previewTargetId?: string;
  canOpenExternal: boolean;
}

/** What was touched, each file once; what changed last stands last. */
export function touchedFiles(groups: readonly ToolGroupEntry[]): TouchedFile[] {
  const list: TouchedFile[] = [];
  const ids = new Set<string>();
  for (const tool of groups.flatMap((group) => group.tools)) {
    const { name, source, status, input } = tool;
    const isForeign = source === 'mcp' || source === 'plugin'; // nobody knows what these do with a file that they name
    const operations = isForeign
      ? pathsMentioned(input).map((path) => ({ path, operation: 'mention' as const }))
      : fileOperationsOfCall(tool);
    for (const { path, operation } of operations) {
      const named = { id: path, path, label: splitPath(path).name, sourceLabel: name };
      mergeTouchedFile(list, { ...named, operation, status, canOpenExternal: isPath(path) }, ids);
    }
  }
  return list;
}

const RANKS: Readonly<Record<TouchedFile['operation'], number>> = {
  mention: 0,
  read: 1,
  write: 2,
  modify: 2,
  create: 2,
  move: 2,
  delete: 2,
};

/** Adds a file to the list, or what is new of it to the one that stands there. */
export function mergeTouchedFile(list: TouchedFile[], item: TouchedFile, ids: Set<string>): void {
  const at = list.findIndex(({ id }) => id === item.id);
  const known = list[at];
  if (!known) {
    list.push(item);
    ids.add(item.id);
    return;
  }
  const [before, now] = [known.operation, item.operation];
  const staysNew = before === 'create' && (now === 'modify' || now === 'write'); // a new file that is written on
  const isNowBoth = isChange(before) && isChange(now);
  const winner = isNowBoth ? (staysNew ? known : item) : RANKS[now] >= RANKS[before] ? item : known;
  const previewTargetId = item.previewTargetId ?? known.previewTargetId;
  const merged: TouchedFile = {
    ...item,
    operation: winner.operation,
    sourceLabel: winner.sourceLabel,
    ...(previewTargetId && { previewTargetId }),
    canOpenExternal: known.canOpenExternal || item.canOpenExternal,
  };
  if (!isChange(now)) {
    list[at] = merged;
    return;
  }
  list.splice(at, 1);
  list.push(merged);
}
