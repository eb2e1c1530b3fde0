/*
 * Turns an approval, and the execution plan if there is one, into a single line of `name=value`
 * pairs in a fixed order. Optional approval fields get a placeholder word when missing, and the
 * remote origin and the answerer are written only as words from a fixed list.
 */
import type { ApprovalRequest } from '../contracts.ts';

// What every audit row about a question says of it, in one line.

const ORIGINS: readonly string[] = ['tailnet-controller', 'platform-bridge'];

/**
 * Keeps "no remote origin" apart from "one that is not listed": undefined gives `none`, while
 * `foo` gives `unrecognized-remote-origin`, so the foreign text itself does not enter the row.
 */
export function remoteControllerOriginAuditToken(origin: unknown): string {
  if (origin === undefined || origin === null) return 'none';
  return ORIGINS.find((known) => known === origin) ?? 'unrecognized-remote-origin';
}

/** "desk": a window of the application. */
const ANSWERERS: readonly string[] = ['desk', 'tailnet-controller', 'platform-bridge'];
const answererToken = (answeredBy: string) => (ANSWERERS.includes(answeredBy) ? answeredBy : 'unrecognized-answerer');

export interface AuditedPlan {
  readonly version?: unknown;
  readonly identity?: unknown;
  readonly platform?: unknown;
  readonly requestedSandbox?: unknown;
  readonly executionRequest?: unknown;
  readonly mode?: unknown;
  readonly fallbackReason?: unknown;
  readonly requiresExplicitUserApproval?: unknown;
  readonly capability?: { readonly kind?: unknown; readonly confidence?: unknown; readonly confines?: unknown };
}

export type AuditedApproval = Pick<
  ApprovalRequest,
  | 'toolName'
  | 'category'
  | 'kind'
  | 'source'
  | 'sourcePluginId'
  | 'approvalScope'
  | 'trustOrigin'
  | 'remoteControllerOrigin'
> & { readonly toolCategory?: string; readonly answeredBy?: string | undefined };

export function formatApprovalAuditFields(approval: AuditedApproval, plan?: AuditedPlan): string {
  const fields: [string, unknown][] = [
    ['toolName', approval.toolName],
    ['category', approval.category],
    ['toolCategory', approval.toolCategory ?? 'unknown'],
    ['kind', approval.kind ?? 'tool'],
    ['source', approval.source ?? 'unknown'],
    ['sourcePluginId', approval.sourcePluginId ?? 'none'],
    ['approvalScope', approval.approvalScope ?? 'none'],
    ['trustOrigin', approval.trustOrigin ?? 'unknown'],
    ['remoteControllerOrigin', remoteControllerOriginAuditToken(approval.remoteControllerOrigin)],
  ];
  // Left out altogether when undefined, unlike the fields above, so a row without an answerer has
  // no such pair.
  if (approval.answeredBy !== undefined) fields.push(['answeredBy', answererToken(approval.answeredBy)]);
  if (plan) fields.push(...planFields(plan));
  return fields.map(([name, value]) => `${name}=${String(value)}`).join(' ');
}

/**
 * Plan fields get no placeholder: a plan with only `version: 1` yields `executionPlan.version=1`
 * and then `executionPlan.identity=undefined`.
 */
function planFields(plan: AuditedPlan): [string, unknown][] {
  const own = [
    'version',
    'identity',
    'platform',
    'requestedSandbox',
    'executionRequest',
    'mode',
    'fallbackReason',
    'requiresExplicitUserApproval',
  ] as const;
  // The empty object lets a plan without a capability be taken apart without throwing. `confines`
  // is then written as JSON, since `String` would turn a plain object into `[object Object]`.
  const { kind, confidence, confines } = plan.capability ?? {};
  return [
    ...own.map((name): [string, unknown] => [`executionPlan.${name}`, plan[name]]),
    ['executionPlan.capability.kind', kind],
    ['executionPlan.capability.confidence', confidence],
    ['executionPlan.capability.confines', JSON.stringify(confines ?? {})],
  ];
}
