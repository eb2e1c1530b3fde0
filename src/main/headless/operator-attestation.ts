import { CodedError } from '../../shared/coded-error.ts';

// A supervisor can vouch for the container around the host, or lend it one workload. Both rest on checks of the
// confinement that this build does not have: a host that was told to rely on them does not start without.

export async function startAfterOperatorAttestation<T>(
  path: string | undefined,
  start: () => T | Promise<T>,
): Promise<T> {
  if (path !== undefined) {
    throw new CodedError('operator-attestation-unavailable', 'This build cannot verify an operator attestation');
  }
  return start();
}

export function bindWorkloadBroker(paths: { socketPath: string; capabilityPath: string } | undefined): void {
  if (paths) throw new CodedError('workload-broker-unavailable', 'This build cannot use a workload broker');
}
