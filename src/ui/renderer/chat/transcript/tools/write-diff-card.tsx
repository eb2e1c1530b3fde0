/*
 * Turns the result of a written file into a card with its diff. keptWriteOf picks out the results
 * whose texts the host holds and yields a path and a truncated flag. WriteDiffCard first draws an
 * edit without hunks, asks the host for both texts by session and tool use, and then draws the one
 * part that changed.
 */
import { useEffect, useState } from 'react';
import { requireQorApi } from '../../../qor-api.ts';
import { changedPart, type FileEdit, parseRecord } from '../changes/file-edit.ts';
import { FileEditDiff } from '../changes/file-edit-diff.tsx';

export interface KeptWrite {
  path: string;
  truncated: boolean;
}

/** A written file whose old and new text the host kept, because a result of a tool is no place for them. */
export function keptWriteOf(name: string, input: unknown, result: string | undefined): KeptWrite | undefined {
  const record = name === 'write_file' ? parseRecord(result) : undefined;
  if (record?.hasSidecar !== true) return undefined;
  // The path given to the tool comes before the one in its result; when neither is a string, no
  // write is reported.
  const path = [(input as { path?: unknown } | undefined)?.path, record.path].find(
    (value) => typeof value === 'string',
  );
  return path === undefined ? undefined : { path, truncated: record.truncated === true };
}

interface WriteDiffCardProps {
  write: KeptWrite;
  sessionId: string;
  toolUseId: string;
}

export function WriteDiffCard({ write: { path, truncated }, sessionId, toolUseId }: WriteDiffCardProps) {
  const [edit, setEdit] = useState<FileEdit>({ path, tool: 'write_file', truncated, hunks: [] });
  useEffect(() => {
    let isShown = true;
    requireQorApi()
      .chatGetWriteDiff(sessionId, toolUseId)
      .then((diff) => {
        // An answer for earlier ids, or one that comes after unmounting, is dropped. Without a
        // diff the card keeps its edit without hunks.
        if (!isShown || !diff) return;
        const { before, after } = diff;
        setEdit({ path, tool: 'write_file', isNewFile: before === '', hunks: [changedPart(before, after)] });
      })
      .catch((error: unknown) => console.warn('[transcript] a diff was not found:', error));
    return () => {
      isShown = false;
    };
  }, [path, sessionId, toolUseId]);
  return <FileEditDiff data={edit} />;
}
