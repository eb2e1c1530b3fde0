// A line that an agent wants typed into a live shell is judged once, as bash, and then typed into bash or zsh. It must be
// one command that means the same in both, and leaves the shell as it was.
import { analyzeShellSource } from '../../shell-analysis/syntax/shell-parser.ts';
import { checkStatement } from './check-command.ts';
import { INTROSPECTION_DOLLAR_FORMS, INTROSPECTION_VARIABLE_NAMES } from './names.ts';
import type { CommandLineRefusal } from './refusals.ts';

export const MAX_AGENT_COMMAND_CHARS = 4096;
const MAX_WHITESPACE_RUN = 32;

const INVISIBLE = /[\p{Cf}\p{Zl}\p{Zp}\p{Co}\p{Cn}\p{Cs}\p{Default_Ignorable_Code_Point}]|[^\S ]/u;

/** Whether a text is one line that everybody can see. */
export function unprintableReason(line: string): CommandLineRefusal | null {
  if (/[\r\n\u0085\u2028\u2029]/.test(line)) return 'multi-line';
  if (/\p{Cc}/u.test(line)) return 'control-character';
  return INVISIBLE.test(line) ? 'invisible-character' : null;
}

export function checkAgentCommandLine(line: string): CommandLineRefusal | null {
  if (line.trim() === '') return 'empty';
  if (line.length > MAX_AGENT_COMMAND_CHARS) return 'too-long';
  const unprintable = unprintableReason(line);
  if (unprintable) return unprintable;
  if (new RegExp(`\\s{${MAX_WHITESPACE_RUN + 1}}`).test(line)) return 'whitespace-run';
  if (expandsHistory(line)) return 'history-expansion';
  if (line.includes('__qor_')) return 'shell-integration';
  if (line.includes('${(') || line.includes('${!')) return 'unchecked-construct';
  const dollars = scanDollars(line);
  if (dollars) return dollars;
  if (/(?<!\\)(?:\\\\)*\\$/.test(line)) return 'incomplete';
  const analysis = analyzeShellSource(line, 'bash');
  if (!analysis.ok) return 'incomplete';
  return hasComment(line) ? 'comment' : checkStatement(analysis.program);
}

/** Interactive shells look for "!" before anything else, and only single quotes and backslashes keep them from it. */
function expandsHistory(line: string): boolean {
  if (/^\s*\^/.test(line)) return true;
  const plain = line.replace(/\\.|'[^']*'/gs, (text) => (text.startsWith('\\') ? '' : "''"));
  return /(?<!\$\{)!(?![\s=(]|$)/.test(plain);
}

/** The places of all "$" that may expand. */
function* dollarsOf(line: string): Generator<string> {
  let isDouble = false;
  for (let index = 0; index < line.length; index += 1) {
    const char = line[index];
    if (char === '\\') index += 1;
    else if (char === '"') isDouble = !isDouble;
    else if (char === "'" && !isDouble) index = endOfQuote(line, index + 1, false);
    else if (char === '$' && line[index + 1] === "'" && !isDouble) index = endOfQuote(line, index + 2, true);
    else if (char === '$') yield line.slice(index);
  }
}

function endOfQuote(line: string, start: number, hasEscapes: boolean): number {
  for (let index = start; index < line.length; index += 1) {
    if (hasEscapes && line[index] === '\\') index += 1;
    else if (line[index] === "'") return index;
  }
  return line.length;
}

function scanDollars(line: string): CommandLineRefusal | null {
  for (const text of dollarsOf(line)) {
    if (/^\$\{?[=+~^]/.test(text)) return 'shell-divergent';
    if (/^\$\{[^{}]*@[A-Za-z]\}/.test(text) || INTROSPECTION_DOLLAR_FORMS.test(text)) return 'shell-introspection';
    const [, name] = /^\$\{?#?([A-Za-z_]\w*)/.exec(text) ?? [];
    if (name && INTROSPECTION_VARIABLE_NAMES.test(name)) return 'shell-introspection';
  }
  return null;
}

/** A "#" that begins a word. A quote or brace that is still open at the end counts too. */
function hasComment(line: string): boolean {
  const open: ('"' | '{')[] = [];
  let isWordStart = true;
  for (let index = 0; index < line.length; index += 1) {
    const char = line[index]!;
    const inside = open.at(-1);
    if (char === '#' && isWordStart && !inside) return true;
    isWordStart = !inside && /[\s;&|()<>`{}]/.test(char);
    if (char === '\\') index += 1;
    else if (char === '"') {
      if (inside === '"') open.pop();
      else open.push('"');
    } else if (char === '$' && line[index + 1] === '{') {
      open.push('{');
      index += 1;
    } else if (char === '}' && inside === '{') open.pop();
    else if (char === "'" && !open.includes('"')) {
      index = endOfQuote(line, index + 1, line[index - 1] === '$');
      if (index === line.length) return true;
    }
  }
  return open.length > 0;
}
