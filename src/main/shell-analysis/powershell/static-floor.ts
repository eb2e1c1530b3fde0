// What can be said of a PowerShell text from its words alone: whether it touches a secret or sends file data away, and
// whether everything that it does can be proven.
import type { AnalysisBudget, FloorSideFacts, StaticFloorResult } from '../contracts.ts';
import { ShellFloorContext } from '../floor/floor-context.ts';
import { ANALYSIS_LIMITS, RUNTIME_EVALUATION_REASON } from '../limits.ts';
import { bashStaticFloor, floorSideFacts, limitedFloor, withSideFacts } from '../floor/static-floor.ts';
import { scanArgvTransports } from '../floor/transports.ts';
import { analyzePowerShell, type PowerShellAnalysis } from './analysis.ts';
import { powerShellCommandEntry } from './catalogue.ts';
import { powerShellCredentialStore } from './credential-stores.ts';
import { nestedStagePrograms, reachablePowerShellStages } from './nested-programs.ts';
import { makeStage, payloadOf, type PowerShellStage, withoutCallOperator } from './stage.ts';
import { buildPowerShellStaticProgram } from './static-program.ts';
import type { ParserStage, PowerShellPipeline } from './tokens.ts';
import { powerShellUploadSink } from './upload-sinks.ts';

/** A program inside asked for more work than is allowed: what was found until then still counts. */
class NestedLimit extends Error {}

/**
 * Collects what is found over the whole text. The first secret and the first upload are kept and
 * later ones do not replace them, so the order of the calls decides which reason is shown. The
 * facts go from false to true and are not reset.
 */
class FloorReading {
  readonly #cwd: string | undefined;
  readonly #budget: AnalysisBudget;
  readonly #context = new ShellFloorContext('powershell');
  /**
   * Keyed by the command object, so that a command met both in the program and among the reachable
   * blocks has its inner programs read once.
   */
  readonly #inspected = new Map<ParserStage, FloorSideFacts>();
  readonly facts: FloorSideFacts = { network: false, readsPath: false, changesState: false };
  sensitive: string | null = null;
  exfiltration: string | null = null;

  constructor(cwd: string | undefined, budget: AnalysisBudget) {
    this.#cwd = cwd;
    this.#budget = budget;
  }

  get hasUnresolvedPath(): boolean {
    return this.#context.unresolvedPath;
  }

  /** What commands show that nobody can prove: of a text that cannot be parsed, or in a block of it. */
  readable(commands: readonly ParserStage[]): void {
    for (const command of commands) {
      const stage = withoutCallOperator(makeStage(command));
      // The call operator is already gone here, so both views are the same stage.
      this.#words(stage, stage);
    }
  }

