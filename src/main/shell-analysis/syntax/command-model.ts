// The tree that every judgement about a shell command line reads. What the analysis does not understand is in it as
// an "unsupported" statement or an "unknown" part: visible to every reader, never guessed.
export type ShellDialect = 'bash' | 'posix';

/** `start` and `end` are UTF-8 byte offsets in the analysed text, `raw` is the text between them. */
export interface SourceSpan {
  start: number;
  end: number;
  raw: string;
}

export interface ShellWord {
  source: SourceSpan;
  parts: WordPart[];
  /** The word yields an argument even if it expands to nothing. */
  preservesEmpty: boolean;
}

export type WordPart =
  | { kind: 'literal'; value: string }
  | { kind: 'pattern'; value: '*' | '?' }
  | { kind: 'unquoted-bracket'; value: '[' | ']' }
  | { kind: 'parameter'; name: string; quoted: boolean; index?: number | '@' }
  | { kind: 'parameter-choice'; name: string; operator: '-' | ':-' | '+' | ':+'; quoted: boolean; operand: ShellWord }
  | { kind: 'unicode-escaped'; value: string }
  | { kind: 'arithmetic-data'; variables: string[] }
  | { kind: 'substitution'; body: ShellStatement; process: boolean; backquotes: boolean; quoted: boolean }
  | { kind: 'unknown'; reason: string };

export interface ShellAssignment {
  name: string;
  append: boolean;
  source: SourceSpan;
  value: ShellWord;
  /** The members of `name=( ... )`. */
  elements?: ShellWord[];
  /** A bare name after `export` or `readonly`. */
  declarationOnly?: true;
}

export interface ShellRedirect {
  source: SourceSpan;
  effect: 'read' | 'write';
  /** `2>&1` and its like: no file is opened. */
  descriptor: boolean;
  fileDescriptor?: number;
  target?: ShellWord;
  /** The body of a here-document, or the word of a here-string. */
  data?: ShellWord;
  heredocQuoted?: boolean;
  literalDataBytes?: number;
}

interface Located {
  source: SourceSpan;
}

export interface ShellCommandStatement extends Located {
  kind: 'command';
  words: ShellWord[];
  assignments: ShellAssignment[];
  /** "current": the assignments stay in the shell; "command": they are for this command alone. */
  assignmentScope: 'current' | 'command';
  redirects: ShellRedirect[];
  testForm?: 'double-bracket';
}

export interface ShellSequence extends Located {
  kind: 'sequence';
  statements: ShellStatement[];
}

export type ShellStatement =
  | ShellCommandStatement
  | ShellSequence
  | ({ kind: 'pipeline'; statements: ShellStatement[] } & Located)
  | ({ kind: 'and' | 'or'; left: ShellStatement; right: ShellStatement } & Located)
  | ({ kind: 'subshell'; body: ShellStatement } & Located)
  | ({ kind: 'for'; name: string; values: ShellWord[] | null; body: ShellStatement } & Located)
  | ({ kind: 'while'; until: boolean; condition: ShellStatement; body: ShellStatement } & Located)
  | ({ kind: 'if'; condition: ShellStatement; consequent: ShellStatement; alternate: ShellStatement } & Located)
  | ({ kind: 'function'; name: string; body: ShellStatement } & Located)
  | ({ kind: 'negate' | 'background'; body: ShellStatement } & Located)
  | ({ kind: 'redirected'; body: ShellStatement; redirects: ShellRedirect[] } & Located)
  | ({
      kind: 'unsupported';
      reason: string;
      redirected?: { body: ShellStatement; redirects: ShellRedirect[] };
    } & Located);

export type ShellCommandAnalysis =
  | { ok: true; program: ShellSequence; totalTokens: number }
  | { ok: false; reason: string };
