/*
 * Reads and rewrites the JSON files that hold permission rules. Reading gives the raw document
 * beside its checked rules. Updating first checks that the file may be written and the approval
 * still holds, then reads, changes, checks and writes under one file lock. The caller supplies the
 * reading and the change, so documents with further fields can take the same path.
 */
import { isRecord } from '../../../shared/is-record.ts';
import { withFileLock } from '../../files/file-lock.ts';
import { readTrustedConfigFile } from '../../home/trust/config-trust.ts';
import { assertConfigWriteTrusted, writeTrustedConfigFile } from '../../home/trust/config-trust-write.ts';
import { StaleApprovalError } from '../answers/approvals-file.ts';
import type { ApprovalAuthority, StoredPermissionRule } from '../contracts.ts';
import { describeJsonParseError } from './json-position.ts';
import { RulesFileError } from './rules-file-error.ts';
import { inertPatternsOf, parseStoredRuleList, type RuleListOptions } from './stored-rule-list.ts';

// What the files of rules have in common, whosesoever rules they hold.

export interface RulesDocument {
  version: 1;
  rules: StoredPermissionRule[];
  updatedAt: string;
}

export interface ReadDocument {
  /**
   * As parsed, with only the version and the list of rules checked; a caller has to check other
   * fields itself.
   */
  readonly document: Record<string, unknown>;
  readonly rules: StoredPermissionRule[];
  /** The user has not looked at it yet: it may forbid, and allows nothing. */
  readonly isTrusted: boolean;
}

/** Nothing for a file that isn't there, or is blank. */
export function readRulesDocument(filePath: string, options: RuleListOptions = {}): ReadDocument | undefined {
  const file = readTrustedConfigFile(filePath);
  const text = file.status === 'absent' ? '' : file.bytes.toString('utf8');
  if (text.trim() === '') return undefined;
  const document = parseJson(filePath, text);
  if (!isRecord(document)) throw new RulesFileError(filePath, 'not an object');
  if (document.version !== 1) {
    // A missing version is refused too. JSON.stringify keeps the quotes of a text, so "1" can be
    // told from the number 1.
    throw new RulesFileError(filePath, `unsupported version ${JSON.stringify(document.version)}`);
  }
  // The whole list is checked before allow rules are dropped, so a broken allow rule fails an
  // untrusted file as well.
  const rules = parseStoredRuleList(filePath, document.rules, {
    ...options,
    sourceText: text,
    keepInertWildcards: 'all',
  });
  const isTrusted = file.status === 'trusted';
  return { document, rules: isTrusted ? rules : rules.filter(({ action }) => action !== 'allow'), isTrusted };
}

function parseJson(filePath: string, text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new RulesFileError(filePath, describeJsonParseError(error, text));
  }
}

export interface RulesUpdate<D extends RulesDocument> {
  readonly filePath: string;
  /** What is being done, for a refusal. */
  readonly writer: string;
  /** What the file holds now, or would begin with. */
  readonly read: () => D;
  /**
   * Changes the document in place; what it returns is not used.
   */
  readonly change: (document: D) => void;
  readonly specifiersOnly?: boolean;
  /** The answer by which the change was asked for. */
  readonly authority?: ApprovalAuthority;
}

export async function updateRulesDocument<D extends RulesDocument>(update: RulesUpdate<D>): Promise<D> {
  const { filePath, writer, authority } = update;
  assertConfigWriteTrusted(filePath, writer);
  // A change without an authority hangs on no answer and counts as current. The question is asked
  // again at the write, since an approval can lapse while this call waits for the lock.
  const isCurrent = () => authority?.isCurrent() ?? true;
  if (!isCurrent()) throw new StaleApprovalError();
  return withFileLock(filePath, () => {
    const document = update.read();
    // Taken before the change, so patterns that the file already held may stay, while one that the
    // change brings in is not on this list.
    const keepInertWildcards = inertPatternsOf(document.rules);
    update.change(document);
    const { specifiersOnly } = update;
    // A list that the change has spoiled throws here, before anything is written.
    document.rules = parseStoredRuleList(filePath, document.rules, { keepInertWildcards, specifiersOnly });
    document.updatedAt = new Date().toISOString();
    const text = `${JSON.stringify(document, null, 2)}\n`;
    if (!writeTrustedConfigFile(filePath, writer, text, { shouldCommit: isCurrent })) throw new StaleApprovalError();
    return document;
  });
}
