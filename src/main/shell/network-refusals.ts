import { onEgressInvocationReleased } from '../permissions/network/egress-invocations.ts';

// A program says of a refused connection whatever its author thought of. The host knows why it was refused.

const MAX_PER_COMMAND = 8;
/** The result is put together a moment after the command has ended. */
const KEPT_MS = 10_000;

const refusals = new Map<string, Set<string>>();

export function noteEgressRefusal(token: string, host: string, port: number, reason: string): void {
  const known = refusals.get(token) ?? new Set();
  if (known.size < MAX_PER_COMMAND) known.add(`${host}:${port}: ${reason}`);
  refusals.set(token, known);
}

export const egressRefusalsOf = (token: string): readonly string[] => [...(refusals.get(token) ?? [])];

onEgressInvocationReleased(({ token }) => void setTimeout(() => refusals.delete(token), KEPT_MS).unref());
