// The commands of a PowerShell text that run directly, and whether they are all that runs.
import type { VerifiedArgvProof } from '../floor/argv-proof.ts';
import type { StaticArgv } from '../contracts.ts';
import type { PowerShellAnalysisContext } from './analysis-context.ts';
import { checkPowerShellArguments } from './invocation.ts';
import { resolveVerifiedArgv } from '../floor/verified-argv.ts';
import { wildcardPattern } from './literal-values.ts';
import { makeStage, type PowerShellStage, visibleCommand } from './stage.ts';
import {
  controlKeyword,
  isNamed,
  isWord,
  type ParserStage,
  type PowerShellPipeline,
  type PowerShellWord,
} from './tokens.ts';
import { hasInFile } from './upload-sinks.ts';

/**
 * May return undefined to give no answer; resolveVerifiedArgv then decides.
 */
export type VerifiedArgvResolver = (argv: StaticArgv) => VerifiedArgvProof | undefined;

export interface PowerShellStaticProgram {
  readonly stages: readonly PowerShellStage[];
  /** A block of the text sends a file. */
  readonly nestedUpload: string | null;
  /** More may run than these stages, or other words than these. */
  readonly dynamic: boolean;
  /**
   * Set when the walk left nothing open and the single stage is proven to be a literal evaluation.
   * `dynamic` is true in that case too, so a reader has to look here before giving up on a dynamic
   * program.
   */
  readonly literalEvaluation: PowerShellStage | null;
  readonly encodedReason: string | null;
  /** Nothing is open but patterns of file names. */
  readonly permissionPatternData?: true;
}

/**
 * The key in the context's facts under which a VerifiedArgvResolver may lie. It is asked only for
 * a text of one plain command.
 */
export const VERIFIED_ARGV_RESOLVER = 'verified-argv-resolver';

/**
 * Where a stage stands. `depth` is 1 at the top; `direct` holds for top-level stages alone;
 * `inline` survives only while every step down is a `{` block of a stage that starts with a
 * control keyword; `pipelineId` is the index of the top-level pipeline, which nested stages
 * inherit.
 */
interface Place {
  readonly depth: number;
  readonly direct: boolean;
  readonly inline: boolean;
  readonly pipelineId: number;
}

/**
 * Collects the result of one recursive walk. `dynamic` only ever goes from false to true,
 * `nestedUpload` keeps the first find, and `stages` receives direct stages alone.
 */
class ProgramReading {
  readonly #context: PowerShellAnalysisContext;
  readonly #isSimple: boolean;
  readonly stages: PowerShellStage[] = [];
  nestedUpload: string | null = null;
  dynamic: boolean;
  deepest = 1;

  constructor(pipelines: readonly PowerShellPipeline[], context: PowerShellAnalysisContext) {
    const { facts } = context;
    const [only, ...others] = pipelines;
    this.#context = context;
    // The presence of either fact is enough; its value is not looked at.
    this.dynamic = facts.has('unproven-comment') || facts.has('unproven-background');
    // Simple means one pipeline of one stage that gives nothing a value. An empty text has no
    // `only` and is not simple. Patterns and the resolver are considered for simple texts alone.
    this.#isSimple = !this.dynamic && others.length === 0 && only?.stages.length === 1 && !givesValue(only);
  }

  read(pipelines: readonly PowerShellPipeline[], place: Place): void {
    this.deepest = Math.max(this.deepest, place.depth);
    for (const [index, pipeline] of pipelines.entries()) {
      if (givesValue(pipeline)) this.dynamic = true;
      // At the top each pipeline gets its own index; further down the index of the enclosing
      // top-level pipeline is kept.
      const at = place.direct ? { ...place, pipelineId: index } : place;
      for (const [number, stage] of pipeline.stages.entries()) this.#stage(stage, number, at);
    }
  }

  #stage(command: ParserStage, number: number, place: Place): void {
    const { depth, direct, inline, pipelineId } = place;
    this.#context.count('stages');
    this.#context.count('staticNodes');
    this.#context.count('staticArguments', command.tokens.length);
    // A control keyword counts only at the head of a pipeline, not behind a `|`.
    const keyword = number === 0 ? controlKeyword(command) : undefined;
    const below = { depth: depth + 1, direct: false, pipelineId };
    for (const token of command.tokens) {
      this.#context.count('staticChars', token.raw.length);
      if (token.kind === 'group') {
        // Any group leaves the program open, even an empty one, because its body does not become
        // part of `stages`. The body is still read, for its depth, the counts and uploads.
        this.dynamic = true;
        this.read(token.body, { ...below, inline: inline && token.open === '{' && keyword !== undefined });
      } else {
        if (token.nested.length > 0) this.dynamic = true;
        for (const pipelines of token.nested) this.read(pipelines, { ...below, inline: false });
      }
    }
    const stage = makeStage(command, number > 0, pipelineId);
    // A nested stage is not listed. It can only report an upload, and only from blocks such as `if
    // ($x) { Invoke-WebRequest -InFile a }`; inside parentheses or a block given to an ordinary
    // command `inline` is false.
    if (!direct) {
      if (inline && hasInFile(stage)) this.nestedUpload ??= `PowerShell upload sink (${stage.name} -InFile)`;
      return;
    }
    const pattern = this.#isSimple ? getChildItemPatternArgv(stage, this.#context) : undefined;
    // An argument without a known value leaves the program open, unless the pattern reading
    // accounts for every word.
    if (!pattern && stage.argv.includes(undefined)) this.dynamic = true;
    // With a pattern the proof is about the pattern words, since the plain argv still has gaps.
    const proof = this.#proof(pattern ?? stage.argv, stage.raw);
    const known: PowerShellStage = { ...stage, proof, ...(pattern && { permissionPatternArgv: pattern }) };
    if (!visibleCommand(known) || proof.kind === 'unproven') this.dynamic = true;
    this.stages.push(known);
  }

  #proof(argv: StaticArgv, raw: readonly string[]): VerifiedArgvProof {
    const resolver = this.#context.facts.get(VERIFIED_ARGV_RESOLVER) as VerifiedArgvResolver | undefined;
    const given = this.#isSimple ? resolver?.(argv) : undefined;
    return given ?? resolveVerifiedArgv(argv, 'powershell', raw, this.#context.visits);
  }
}

