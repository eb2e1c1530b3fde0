import { CodedError } from '../../../shared/coded-error.ts';
import { displayPath } from '../../home/display-path.ts';

/** A file of rules can't be understood. What it forbids is unknown, so nothing that it governs may run. */
export class RulesFileError extends CodedError {
  readonly filePath: string;

  constructor(filePath: string, detail: string) {
    super('rules-file-unavailable', `${displayPath(filePath)}: ${detail}`);
    this.name = 'RulesFileError';
    this.filePath = filePath;
  }
}
