import { isSafeSessionId } from '../../sessions/session-folders.ts';
import type { ApprovalGatePort, ApprovalRequestFields } from '../contracts.ts';
import { cleanText } from './clean-text.ts';
import type { RunClock } from './run-clock.ts';

// Whoever answers for a child sees that it is one, and which task it works on.

declare module '../service-ports.ts' {
  interface ApprovalRequestFields {
    childProvenance?: SubAgentApprovalProvenance & { childTitle: string };
    /** The request is about a command on the host itself. */
    hostShellExecutionPermitBinding?: unknown;
    forceExplicit?: boolean;
    allowedChoices?: readonly string[];
    durableApprovalRecordAllowed?: boolean;
  }
}

export interface SubAgentApprovalProvenance {
  childSessionId: string;
  originSessionId: string;
  spawnTaskSummary: string;
  background: boolean;
}

const WHOLE_CHARS = 600;
const HEAD_CHARS = 400;
const TAIL_CHARS = 200;

export function boundSpawnTaskSummary(text: string): string {
  if (text.length <= WHOLE_CHARS) return text;
  return `${text.slice(0, HEAD_CHARS).trim()}\n…\n${text.slice(-TAIL_CHARS).trim()}`;
}

export function buildSubAgentApprovalProvenance(child: {
  childSessionId: string;
  originSessionId: string | undefined;
  task: string | undefined;
  wireBound: boolean;
  background: boolean;
}): SubAgentApprovalProvenance | null {
  const { childSessionId, originSessionId, task, wireBound, background } = child;
  if (wireBound || !isSafeSessionId(originSessionId) || task === undefined) return null;
  const spawnTaskSummary = boundSpawnTaskSummary(cleanText(task));
  return spawnTaskSummary === '' ? null : { childSessionId, originSessionId, spawnTaskSummary, background };
}

/** The parent's gate in every respect but the requests that the child makes. */
export function makeSubAgentApprovalAdapter(
  gate: ApprovalGatePort,
  title: string,
  provenance: SubAgentApprovalProvenance | null,
  clock?: RunClock,
): ApprovalGatePort {
  const requestAndWait = ({ childProvenance: _claimed, ...request }: ApprovalRequestFields) => {
    const ask = () =>
      gate.requestAndWait({
        ...request,
        reason: `[Sub-Agent: ${title}] ${request.reason}`,
        ...(provenance && { childProvenance: { ...provenance, childTitle: title }, ...askedOnce(request) }),
      });
    return clock ? clock.pauseWhile(ask) : ask();
  };
  // A gate keeps its state to itself, so its operations must run on the gate and not on what stands in for it.
  return new Proxy(gate, {
    get(target, name) {
      if (name === 'requestAndWait') return requestAndWait;
      const member: unknown = Reflect.get(target, name, target);
      return typeof member === 'function' ? (member.bind(target) as unknown) : member;
    },
  });
}

/** A child never earns a lasting permission for commands on the host. */
function askedOnce(request: ApprovalRequestFields): Partial<ApprovalRequestFields> {
  if (!request.hostShellExecutionPermitBinding || request.forceExplicit || request.allowedChoices) return {};
  return { forceExplicit: true, allowedChoices: ['allow-once', 'deny-once'], durableApprovalRecordAllowed: false };
}