/**
 * Such a pipeline makes the program dynamic at whatever depth it stands, and keeps the text from
 * being simple.
 */
const givesValue = ({ assign, compound, key, container }: PowerShellPipeline): boolean =>
  assign.length > 0 || compound || key !== undefined || container === true;

/** `Get-ChildItem -Filter *.ts` is as good as known: nothing but a pattern can stand there. */
export function getChildItemPatternArgv(
  { command: { tokens }, argv }: PowerShellStage,
  context: PowerShellAnalysisContext,
): readonly string[] | undefined {
  const [first] = tokens;
  // The name is compared as it is written, so an alias does not match. When every value is known
  // there is no gap for a pattern to fill.
  if (!isNamed(first, 'get-childitem') || argv.every((value) => value !== undefined)) return undefined;
  // Relies on tokens and argv sharing their indexes. In `Get-ChildItem -Filter *.ts` with argv[2]
  // unknown, token 1 is `-Filter`, so wildcardPattern judges token 2.
  const words = tokens.map((token, index) => {
    if (argv[index] !== undefined) return argv[index];
    const before = tokens[index - 1];
    if (isWord(before) && /^-(?:filter|include|exclude)$/i.test(before.text)) return wildcardPattern(token);
    // The glued form: `-Filter:*.ts` splits into `-Filter` and `*.ts`, and only the second part
    // has to pass as a pattern.
    const [, parameter, value] = /^(-(?:filter|include|exclude)):(.+)$/is.exec(token.raw) ?? [];
    if (parameter === undefined || token.kind === 'group') return undefined;
    const pattern = wildcardPattern({ ...token, raw: value!, text: value! } satisfies PowerShellWord);
    return pattern && `${parameter}:${pattern}`;
  });
  // One word that stays unsettled gives up the whole reading.
  if (!words.every((word) => word !== undefined)) return undefined;
  // The patterns are handed over as if they were literal words; the result counts only when the
  // proof is complete and the command changes no state.
  const proof = resolveVerifiedArgv(words, 'powershell', words, context.visits);
  return proof.kind === 'static-complete' && !proof.changesState ? words : undefined;
}

export function buildPowerShellStaticProgram(
  pipelines: readonly PowerShellPipeline[],
  context: PowerShellAnalysisContext,
): PowerShellStaticProgram {
  // The first result is kept in the context and returned whatever pipelines come later, so one
  // context must serve one text.
  const known = context.facts.get('static-program') as PowerShellStaticProgram | undefined;
  if (known) return known;
  const reading = new ProgramReading(pipelines, context);
  reading.read(pipelines, { depth: 1, direct: true, inline: true, pipelineId: 0 });
  // The top level is depth 1 and costs no extra frame: `if ($x) { ls }` reaches depth 2 and asks
  // for one.
  context.requireAdditionalFrameDepth(reading.deepest - 1);
  const { stages, nestedUpload } = reading;
  const [only] = stages;
  const isEvaluation = ({ proof }: PowerShellStage) => proof.kind === 'literal-evaluation';
  const changesState = ({ proof }: PowerShellStage) => proof.kind === 'static-complete' && proof.changesState;
  // Has to test the walk's own `dynamic`: the program's flag below is true for every evaluation,
  // which would leave this null.
  const literalEvaluation = !reading.dynamic && stages.length === 1 && isEvaluation(only!) ? only! : null;
  const encodedReason = checkPowerShellArguments(
    stages.flatMap(({ argv }) => argv),
    stages.flatMap(({ raw }) => raw),
  );
  const isPatternData = stages.length === 1 && only!.permissionPatternArgv !== undefined && encodedReason === null;
  // Two things open a program that the walk found closed: a stage that evaluates text, and a
  // state-changing stage in company, since it may alter what the other stages do. Alone, a
  // state-changing stage does not.
  const program: PowerShellStaticProgram = {
    stages,
    nestedUpload,
    dynamic: reading.dynamic || stages.some(isEvaluation) || (stages.length > 1 && stages.some(changesState)),
    literalEvaluation,
    encodedReason,
    ...(isPatternData && { permissionPatternData: true }),
  };
  context.facts.set('static-program', program);
  return program;
}