  /**
   * Takes the command twice: `stage` with its words as they stand, whose numbering the payload
   * indexes follow, and `called` without the call operator, for checks that go by the command
   * name. The transport scan runs even when a secret is already known, because its facts are
   * needed too.
   */
  #words(stage: PowerShellStage, called: PowerShellStage) {
    this.sensitive ??= powerShellCredentialStore(called, this.#cwd, this.#context);
    const scan = scanArgvTransports(stage.argv, this.#cwd, this.#context, payloadOf(stage));
    this.sensitive ??= scan.sensitive;
    this.exfiltration ??= scan.exfiltration ?? powerShellUploadSink(called);
    return scan;
  }

  program(stages: readonly PowerShellStage[]): void {
    let pipeline = -1;
    let hasRead = false;
    for (const stage of stages) {
      if (stage.pipelineId !== pipeline) hasRead = false;
      pipeline = stage.pipelineId;
      const before = this.#context.unresolvedPath;
      const called = withoutCallOperator(stage);
      const scan = this.#words(stage, called);
      const inner = this.inspectBodies(stage);
      const effects = powerShellCommandEntry(called.name)?.effects ?? [];
      const reads = scan.readsPath || inner.readsPath || effects.includes('read');
      const hasNetwork = scan.network || inner.network;
      if (stage.fedByPipeline && hasRead && (hasNetwork || effects.includes('network'))) {
        this.exfiltration ??= 'PowerShell pipeline sends file data to a network command';
      }
      // Set after the check, so that a command's own reading does not count as data fed to it.
      hasRead ||= reads;
      const { proof } = stage;
      this.facts.readsPath ||= reads;
      this.facts.network ||= hasNetwork || effects.includes('network');
      // A command without a complete proof is taken to change something.
      this.facts.changesState ||= proof.kind !== 'static-complete' || proof.changesState;
      // For a proven command that just handles data, a word that looked like an unresolved path is
      // no path. The mark goes back to what earlier commands left.
      if (proof.kind === 'static-complete' && proof.dataOnly) this.#context.unresolvedPath = before;
    }
  }

  /** The programs that a command runs from its words. */
  inspectBodies(stage: PowerShellStage): FloorSideFacts {
    const known = this.#inspected.get(stage.command);
    if (known) return known;
    const found: FloorSideFacts = { network: false, readsPath: false, changesState: false };
    this.#inspected.set(stage.command, found);
    // The token counter is the same object for the programs at every level, so many small ones add
    // up to one total. The depth is a new number for each level and falls back on the way out.
    const budget = { tokens: this.#budget.tokens, depth: this.#budget.depth + 1 };
    for (const { text, dialect } of nestedStagePrograms(stage)) {
      const inner =
        dialect === 'powershell'
          ? powerShellTextFloor(text, this.#cwd, budget)
          : bashStaticFloor(text, this.#cwd, undefined, budget, powerShellTextFloor);
      // Findings are taken over before the limit is looked at, so they are still there when the
      // error ends the reading.
      this.sensitive ??= inner.sensitive;
      this.exfiltration ??= inner.exfiltration;
      if (inner.analysisLimited) throw new NestedLimit();
      const { network, readsPath } = floorSideFacts(inner);
      found.network ||= network;
      found.readsPath ||= readsPath;
    }
    // Added here as well as in `program`, because commands in blocks come through this method
    // alone.
    this.facts.network ||= found.network;
    this.facts.readsPath ||= found.readsPath;
    return found;
  }

  result(rest: Pick<StaticFloorResult, 'outcome'> & Partial<StaticFloorResult>): StaticFloorResult {
    const { sensitive, exfiltration } = this;
    // A secret or an upload outranks the given outcome, also that of a limited analysis.
    const outcome = sensitive || exfiltration ? 'visible-floor' : rest.outcome;
    return withSideFacts({ ...rest, outcome, sensitive, exfiltration }, this.facts);
  }
}

/**
 * Tries the cases from the least knowledge to the most: over the budget, analysis cut short, text
 * not parsed, and at last a program whose commands can be judged one by one. Each but the first
 * can still report an upload that shows in the text.
 */
export function powerShellStaticFloor(
  { syntax, context, analysisLimited, visibleUpload }: PowerShellAnalysis,
  cwd?: string,
  budget: AnalysisBudget = { tokens: { count: 0 }, depth: 0 },
): StaticFloorResult {
  // Changes the caller's object, which is how a nested text is charged to the text around it. A
  // call without a budget starts from zero.
  budget.tokens.count += context.visits.grammarRecords;
  if (budget.depth >= ANALYSIS_LIMITS.depth || budget.tokens.count > ANALYSIS_LIMITS.tokens) return limitedFloor();
  const reading = new FloorReading(cwd, budget);
  const limited = () => reading.result(limitedFloor());
  if (analysisLimited) {
    reading.exfiltration = visibleUpload;
    return limited();
  }
  if (!syntax.pipelines) {
    reading.readable(syntax.readable ?? []);
    reading.exfiltration ??= visibleUpload;
    // Nobody knows what the rest of the text does, so a change is assumed.
    reading.facts.changesState = true;
    const ordinaryAsk = `PowerShell syntax is not statically provable (${syntax.reason})`;
    return reading.result({ outcome: 'unproven', ordinaryAsk });
  }
  const program = buildPowerShellStaticProgram(syntax.pipelines, context);
  try {
    // The program comes before the reachable blocks, because it needs the pipeline order, and what
    // it inspected is then reused.
    reading.program(program.stages);
    inspectReachable(syntax.pipelines, reading);
  } catch (error) {
    // Any other error is a real failure and must not pass for a limit.
    if (!(error instanceof NestedLimit)) throw error;
    return limited();
  }
  reading.exfiltration ??= program.nestedUpload ?? visibleUpload;
  const { hasUnresolvedPath } = reading;
  const isOpen = program.dynamic && !program.permissionPatternData;
  const isUnproven = isOpen || program.encodedReason !== null || hasUnresolvedPath;
  // This can hold together with `isUnproven`: the text evaluates a literal at run time, but that
  // literal is known exactly. An unresolved path or an encoded part rules it out.
  const isExact = !hasUnresolvedPath && program.literalEvaluation !== null && program.encodedReason === null;
  return reading.result({
    outcome: isUnproven ? 'unproven' : 'static-complete',
    ...(isUnproven && { ordinaryAsk: program.encodedReason ?? RUNTIME_EVALUATION_REASON }),
    ...(isExact && { exactLiteralEvaluation: true }),
  });

  function inspectReachable(pipelines: readonly PowerShellPipeline[], into: FloorReading): void {
    const known = new Set(program.stages);
    for (const { stage } of reachablePowerShellStages(pipelines, program)) {
      // Runs for stages of the program too, where the stored result is returned at once.
      into.inspectBodies(stage);
      // in blocks too a secret is a secret
      if (!known.has(stage)) into.readable([stage.command]);
    }
  }
}

/**
 * An omitted budget is passed on as undefined, so the default above applies and each outer call
 * gets its own counter.
 */
export const powerShellTextFloor = (
  command: string,
  cwd: string | undefined,
  budget?: AnalysisBudget,
): StaticFloorResult => powerShellStaticFloor(analyzePowerShell(command), cwd, budget);
