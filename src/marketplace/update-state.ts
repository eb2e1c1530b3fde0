// Where the update of an installed package stands, and whether it waits for the user.
const NEEDS_USER = {
  'needs-review': true,
  manual: true,
  failed: true,
  'applied-not-running': true,
  'approval-pending': true,
  automatic: false,
  waiting: false,
  applied: false,
} as const;

export type UpdateState = keyof typeof NEEDS_USER;

export function updateNeedsUser(state: UpdateState): boolean {
  if (!Object.hasOwn(NEEDS_USER, state)) throw new Error(`unknown update state ${state}`);
  return NEEDS_USER[state];
}

export function updateViewNeedsUser(view: { state: UpdateState; escalated?: boolean }): boolean {
  return updateNeedsUser(view.state) || (view.state === 'waiting' && view.escalated === true);
}
