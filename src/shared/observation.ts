// Windows can follow what an agent does to what they show. Whatever is followed is a target, its changes are numbered
// events, and a window that shows them says so: it gets no more than it keeps up with.
import { oneOf, type Parser, recordOf, when } from './record-parser.ts';
import { isNonNegativeSafeInteger } from './safe-integer.ts';

export const OBSERVATION_LIMITS = Object.freeze({
  maxViews: 16,
  maxQueuedEvents: 256,
  maxQueuedElementBytes: 1_048_576,
  batchEvents: 32,
  maxInFlightEvents: 64,
  browserHistoryEvents: 64,
  browserTextChars: 256,
  browserUrlChars: 2_048,
  previewMaxWidth: 640,
  previewMaxHeight: 400,
  previewJpegQuality: 60,
  previewMinFrameIntervalMs: 250,
  previewMaxFrameChars: 400_000,
  previewSilenceMs: 2_000,
  previewCommitBlankMs: 1_500,
  previewIdleMs: 30_000,
  maxPreviews: 4,
  frameCheckIntervalMs: 100,
});

export interface ObservationTarget {
  readonly id: string;
  readonly path: string;
  /** The conversation whose window shows it. */
  readonly hostSessionId?: string;
}

export interface ObservedChange {
  readonly kind: 'snapshot' | 'element' | 'status' | 'action';
  readonly before: string | null;
  readonly after: unknown;
  readonly element?: object;
  readonly advisory?: boolean;
}

export interface ObservationEvent extends ObservedChange {
  readonly source: 'document' | 'terminal' | 'browser';
  readonly actor: 'agent';
  readonly sessionId: string;
  readonly target: ObservationTarget;
  /** From 1 upwards for each target. */
  readonly seq: number;
  readonly ts: number;
}

/** "rendered" up to an event, or "release": the window follows the target no longer. */
export interface ObservationAck {
  readonly action: 'rendered' | 'release';
  readonly targetId: string;
  readonly sessionId: string;
  readonly seq: number;
}

const matching =
  (form: RegExp): Parser<string> =>
  (value) =>
    typeof value === 'string' && form.test(value) ? value : undefined;

export const observationTargetId = matching(/^[0-9a-f-]{36}$/);
export const observationSessionId = matching(/^[^]{1,256}$/);

export const parseObservationAck = recordOf<ObservationAck>({
  action: oneOf('rendered', 'release'),
  targetId: observationTargetId,
  sessionId: observationSessionId,
  seq: when(isNonNegativeSafeInteger),
});
