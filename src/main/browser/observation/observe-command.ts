// While an agent works in a tab, the user can follow it from the chat. Whoever shows that installs itself here; without
// anybody the agent's work goes on unobserved.
import {
  captureAgentObservationInvocation,
  type AgentObservationIdentity,
} from '../../conversation/agent-observation.ts';
import type { BrowserActionName } from '../../../shared/browser-observation.ts';
import type { ActionElement, ObserveElement } from '../actions/types.ts';
import type { BrowserGuest, BrowserTabRecord } from '../contracts.ts';

export type { BrowserActionName };

export interface ObservedAction {
  readonly identity: AgentObservationIdentity;
  readonly tab: BrowserTabRecord;
  readonly guest: BrowserGuest;
  readonly action: BrowserActionName;
  readonly isCurrent: () => boolean;
  /** A load of it may turn out to be a download. */
  readonly expectedUrl?: string | undefined;
}

export interface ObservedCommand {
  /** Which element the action is about, right before it is touched. */
  target(element: ActionElement, expectedUrl?: string): void;
  complete(): void;
  dispose(): void;
}

export interface BrowserObservationSink {
  /** Throws when nobody could follow the action: it then does not run. */
  begin(action: ObservedAction): Promise<ObservedCommand>;
}

let sink: BrowserObservationSink | undefined;

export function setAgentBrowserObservationSink(next: BrowserObservationSink | undefined): void {
  sink = next;
}

/** The conversation works there, or one of its sub-agents does. */
export function agentDrivesTab({ controlMode, lease, owner }: BrowserTabRecord, sessionId: string): boolean {
  return (
    controlMode !== 'human-paused' &&
    [lease?.actor.sessionId, owner?.sessionId, owner?.directParentSessionId].includes(sessionId)
  );
}

/** These need no lease. */
const LEASELESS: ReadonlySet<BrowserActionName> = new Set([
  'tab-close',
  'tab-switch',
  'snapshot',
  'screenshot',
  'wait',
]);

interface Observation {
  readonly tab: BrowserTabRecord;
  readonly action: BrowserActionName;
  readonly signal: AbortSignal;
  readonly expectedUrl?: string;
}

export async function observeAgentBrowserCommand<T>(
  { tab, action, signal, expectedUrl }: Observation,
  run: (observe?: ObserveElement) => Promise<T>,
): Promise<T> {
  const invocation = captureAgentObservationInvocation();
  const { guest, lease } = tab;
  if (!invocation || !sink || !guest || guest.destroyed || signal.aborted) return run();
  const { identity } = invocation;
  const { sessionId } = identity;
  const holdsLease = lease !== null && lease.actor.sessionId === sessionId;
  const needsNone = () =>
    LEASELESS.has(action) && agentDrivesTab(tab, sessionId) && (!tab.lease || tab.lease.actor.sessionId === sessionId);
  if (!(holdsLease && tab.controlMode === 'agent-active') && !needsNone()) return run();

  const isClosed = () => action === 'tab-close' && tab.guest === null && guest.destroyed;
  const isCurrent = () =>
    invocation.isCurrent() &&
    !signal.aborted &&
    tab.controlMode !== 'human-paused' &&
    (isClosed() || (tab.guest === guest && (action === 'tab-close' || !guest.destroyed))) &&
    (isClosed() || (lease ? tab.lease?.id === lease.id && holdsLease : needsNone()));
  const command = await sink.begin({ identity, tab, guest, action, isCurrent, expectedUrl });
  try {
    if (!isCurrent()) throw new Error('Browser observation command expired.');
    const result = await run((element, url) => command.target(element, url));
    if (isCurrent()) command.complete();
    return result;
  } finally {
    command.dispose();
  }
}
