import type {
  AssistantEntry,
  PermissionReviewEntry,
  ReasoningEntry,
  ToolRow,
  TranscriptEntry,
  TurnSummaryEntry,
} from '../../../../shared/transcript-entries.ts';
import { classifyTurn, type EntryClass } from './transcript-classes.ts';
import type { Turn } from './turns.ts';

/** How much of the agent's work is shown: its tool calls, its reasoning too, or also what it said on the way. */
export type ProcessingDisplayLevel = 'tools' | 'reasoning' | 'full';

export type WorkStep =
  | { kind: 'tool'; key: string; tool: ToolRow; review?: PermissionReviewEntry | undefined }
  | { kind: 'review'; key: string; entry: PermissionReviewEntry }
  | { kind: 'reasoning'; key: string; idx: number; entry: ReasoningEntry }
  | { kind: 'text'; key: string; idx: number; entry: AssistantEntry };

export type TurnPart =
  /** Folded into one line; `isLast` for the group that speaks for the whole turn. */
  | { kind: 'work'; key: string; steps: WorkStep[]; isLast: boolean }
  | { kind: 'steps'; key: string; steps: WorkStep[] }
  | { kind: 'entry'; key: string; idx: number; entry: TranscriptEntry };

export interface TurnParts {
  parts: TurnPart[];
  /** What the provider says while there is nothing else to show, such as that it tries again. */
  statusText?: string | undefined;
  summary?: TurnSummaryEntry | undefined;
}

/** The search asks this too, so that it finds what can be seen and nothing else. */
export function isAssistantShown(
  entry: AssistantEntry,
  entryClass: EntryClass | undefined,
  level: ProcessingDisplayLevel,
): boolean {
  if (entry.phase === 'status') return false;
  return level === 'full' || entryClass !== 'intermediate' || entry.streaming || entry.phase === 'final';
}

export const isReasoningShown = (level: ProcessingDisplayLevel): boolean => level !== 'tools';

const nothingToSee = new Set<TranscriptEntry['kind']>(['context_usage', 'turn_summary']);

export function partsOfTurn({ start, entries }: Turn, isLive: boolean, level: ProcessingDisplayLevel): TurnParts {
  const classes = classifyTurn(entries, isLive);
  const reviews = reviewsByTool(entries);
  // The text that a running turn ends with may be its answer. It stands where the answer will stand.
  const last = isLive ? entries.findLastIndex(({ kind }) => !nothingToSee.has(kind)) : -1;
  const isAnswer = (entry: AssistantEntry, at: number) =>
    classes[at] !== 'intermediate' || entry.phase === 'final' || (at === last && entry.phase !== 'work');

  const result: TurnParts = { parts: [] };
  const addStep = (kind: 'work' | 'steps', step: WorkStep) => {
    const open = result.parts.at(-1);
    if (open?.kind === kind) open.steps.push(step);
    else if (kind === 'work') result.parts.push({ kind, key: `work-${step.key}`, steps: [step], isLast: false });
    else result.parts.push({ kind, key: `steps-${step.key}`, steps: [step] });
  };

  for (const [at, entry] of entries.entries()) {
    const key = String(at);
    const holder = classes[at] === 'live' ? 'steps' : 'work';
    switch (entry.kind) {
      case 'tool_group':
        for (const tool of entry.tools) {
          const review = reviews.get(tool.toolUseId);
          const step = { kind: 'tool', key: `${key}-${tool.toolUseId}`, tool, review } as const;
          addStep(isForTheUser(tool) ? 'steps' : holder, step);
        }
        break;
      case 'permission_review':
        if (reviews.get(entry.toolUseId) !== entry) addStep(holder, { kind: 'review', key, entry });
        break;
      case 'reasoning':
        if (isReasoningShown(level)) addStep(holder, { kind: 'reasoning', key, idx: start + at, entry });
        break;
      case 'assistant':
        if (entry.phase === 'status') result.statusText = entry.text;
        else if (isAnswer(entry, at)) result.parts.push({ kind: 'entry', key, idx: start + at, entry });
        else if (isAssistantShown(entry, classes[at], level))
          addStep('work', { kind: 'text', key, idx: start + at, entry });
        break;
      case 'turn_summary':
        result.summary = entry;
        break;
      case 'context_usage':
        break;
      default:
        result.parts.push({ kind: 'entry', key, idx: start + at, entry });
    }
  }
  const lastWork = result.parts.findLast((part) => part.kind === 'work');
  if (lastWork) lastWork.isLast = true;
  return result;
}

const madeForTheUser = new Set(['render_html', 'routine_schedule', 'open_document']);

/** A page, a routine or a card of an app is a result of the turn, not a step on the way: it does not fold away. */
const isForTheUser = ({ name, status, uiPayload }: ToolRow) =>
  status === 'done' && (madeForTheUser.has(name) || uiPayload !== undefined);

/** A review whose call is in the turn is shown with the call. */
function reviewsByTool(entries: readonly TranscriptEntry[]): Map<string, PermissionReviewEntry> {
  const called = new Set(
    entries.flatMap((entry) => (entry.kind === 'tool_group' ? entry.tools.map(({ toolUseId }) => toolUseId) : [])),
  );
  return new Map(
    entries.flatMap((entry) =>
      entry.kind === 'permission_review' && called.has(entry.toolUseId) ? [[entry.toolUseId, entry] as const] : [],
    ),
  );
}
