import { createHash } from 'node:crypto';
import { canonicalStringify } from '../../../shared/canonical-json.ts';
import type { EffectiveOrigin } from '../../conversation/invocation-origin.ts';
import type { OperationPolicy, OperationRule, ToolInput } from '../contracts.ts';
import { InputValidationError } from '../input-check.ts';

// One plugin tool may stand for many operations. What a call does is then known only from its input, and an approval of
// it holds for exactly that input.
export interface ResolvedOperation {
  readonly operation: string;
  readonly rule: OperationRule;
  readonly intentHash: string;
}

export function resolveOperation(
  { discriminant, operations }: OperationPolicy,
  input: ToolInput,
  origin: EffectiveOrigin | undefined,
): ResolvedOperation {
  if (discriminant !== 'operation') throw new InputValidationError('unsupported discriminant');
  const operation = Object.hasOwn(input, 'operation') ? input['operation'] : undefined;
  if (typeof operation !== 'string') throw new InputValidationError("top-level string 'operation' is required");
  const rule = Object.hasOwn(operations, operation) ? operations[operation] : undefined;
  if (!rule) throw new InputValidationError(`unknown operation '${operation}'`);
  if ((origin === 'ui' || origin === 'mcp-app') && !rule.appVisible) {
    throw new InputValidationError(`operation '${operation}' is not app-visible`);
  }
  return { operation, rule, intentHash: intentHashOf(input) };
}

const intentHashOf = (input: unknown): string => createHash('sha256').update(canonicalStringify(input)).digest('hex');
