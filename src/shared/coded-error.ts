// What a caller can act on is a CodedError: its code names the case. Anything else thrown is a bug and keeps its stack.
export class CodedError extends Error {
  readonly code: string;

  constructor(code: string, message: string = code, options?: ErrorOptions) {
    super(message, options);
    this.name = 'CodedError';
    this.code = code;
  }
}
