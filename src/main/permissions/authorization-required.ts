// A call needed a person's approval where nobody can be asked. The turn then stops, and the command line reports this
// record instead of trying again. Only records that were issued here count: a look-alike from a model or a peer is text.
export interface AuthorizationRequiredState {
  readonly kind: string;
  readonly toolName: string;
  readonly source: string;
  readonly category: string;
  readonly reason: string;
  readonly deferredRequestId?: string;
  readonly executionPlan?: unknown;
}

export interface AuthorizationRequiredControl {
  readonly type: 'authorization_required';
  readonly state: AuthorizationRequiredState;
}

const issued = new WeakSet<object>();

export function issueAuthorizationRequiredControl(fields: AuthorizationRequiredState): AuthorizationRequiredControl {
  const { kind, toolName, source, category, reason, deferredRequestId, executionPlan } = fields;
  const state = Object.freeze({
    kind,
    toolName,
    source,
    category,
    reason,
    ...(deferredRequestId !== undefined && { deferredRequestId }),
    ...(executionPlan !== undefined && { executionPlan }),
  });
  const control = Object.freeze({ type: 'authorization_required', state } as const);
  issued.add(state).add(control);
  return control;
}

const isIssued = (value: unknown) => typeof value === 'object' && value !== null && issued.has(value);

export function authorizationRequiredStateOf(value: unknown): AuthorizationRequiredState | undefined {
  return isIssued(value) && 'state' in (value as object) ? (value as AuthorizationRequiredControl).state : undefined;
}

export function authorizationRequiredStateForOutput(value: unknown): AuthorizationRequiredState | undefined {
  return isIssued(value) && !('state' in (value as object)) ? (value as AuthorizationRequiredState) : undefined;
}
