import type { PermissionDecision } from './contracts.ts';
import { type FolderIdentity, folderIdentityOf, isSameFolder } from './folder-identity.ts';

// A command that a rule or a grant allowed runs without anybody's answer. What was allowed is this one command, in the
// folder that had this name at that moment, and it is confirmed once more right before it starts.

export interface ShellInvocation {
  readonly toolName: string;
  readonly dialect: string;
  readonly command: string;
  readonly cwd: string;
  /** Of the plan by which it runs. */
  readonly planIdentity?: string;
}

export interface ShellAuthorization extends ShellInvocation {
  readonly basis: 'rule-allow' | 'floor-session-allow';
  readonly cwdIdentity: FolderIdentity;
  readonly policyEpoch: string;
}

export class ShellAuthorizations {
  readonly #byDecision = new WeakMap<PermissionDecision, ShellAuthorization>();
  readonly #getPolicyEpoch: () => string;

  constructor(getPolicyEpoch: () => string) {
    this.#getPolicyEpoch = getPolicyEpoch;
  }

  record(decision: PermissionDecision, invocation: ShellInvocation): void {
    const { reasonCode } = decision;
    if (decision.decision !== 'allow') return;
    if (reasonCode !== 'rule-allow' && reasonCode !== 'floor-session-allow') return;
    const cwdIdentity = folderIdentityOf(invocation.cwd);
    if (!cwdIdentity) return;
    const policyEpoch = this.#getPolicyEpoch();
    this.#byDecision.set(decision, Object.freeze({ ...invocation, basis: reasonCode, cwdIdentity, policyEpoch }));
  }

  /** The same evidence was decided again, with the same result. */
  carryOver(from: PermissionDecision, to: PermissionDecision): void {
    const authorization = this.#byDecision.get(from);
    this.#byDecision.delete(from);
    if (authorization && to.decision === 'allow' && to.reasonCode === authorization.basis) {
      this.#byDecision.set(to, authorization);
    }
  }

  drop(decision: PermissionDecision): void {
    this.#byDecision.delete(decision);
  }

  confirm(
    decision: PermissionDecision,
    basis: ShellAuthorization['basis'],
    asked: ShellInvocation,
  ): ShellAuthorization | undefined {
    const found = this.#byDecision.get(decision);
    const isSame =
      found?.basis === basis &&
      found.toolName === asked.toolName &&
      found.dialect === asked.dialect &&
      found.command === asked.command &&
      found.cwd === asked.cwd &&
      (basis === 'rule-allow' || found.planIdentity === asked.planIdentity);
    return isSame && this.isCurrent(found) ? found : undefined;
  }

  isCurrent(authorization: ShellAuthorization): boolean {
    return (
      authorization.policyEpoch === this.#getPolicyEpoch() &&
      isSameFolder(folderIdentityOf(authorization.cwd), authorization.cwdIdentity)
    );
  }
}
