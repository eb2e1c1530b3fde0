import { randomBytes } from 'node:crypto';

// Where a command leaves its shell is where the next one of the conversation starts. The shell says so itself, at its end,
// among its error output; what it says is taken out again before anybody sees it.

export interface CwdProbeMarkers {
  readonly start: string;
  readonly end: string;
}

export interface CwdProbe extends CwdProbeMarkers {
  readonly script: string;
}

/** No path is longer. */
const MAX_REPORT_BYTES = 16 * 1024;

export function withCwdProbe(command: string): CwdProbe {
  const id = randomBytes(12).toString('hex');
  const start = `<qor-cwd-${id}>`;
  const end = `</qor-cwd-${id}>`;
  const report = `{ builtin printf %s "${start}"; builtin pwd -P; builtin printf %s "${end}"; } >&2`;
  // On the line of the command, so that its errors name the lines that its author sees.
  return { start, end, script: `trap '${report}' EXIT; ${command}` };
}

export class ShellCwdProbeFilter {
  reportedCwd: string | undefined;
  readonly #start: Buffer;
  readonly #end: Buffer;
  #pending: Buffer = Buffer.alloc(0);
  #isFlushed = false;

  constructor({ start, end }: CwdProbeMarkers) {
    this.#start = Buffer.from(start);
    this.#end = Buffer.from(end);
  }

  /** Answers what is output of the command. */
  push(bytes: Buffer): Buffer {
    if (this.#isFlushed) return bytes;
    const passed: Buffer[] = [];
    let rest = Buffer.concat([this.#pending, bytes]);
    for (;;) {
      const at = rest.indexOf(this.#start);
      if (at === -1) {
        const held = this.#heldTail(rest);
        passed.push(rest.subarray(0, rest.length - held));
        this.#pending = rest.subarray(rest.length - held);
        break;
      }
      const body = at + this.#start.length;
      const end = rest.indexOf(this.#end, body);
      if (end !== -1) {
        passed.push(rest.subarray(0, at));
        this.reportedCwd = rest.toString('utf8', body, end).replace(/\n$/, '');
        rest = rest.subarray(end + this.#end.length);
      } else if (rest.length - body > MAX_REPORT_BYTES) {
        passed.push(rest.subarray(0, body)); // somebody printed it by chance
        rest = rest.subarray(body);
      } else {
        passed.push(rest.subarray(0, at));
        this.#pending = rest.subarray(at);
        break;
      }
    }
    return Buffer.concat(passed);
  }

  flush(): Buffer {
    const held = this.#pending;
    this.#pending = Buffer.alloc(0);
    this.#isFlushed = true;
    return held;
  }

  /** How much of the end could be the beginning of a report. */
  #heldTail(bytes: Buffer): number {
    for (let length = Math.min(this.#start.length - 1, bytes.length); length > 0; length -= 1) {
      if (bytes.subarray(bytes.length - length).equals(this.#start.subarray(0, length))) return length;
    }
    return 0;
  }
}
