import type { ToolSchemaEntry } from '../../models/provider.ts';
import type {
  RationaleCoordinatorPort,
  RationaleProvenance,
  RequestAnchor,
  TurnCallbacks,
  TurnJournalPort,
  TurnRunOptions,
  TurnToolCall,
  TurnToolScope,
} from '../contracts.ts';
import type { ConversationLoop } from '../conversation-loop.ts';
import type { ToolSpans } from './turn-trace.ts';
import type { TurnUsage } from './turn-usage.ts';

/** One turn while it runs: what it was asked, what it may use, and what it has done so far. */
export interface Turn {
  readonly loop: ConversationLoop;
  readonly sessionId: string;
  readonly turnId: string;
  readonly userMessageId: string;
  readonly input: string;
  readonly options: TurnRunOptions;
  readonly callbacks: TurnCallbacks;
  readonly signal: AbortSignal;
  readonly journal: TurnJournalPort | undefined;
  readonly turnContext: string | undefined;
  readonly spans: ToolSpans;
  readonly usage: TurnUsage;
  readonly toolCalls: TurnToolCall[];

  readonly scope: TurnToolScope;
  toolSchemas: ToolSchemaEntry[];
  readonly promotedToolNames: string[];
  /** Tools whose schema the provider refused. */
  readonly droppedTools: Set<string>;
  pluginExpansions: number;
  toolSearches: number;

  /** Set once another principal has spoken in this turn: every approval from then on names them. */
  approvalReasonPrefix: string | undefined;
  taint: RationaleProvenance['taint'];
  readonly requestAnchor: RequestAnchor | null;
  rationaleRuntime: RationaleCoordinatorPort | undefined;

  /** Bytes of instruction files that reads have brought in, by their path in the project. */
  readonly attachedInstructions: Map<string, number>;
  /** Rounds of tool calls since the model last said something. */
  quietRounds: number;
  imagesRefused: boolean;
}

export const rationaleProvenance = ({ options, taint }: Turn): RationaleProvenance => ({
  startedFromUserKeyboard: options.inputOrigin === 'user-keyboard',
  taint,
});
