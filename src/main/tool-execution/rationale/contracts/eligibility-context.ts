/*
 * Tells whether an unknown value is a host eligibility context, once as a predicate and once as an
 * assertion that throws a TypeError, both by the same shape.
 */
import { hasShape, isBoolean, isText, type Shape } from './fields.ts';
import type { HostRationaleEligibilityContext } from './records.ts';

const isPrefix = isText(160);
const ELIGIBILITY_CONTEXT: Shape<HostRationaleEligibilityContext> = {
  headless: isBoolean,
  forceModal: isBoolean,
  // Null stands for no prefix, while a blank one or one over 160 characters is refused.
  approvalReasonPrefix: (value) => value === null || isPrefix(value),
};
export const isValidEligibilityContext = (value: unknown): value is HostRationaleEligibilityContext =>
  hasShape(value, ELIGIBILITY_CONTEXT);

export function assertHostRationaleEligibilityContext(
  value: unknown,
): asserts value is HostRationaleEligibilityContext {
  if (!isValidEligibilityContext(value)) throw new TypeError('invalid host rationale eligibility context');
}
