import { CodedError } from '../../shared/coded-error.ts';

// Everything behind the executor compares inputs as texts, stores and copies them. That holds for plain JSON only, and
// only for so many levels: beyond them two different inputs could pass for one.
const MAX_INPUT_DEPTH = 64;

/** The call's input is at fault, not the tool: the model is told, and may try again. */
export class InputValidationError extends CodedError {
  constructor(message: string, options?: ErrorOptions) {
    super('invalid-tool-input', message, options);
    this.name = 'InputValidationError';
  }
}

export function assertJsonInput(input: unknown): void {
  visit(input, new Set());
}

function visit(value: unknown, path: Set<object>): void {
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return;
  if (typeof value === 'number') {
    if (!Number.isFinite(value)) throw new InputValidationError('input contains a non-finite number');
    return;
  }
  if (typeof value !== 'object') throw new InputValidationError(`input contains non-JSON value '${typeof value}'`);
  if (path.has(value)) throw new InputValidationError('input contains a cycle');
  if (path.size >= MAX_INPUT_DEPTH) throw new InputValidationError('input is nested too deeply');
  path.add(value);
  if (!Array.isArray(value) && !isPlain(value)) {
    throw new InputValidationError('input must contain only plain JSON objects');
  }
  for (const member of Array.isArray(value) ? value : Object.values(value)) visit(member, path);
  path.delete(value);
}

function isPlain(value: object): boolean {
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === null || prototype === Object.prototype;
}
