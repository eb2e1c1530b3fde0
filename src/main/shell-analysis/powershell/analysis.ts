// One PowerShell text, read once. Every later question about it uses that reading.
import { PowerShellAnalysisContext, PowerShellLimitError } from './analysis-context.ts';
import { parsePowerShellText, type PowerShellSyntax } from './parser.ts';
import { buildPowerShellStaticProgram, VERIFIED_ARGV_RESOLVER, type VerifiedArgvResolver } from './static-program.ts';
import { visibleInFileUpload } from './upload-sinks.ts';

export interface PowerShellAnalysis {
  readonly command: string;
  readonly syntax: PowerShellSyntax;
  readonly analysisLimited: boolean;
  readonly context: PowerShellAnalysisContext;
  /** Seen in the text before it was parsed. */
  readonly visibleUpload: string | null;
}

const PRESCANNED_CHARACTERS = 32 * 1024;

export function analyzePowerShell(command: string, resolver?: VerifiedArgvResolver): PowerShellAnalysis {
  const context = new PowerShellAnalysisContext();
  // Must happen before parsing: the later steps are handed only the context and can find the
  // resolver nowhere else.
  if (resolver) context.facts.set(VERIFIED_ARGV_RESOLVER, resolver);
  // Runs outside the limits, so a text too long for enter still has its first 32,768 characters
  // looked at.
  const visibleUpload = visibleInFileUpload(command.slice(0, PRESCANNED_CHARACTERS));
  let syntax: PowerShellSyntax;
  try {
    // Stands before the inner try, because a refused enter must not be followed by leave.
    context.enter(command);
    try {
      syntax = parsePowerShellText(command, context);
      if (syntax.pipelines) buildPowerShellStaticProgram(syntax.pipelines, context);
    } finally {
      context.leave();
    }
  } catch (error) {
    // Only a reached limit becomes a result, with null pipelines and the reason; any other error
    // goes on to the caller.
    if (!(error instanceof PowerShellLimitError)) throw error;
    syntax = { pipelines: null, reason: error.message };
  }
  return { command, syntax, analysisLimited: context.limited, context, visibleUpload };
}
