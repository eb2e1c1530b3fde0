import { CodedError } from '../../../shared/coded-error.ts';

/** What the user wrote is no rule, or none that may be saved. */
export class RuleSpecifierError extends CodedError {
  readonly specifier: string;

  constructor(specifier: string, reason: string) {
    super('invalid-rule', `Invalid permission rule "${specifier}": ${reason}`);
    this.name = 'RuleSpecifierError';
    this.specifier = specifier;
  }
}
