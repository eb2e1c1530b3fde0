import type { ShellCommandStatement, ShellStatement, ShellWord } from '../../shell-analysis/syntax/command-model.ts';
import type { PreparedShellCommand, StaticArgv } from '../../shell-analysis/contracts.ts';
import { SHELL_LITERAL_LIMITS } from '../../shell-analysis/limits.ts';
import { heredocLiteralSupport } from '../../shell-analysis/prepared-command.ts';
import { shellRuleInspectionChecks as checks, shellWordValues } from '../../shell-analysis/rule-inspection.ts';
import { nestedStatements } from '../../shell-analysis/syntax/nested-statements.ts';

// A command that writes a long file from quoted text is short, apart from that text. It is judged by its own length when
// nothing can run what the text holds.

const { commandLength: MAX_COMMAND, heredocDataBytes: MAX_DATA } = SHELL_LITERAL_LIMITS;

/** The command without the length of its data. Nothing when it has none, or when that could be more than text. */
export function stripHeredocLiteralData(command: string): PreparedShellCommand | undefined {
  if (!command.includes('<<') || command.length > MAX_COMMAND + MAX_DATA) return undefined;
  const parsed = heredocLiteralSupport.parse(command);
  if (!parsed.analysis.ok) return undefined;
  const data = new HeredocData();
  if (!data.collect(parsed.analysis.program) || data.words.length === 0 || data.bytes > MAX_DATA) return undefined;
  heredocLiteralSupport.markStripped(parsed, data.characters, data.words);
  return parsed;
}

class HeredocData {
  readonly words: ShellWord[] = [];
  bytes = 0;
  characters = 0;

  /** False where something could make more of the data than text. */
  collect(statement: ShellStatement): boolean {
    switch (statement.kind) {
      case 'command':
        return this.#command(statement);
      case 'redirected':
        return !statement.redirects.some(({ data }) => data) && this.collect(statement.body);
      case 'unsupported':
        return false;
      case 'sequence':
      case 'pipeline':
      case 'and':
      case 'or':
      case 'if':
      case 'while':
      case 'for':
      case 'function':
      case 'subshell':
      case 'background':
      case 'negate':
        return nestedStatements(statement).every((each) => this.collect(each));
    }
  }

  #command({ words, redirects }: ShellCommandStatement): boolean {
    if (words.some(({ parts }) => parts.some(({ kind }) => kind === 'unknown'))) return false;
    const argv = words.map(shellWordValues.staticValue);
    const heredocs = redirects.filter(({ data }) => data);
    return heredocs.length === 0 || (readsData(argv) && heredocs.every((heredoc) => this.#heredoc(heredoc)));
  }

  #heredoc({ data, heredocQuoted, literalDataBytes }: ShellCommandStatement['redirects'][number]): boolean {
    const [part, ...others] = data?.parts ?? [];
    const isLiteral = others.length === 0 && (part === undefined || part.kind === 'literal');
    if (!data || !heredocQuoted || !isLiteral || (part && literalDataBytes === undefined)) return false;
    this.words.push(data);
    this.bytes += literalDataBytes ?? 0;
    this.characters += part?.kind === 'literal' ? part.value.length : 0;
    return true;
  }
}

function readsData(argv: StaticArgv): boolean {
  const { ordinaryAsk, runtimeArgv, index } = checks.analyseWrappers(argv);
  const program = argv[index];
  const isPlain = !argv.includes(undefined) && ordinaryAsk === undefined && !runtimeArgv;
  return isPlain && program !== undefined && checks.readsHeredocData(program);
}
