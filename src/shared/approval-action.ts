/*
 * Picks a translated sentence for an approval request and fills in the name of the file concerned,
 * if there is one. Known file tools and paths outside the allowed folders get a sentence of their
 * own; the rest falls back to a text for the tool's category. A character limit selects shorter
 * category texts and clips the file name, never the sentence around it.
 */
import type { ApprovalRequestFacts } from './approval.ts';
import { isRecord } from './is-record.ts';

// What a question is about, in one short sentence: the title of its card and the line of its notification.

type Translate = (key: string, vars?: Record<string, string>) => string;

export type DescribedApproval = Pick<ApprovalRequestFacts, 'toolName' | 'toolCategory' | 'kind'> & {
  readonly args?: unknown;
  readonly target?: { readonly filePath: string } | undefined;
  readonly outOfAllowedDir?: { readonly candidatePath: string } | undefined;
};

/**
 * A tool that is not listed gets the text of its category, even if its arguments name a file.
 */
const FILE_TOOLS = new Map([
  ['write_file', 'approvalAction.writeFile'],
  ['append_file', 'approvalAction.writeFile'],
  ['edit_file', 'approvalAction.editFile'],
  ['read_file', 'approvalAction.readFile'],
]);

const SHORT = {
  read: 'approvalAction.read',
  write: 'approvalAction.write',
  network: 'approvalAction.network',
  shell: 'approvalAction.shell',
  meta: 'approvalAction.meta',
};

const LONG = {
  read: 'toolApprovalDialog.impactRead',
  write: 'toolApprovalDialog.impactWrite',
  network: 'toolApprovalDialog.impactNetwork',
  shell: 'toolApprovalDialog.impactShell',
  meta: 'toolApprovalDialog.impactMeta',
};

export function describeApprovalAction(request: DescribedApproval, t: Translate, maxCharacters?: number): string {
  const target = fileNameOf(request);
  const key = fileKeyOf(request);
  // A file tool without a file name falls through to the category text, while a request outside
  // the allowed folders keeps its sentence with an empty name.
  if (key && (target || request.kind === 'out-of-allowed-dir')) return fill(key, target, t, maxCharacters);
  const texts = maxCharacters === undefined ? LONG : SHORT;
  // A category unknown at run time reads as `meta`.
  return t(texts[request.toolCategory] ?? texts.meta);
}

function fileKeyOf({ kind, toolCategory, toolName }: DescribedApproval): string | undefined {
  if (kind !== 'out-of-allowed-dir') return FILE_TOOLS.get(toolName);
  return toolCategory === 'read' ? 'approvalAction.outsideDirectory' : 'approvalAction.outsideDirectoryWrite';
}

function fileNameOf({ args, target, outOfAllowedDir }: DescribedApproval): string {
  const given = isRecord(args) ? args : {};
  // The first non-empty string wins, so the request's own fields come before the raw arguments.
  const path = [target?.filePath, outOfAllowedDir?.candidatePath, given['path'], given['filePath']].find(
    (candidate) => typeof candidate === 'string' && candidate !== '',
  ) as string | undefined;
  // Splits at both kinds of slash and skips empty ends: `/home/notes/` gives `notes`, and `/`
  // alone gives an empty name.
  return path?.split(/[\\/]/).findLast((segment) => segment !== '') ?? '';
}

function fill(key: string, target: string, t: Translate, maxCharacters: number | undefined): string {
  if (maxCharacters === undefined) return t(key, { target });
  // Measures the sentence without a name: with a limit of 30 and 22 characters of text, 8 remain.
  // At least one is granted, so a long sentence can still exceed the limit.
  const room = maxCharacters - Array.from(t(key, { target: '' })).length;
  return t(key, { target: clipCharacters(target, Math.max(1, room)) });
}

/** Counted as people see them written, not in code units. */
export function clipCharacters(text: string, most: number): string {
  const characters = Array.from(text);
  // The ellipsis counts too: `report.txt` at 6 becomes `repor…`.
  return characters.length > most ? `${characters.slice(0, most - 1).join('')}…` : text;
}
