import { canonicalStringify } from '../../../../shared/canonical-json.ts';
import type { TranscriptEntries, TranscriptEntry } from '../../../../shared/transcript-entries.ts';
import type { SubAgentSpawn } from '../../chat/state/agent-events.ts';

const TERMINAL_STATUSES: ReadonlySet<string> = new Set(['done', 'error', 'interrupted']);
export const hasEnded = ({ status }: Pick<SubAgentSpawn, 'status'>): boolean => TERMINAL_STATUSES.has(status);

/** What a sub-agent has said so far: what is stored of it, and behind that what only streamed in yet. */
export function mergedEntries(stored: TranscriptEntries, live: TranscriptEntries): TranscriptEntries {
  if (stored.length === 0 || live.length === 0) return stored.length > 0 ? stored : live;
  const known = new Set(stored.flatMap(identitiesOf));
  return [...stored, ...live.filter((entry) => !identitiesOf(entry).every((identity) => known.has(identity)))];
}

/** Stored rounds may be grouped in another way than those that streamed, so a group is known by its calls. */
function identitiesOf(entry: TranscriptEntry): string[] {
  switch (entry.kind) {
    case 'tool_group':
      return entry.tools.map(({ toolUseId }) => `tool:${toolUseId}`);
    case 'user':
    case 'assistant':
    case 'reasoning':
    case 'system':
      return [`${entry.kind}:${entry.text.trim()}`];
    default:
      return [canonicalStringify(entry)];
  }
}

/** The task stands first, as it was given. */
export function withInstructions(entries: TranscriptEntries, instructions: string | undefined): TranscriptEntries {
  const [first, ...rest] = entries;
  const text = instructions?.trim() || (first?.kind === 'user' ? taskIn(first.text) : '');
  if (!text) return entries;
  const task: TranscriptEntry = first?.kind === 'user' ? { ...first, text } : { kind: 'user', text };
  return [task, ...(first?.kind === 'user' ? rest : entries)];
}

/** The host puts what the mode asks for before the task. */
const taskIn = (text: string): string => text.replace(/^(?:<(qor-agent-mode-[a-z]+)>[\s\S]*?<\/\1>\s*)+/, '').trim();

/** One row for each child, also when it was resumed; those that run come first. */
export function listedSpawns(spawns: readonly SubAgentSpawn[]): SubAgentSpawn[] {
  const groups = Map.groupBy(spawns, ({ childSessionId, spawnId }) => childSessionId ?? `solo:${spawnId}`);
  const listed = [...groups.values()].map(joined);
  const isRunning = ({ status }: SubAgentSpawn) => status === 'running';
  return [...listed.filter(isRunning), ...listed.filter((spawn) => !isRunning(spawn))];
}

function joined(spawns: SubAgentSpawn[]): SubAgentSpawn {
  const first = spawns[0]!;
  if (spawns.length === 1) return first;
  const { spawnId, title, instructions } = first;
  return {
    ...spawns.at(-1)!,
    ...{ spawnId, title },
    ...(instructions && { instructions }),
    entries: spawns.flatMap(({ entries }) => [...entries]),
    toolCallCount: spawns.reduce((sum, { toolCallCount }) => sum + toolCallCount, 0),
  };
}
