/*
 * Turns the tool calls of a transcript into preview targets, and the web addresses met in them
 * into a list of their own. For the targets, the groups are flattened, the calls numbered, and
 * each call is looked up in a WeakMap before its result is read. Reading tries the kinds of
 * preview in a fixed order, and the first that fits decides. The list of addresses is built from
 * the same groups but does not go through that cache.
 */
import type { ToolGroupEntry, ToolRow } from '../../../../shared/transcript-entries.ts';
import { shortUrl, urlRecordsOfEntries } from '../../chat/pane/activity/fetched-pages.ts';
import { fileOperationsOfCall } from '../../chat/pane/activity/file-operations.ts';
import { fileEditFromTool, parseRecord } from '../../chat/transcript/changes/file-edit.ts';
import { splitPath } from '../../chat/transcript/changes/file-name.tsx';
import { isCompactedResult } from '../../chat/transcript/tools/compacted-tool-result.tsx';
import { htmlPageOf } from '../../chat/transcript/tools/html-preview-card.tsx';
import { searchHitsOfResult } from '../files/paths-mentioned.ts';
import { toolTarget } from '../../chat/transcript/tools/tool-names.ts';
import type { PreviewTarget, UrlTarget } from './preview-target.ts';

/** What the calls of a conversation left behind, the newest first. */
export function targetsOfEntries(
  groups: readonly ToolGroupEntry[],
  workspaceRoot: string | undefined,
): PreviewTarget[] {
  const tools = groups.flatMap((group) => [...group.tools]);
  // Orders start at 1, so the third call gets 3. The reversal runs over the finished targets and
  // not over the calls, so several files of one call come out in reverse as well.
  return tools.flatMap((tool, order) => targetsOfCall(tool, order + 1, workspaceRoot)).toReversed();
}

interface Looked {
  createdOrder: number;
  workspaceRoot: string | undefined;
  targets: PreviewTarget[];
}

/** A call that runs draws the list anew many times a second, and results can be long: each is read once. */
const looked = new WeakMap<ToolRow, Looked>();

function targetsOfCall(tool: ToolRow, createdOrder: number, workspaceRoot: string | undefined): PreviewTarget[] {
  const known = looked.get(tool);
  // The order and the root are compared because both go into the targets. The key is the row
  // object itself, so a row that changes must arrive as a new object: one changed in place would
  // keep its old targets.
  if (known?.createdOrder === createdOrder && known.workspaceRoot === workspaceRoot) return known.targets;
  const targets = readCall(tool, createdOrder, workspaceRoot);
  looked.set(tool, { createdOrder, workspaceRoot, targets });
  return targets;
}

function readCall(tool: ToolRow, createdOrder: number, workspaceRoot: string | undefined): PreviewTarget[] {
  const { toolUseId, name, status, input, result, browserPreview } = tool;
  if (status === 'running') return [];
  const named = { sourceLabel: name, toolName: name, createdOrder, ...(status === 'error' && { status }) };

  // From here on the first match returns, so the order of the checks is their priority: a finished
  // call with an HTML page in its result is shown as that page, even if it also touched files.
  const page = status === 'done' ? htmlPageOf(result) : undefined;
  if (page) return [{ ...named, id: `html:${toolUseId}`, kind: 'html', title: page.title ?? name, payload: page }];
  const diff = fileEditFromTool(tool);
  if (diff) {
    const { folder, name: title } = splitPath(diff.path);
    return [{ ...named, id: `diff:${toolUseId}`, kind: 'diff', title, subtitle: folder, path: diff.path, diff }];
  }
  if (browserPreview) {
    const { dataUrl } = browserPreview;
    return [{ ...named, id: `image:${toolUseId}`, kind: 'image', title: name, path: '', dataUrl }];
  }
  // Deleted files are left out, as there is nothing to open. A call that failed or only deleted
  // goes on to the checks of its result below.
  const files = status === 'done' ? fileOperationsOfCall(tool).filter(({ operation }) => operation !== 'delete') : [];
  if (files.length > 0) {
    return files.map(({ path }) => {
      const { folder, name: title } = splitPath(path);
      const place = { subtitle: folder, path, canOpenExternal: true, ...(workspaceRoot && { workspaceRoot }) };
      return { ...named, id: `file:${toolUseId}:${path}`, kind: 'file', title, ...place };
    });
  }
  if (!result) return [];
  const hits = searchHitsOfResult(result);
  if (hits.length > 0) {
    // The index keeps the ids apart when one file is hit twice, as in hit:abc:0 and hit:abc:1.
    return hits.map(({ path, docName, page, text }, index) => {
      const title = docName ?? splitPath(path).name;
      const place = { path, canOpenExternal: true, ...(page !== undefined && { subtitle: `${path} · ${page}` }) };
      const shown = text === undefined ? {} : { inlineText: text };
      return { ...named, id: `hit:${toolUseId}:${index}`, kind: 'file', title, ...place, ...shown };
    });
  }
  const subtitle = toolTarget(input);
  const value = parseRecord(result);
  if (value) return [{ ...named, id: `json:${toolUseId}`, kind: 'json', title: name, subtitle, raw: result, value }];
  // The mark travels with the target, and TextTargetPreview uses it together with toolUseId to
  // fetch the full result.
  const isStub = isCompactedResult(result);
  return [
    { ...named, subtitle, id: `result:${toolUseId}`, kind: 'tool-result', title: name, raw: result, isStub, toolUseId },
  ];
}

/** The pages that the agent went to, or found. */
export function visitedPages(groups: readonly ToolGroupEntry[]): UrlTarget[] {
  // Positions count from 0 here, and an id that is not found below gets 0 too.
  const order = new Map(
    groups.flatMap((group) => group.tools.map(({ toolUseId }) => toolUseId)).map((id, at) => [id, at]),
  );
  const names = new Map(
    groups.flatMap((group) => group.tools.map(({ toolUseId, name }) => [toolUseId, name] as const)),
  );
  return urlRecordsOfEntries(groups).map(({ url, toolUseId, origin, status }) => ({
    id: `url:${toolUseId}:${url}`,
    kind: 'url',
    title: shortUrl(url),
    sourceLabel: names.get(toolUseId) ?? '',
    createdOrder: order.get(toolUseId) ?? 0,
    url,
    origin,
    ...(status !== 'done' && { status }),
  }));
}
