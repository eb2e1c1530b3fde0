// The records that the parts of the analysis hand to one another and to its users. Types alone: the parts need each
// other, and a module without code closes no circle.
import type {
  ShellAssignment,
  ShellCommandAnalysis,
  ShellCommandStatement,
  ShellDialect,
  ShellRedirect,
  ShellStatement,
  ShellWord,
  SourceSpan,
} from './syntax/command-model.ts';

export type PathEffect = 'read' | 'write';
/** The words of a command; a word whose value is only known at run time is absent. */
export type StaticArgv = readonly (string | undefined)[];

export type EnvironmentTransition =
  | { kind: 'reset' }
  | { kind: 'set'; assignment: ShellAssignment }
  | { kind: 'unset'; name: string }
  | { kind: 'cwd'; path: ShellWord };

/** A command without the wrappers in front of it (`env`, `nice`, `timeout` ...), and what these change for it. */
export interface EffectiveCommand {
  words: ShellWord[];
  assignments: ShellAssignment[];
  environment: ShellAssignment[];
  unsetEnvironment: string[];
  resetEnvironment: boolean;
  environmentTransitions: EnvironmentTransition[];
  wrappers: string[];
  /** Paths that the wrappers read: programs named by a path, working directories. */
  wrapperPaths: ShellWord[];
  cwd?: ShellWord;
  /** Why stripping stopped at something that it cannot model. */
  unsupported?: string;
}

export interface ArgvRange {
  from: number;
  to: number;
}

/** Where the program stands behind a chain of wrappers; see `bindWrapperChain`. */
export interface WrapperBinding {
  index: number;
  code?: { range: ArgvRange };
  /** The first reason why the binding is not proven. */
  ordinaryAsk?: string;
  runtimeArgv?: boolean;
  candidateRange?: ArgvRange;
  nestedDialect?: boolean;
}

export interface OperandCandidate {
  value: string;
  index: number;
  effect?: PathEffect;
  deleteIntent?: true;
  /** The path is checked, and then the command is refused all the same. */
  refuseAfterCheck?: true;
}

/** What each word of a command is: a path, data, program text, or another command. */
export interface OperandSlots {
  nonPathIndices: Set<number>;
  programIndices?: Set<number>;
  extraCandidates: OperandCandidate[];
  nestedCommands: { value: string; index: number }[];
  /** Why the program runs text that only exists at run time. */
  dynamicExecution: string | null;
  childCommandIndex?: number;
  unknownWriteTarget?: string;
  defaultConfigDisabled?: boolean;
  operandEffect?: 'read';
}

export interface EmbeddedProgram {
  text: string;
  dialect: ShellDialect | 'powershell';
  /** The word that carries it; the length of the argv for a program read from standard input. */
  index: number;
}

export interface ProjectedState {
  cwd: string | null;
  environment: ReadonlyMap<string, string | undefined>;
  unsetVariables: readonly string[];
}

export interface ShellWalkOptions {
  dialect: ShellDialect;
  /** Variables of the host that the text starts with. */
  environment: Readonly<Record<string, string | undefined>>;
  /** POSIX paths of a guest: they are taken as they stand where this host has no such name. */
  guestPosixPaths?: boolean;
  /** The shell that will run the text writes `\u` escapes in UTF-8. */
  unicodeEscapes?: boolean;
}

/** What the walk knows at one simple command. */
export interface ShellCommandContext {
  node: ShellCommandStatement;
  original: ShellCommandStatement;
  effective: EffectiveCommand;
  argv: StaticArgv;
  environment: ReadonlyMap<string, string | undefined>;
  exportedEnvironment: ReadonlyMap<string, string | undefined>;
  unsetVariables: readonly string[];
  cwd: string | null;
  dialect: ShellDialect;
  builtin: boolean;
  functionCall: boolean;
  definedFunctions: readonly string[];
  recursiveFunction: boolean;
  backquote: boolean;
  fromPipe: boolean;
  pipeline?: readonly ShellStatement[];
  inputRedirect?: ShellRedirect;
  inspectNested(text: string, dialect: ShellDialect, state?: ProjectedState, source?: SourceSpan): void;
}

export type PathKind = 'directory' | 'executable' | 'redirect';

/** The variables of the walk at the point of a redirection. */
export interface RedirectState {
  cwd: string | null;
  variables: ReadonlyMap<string, string | undefined>;
  unsetVariables: ReadonlySet<string>;
  /** Names that the text itself has set: their values no longer come from the host. */
  assigned: ReadonlySet<string>;
}

export interface ShellExecutionVisitor {
  analysisTokens?(count: number): void;
  path?(path: string, candidate: string, cwd: string | null, effect: PathEffect, kind?: PathKind): void;
  /** A path that the command deletes. */
  deletedPath?(path: string, candidate: string, cwd: string | null): void;
  word?(word: ShellWord): void;
  command?(context: ShellCommandContext): void;
  /** Answers true to go on behind a state that the walk could not establish. */
  unresolvedState?(error: Error & { operand?: string }): boolean | void;
  unresolvedWord?(word: ShellWord, error: Error & { operand?: string }): boolean | void;
  resolvedRedirect?(word: ShellWord, source: SourceSpan, effect: PathEffect, state: RedirectState): void;
  unresolvedPath?(
    text: string,
    source: SourceSpan,
    effect: PathEffect,
    error?: Error & { operand?: string },
    kind?: PathKind,
  ): boolean | void;
}

export type ShellPathViolationKind =
  | 'dynamic-path'
  | 'invalid-path'
  | 'sensitive-path'
  | 'sandbox-boundary'
  | 'analysis-limit';

export interface ShellPathViolation {
  kind: ShellPathViolationKind;
  reason: string;
  path?: string;
  candidate?: string;
}

/** Shared by a root text and every program nested in it. */
export interface AnalysisBudget {
  tokens: { count: number };
  depth: number;
}

/** What can be said of a command line without running it. */
export interface StaticFloorResult {
  outcome: 'static-complete' | 'visible-floor' | 'unproven';
  /** The pattern of the sensitive path that the command touches. */
  sensitive: string | null;
  /** How the command would send file data away. */
  exfiltration: string | null;
  ordinaryAsk?: string;
  exactLiteralEvaluation?: true;
  analysisLimited?: true;
}

/** Facts that a nested analysis hands up beside its result. */
export interface FloorSideFacts {
  network: boolean;
  readsPath: boolean;
  changesState: boolean;
}

/** A Bash text that was parsed once, with what later questions about it found out. */
export interface PreparedShellCommand {
  command: string;
  analysis: ShellCommandAnalysis;
  facts: Map<string, unknown>;
  parserError?: unknown;
}
