/*
 * Condenses a transcript into lists with their counts: tool calls, plugin and MCP calls, changed
 * and read files, and fetched pages. One walk over the calls, from the latest back, fills all
 * lists but the pages, which come from a separate pass over the same entries. A call can land in
 * several lists, so item ids carry a prefix for their list.
 */
import type { ToolRow, TranscriptEntries } from '../../../../../shared/transcript-entries.ts';
import { isChange } from '../../transcript/changes/turn-changes.ts';
import { toolTarget } from '../../transcript/tools/tool-names.ts';
import { isWebTool, shortUrl, urlRecordsOfEntries } from './fetched-pages.ts';
import { type CallFileOperation, fileOperationsOfCall } from './file-operations.ts';

type Status = ToolRow['status'];

export interface ToolCallItem {
  id: string;
  name: string;
  status: Status;
  source: string;
  pluginId?: string;
  mcpServerId?: string;
  startedAt?: number;
  durationMs?: number;
  argument?: string;
}

export interface ActivityItem {
  id: string;
  label: string;
  detail?: string;
  status: Status;
  /** What opening the item opens. */
  target?: string;
  operation?: CallFileOperation['operation'];
}

/** What the agent touched in a conversation, the latest first. */
export interface ToolActivityDigest {
  toolCallCount: number;
  toolCalls: readonly ToolCallItem[];
  pluginCallCount: number;
  pluginCalls: readonly ActivityItem[];
  mcpCallCount: number;
  mcpCalls: readonly ActivityItem[];
  /**
   * Counts distinct paths and not calls: ten edits of one file add one, while moving a file adds
   * two, its old and its new path.
   */
  changedFileCount: number;
  changedFiles: readonly ActivityItem[];
  readFileCount: number;
  readFiles: readonly ActivityItem[];
  fetchedPageCount: number;
  fetchedPages: readonly ActivityItem[];
}

export function buildToolActivityDigest(entries: TranscriptEntries): ToolActivityDigest {
  const toolCalls: ToolCallItem[] = [];
  const pluginCalls: ActivityItem[] = [];
  const mcpCalls: ActivityItem[] = [];
  const changed = new FileList();
  const read = new FileList();
  for (const tool of toolsFromLatest(entries)) {
    const { toolUseId, name: label, status, pluginId, mcpServerId } = tool;
    toolCalls.push(toolCallItem(tool));
    // This test and the next are independent: a call with both a plugin and a server is entered in
    // both lists.
    if (pluginId || tool.source === 'plugin') {
      pluginCalls.push({ id: `plugin:${toolUseId}`, label, detail: pluginId ?? kindOf(tool), status });
    }
    if (mcpServerId || tool.source === 'mcp') {
      mcpCalls.push({ id: `mcp:${toolUseId}`, label, detail: mcpServerId ?? kindOf(tool), status });
    }
    for (const file of fileOperationsOfCall(tool)) {
      // The two lists do not exclude each other, so a file that was read and then edited stands in
      // both.
      if (isChange(file.operation)) changed.add('change', tool, file);
      else read.add('read', tool, file);
    }
  }
  const fetchedPages = urlRecordsOfEntries(entries).map(({ toolUseId, url, status }): ActivityItem => {
    // One call can lead to several pages, so its id alone would not tell the items apart.
    return { id: `url:${toolUseId}:${url}`, label: shortUrl(url), detail: url, target: url, status };
  });
  return {
    toolCallCount: toolCalls.length,
    toolCalls,
    pluginCallCount: pluginCalls.length,
    pluginCalls,
    mcpCallCount: mcpCalls.length,
    mcpCalls,
    changedFileCount: changed.pathCount,
    changedFiles: changed.items,
    readFileCount: read.pathCount,
    readFiles: read.items,
    fetchedPageCount: fetchedPages.length,
    fetchedPages,
  };
}

/** Each path counts once, and stands where it was touched last. */
class FileList {
  readonly #byPath = new Map<string, ActivityItem>();

  get pathCount(): number {
    return this.#byPath.size;
  }

  get items(): ActivityItem[] {
    return [...this.#byPath.values()];
  }

  add(prefix: string, { toolUseId, name, status }: ToolRow, { path, operation, counterpart }: CallFileOperation): void {
    // Calls arrive latest first, so the entry already there is the newest and must stay. With
    // edits in calls t1 and t5, t5 is added first and t1 is ignored, and the item shows the status
    // and tool name of t5. Feeding the list in transcript order would keep the oldest instead.
    if (this.#byPath.has(path)) return;
    const detail = counterpart ? `${name} · ${counterpart}` : name;
    const id = `${prefix}:${toolUseId}:${path}`;
    this.#byPath.set(path, {
      id,
      label: path,
      detail,
      target: path,
      status,
      ...(isChange(operation) && { operation }),
    });
  }
}

function* toolsFromLatest(entries: TranscriptEntries): Iterable<ToolRow> {
  // The entries and the tools within each group are both reversed; turning only one of them would
  // mix up the order. toReversed copies, so the caller's transcript stays as it is.
  for (const entry of entries.toReversed()) {
    if (entry.kind === 'tool_group') yield* entry.tools.toReversed();
  }
}

function toolCallItem(tool: ToolRow): ToolCallItem {
  const { toolUseId, name, status, source = 'builtin', pluginId, mcpServerId, startedAt, durationMs } = tool;
  const argument = toolTarget(tool.input);
  // Keys without a value are left out. The times are compared with undefined because 0 is a number
  // to keep, whereas an empty id or argument is dropped.
  return {
    id: `call:${toolUseId}`,
    name,
    status,
    source,
    ...(pluginId && { pluginId }),
    ...(mcpServerId && { mcpServerId }),
    ...(startedAt !== undefined && { startedAt }),
    ...(durationMs !== undefined && { durationMs }),
    ...(argument && { argument }),
  };
}

/**
 * Fills the detail of a plugin or MCP call that has no id to show. A category on the row wins;
 * otherwise the name decides: "terminal_run" gives "terminal", "web_fetch" gives "web", and other
 * names give "tool".
 */
function kindOf({ name, category }: ToolRow): string {
  if (category) return category;
  if (/^(?:bash|powershell|terminal_)/.test(name)) return 'terminal';
  return isWebTool(name) ? 'web' : 'tool';
}
