// Takes the output of a shell apart: text, control sequences, and the strings in which the shell reports about itself.
const [ESC, BEL, CSI, ST, OSC] = ['\x1b', '\x07', '\x9b', '\x9c', '\x9d'] as const;
/**
 * These open the other control strings as a single character. Their two-character forms, such as
 * ESC P, are recognised in #takeAfterEscape.
 */
const OTHER_STRINGS = new Set(['\x90', '\x98', '\x9e', '\x9f']);
/**
 * Bounds what is held back for a string that is never closed.
 */
const MAX_OSC_PAYLOAD_CHARS = 65_536;
/**
 * Further parameter characters are still shown, but onSequence does not get them.
 */
const MAX_CSI_PARAM_CHARS = 64;

type State = 'text' | 'escape' | 'params' | 'charset' | 'string';

interface ControlString {
  /** How it was opened. Held back until it is known whether the window may see it. */
  readonly introducer: string;
  readonly isOsc: boolean;
  payload: string;
  overflowed: boolean;
  /**
   * Set on overflow only. Nothing more of the string is then shown, not even its terminator.
   */
  hidden: boolean;
  /**
   * The last character was an ESC, which ends the string if a backslash follows.
   */
  escaped: boolean;
}

interface ScannerNeeds {
  readonly onText: (text: string) => void;
  readonly onSequence: (params: string, final: string) => void;
  /** Answers what the window sees in the place of the string, or nothing when it sees the string itself. */
  readonly onReport: (payload: string) => string | undefined;
}

/**
 * Keeps its place between chunks, so one instance belongs to one stream. Text gathers in #text for
 * onText, and what the window sees gathers in #display. Sequences and reports are passed on as
 * soon as they are complete, before the text gathered so far; a callback that needs that text
 * first can call flush.
 */
export class OutputScanner {
  readonly #needs: ScannerNeeds;
  #state: State = 'text';
  #params = '';
  /**
   * While this is set it takes the characters, whatever #state holds.
   */
  #string: ControlString | undefined;
  #text = '';
  #display = '';

  constructor(needs: ScannerNeeds) {
    this.#needs = needs;
  }

  /** Answers what the window is to be shown. A sequence may begin in one chunk and end in a later one. */
  scan(chunk: string): string {
    let index = 0;
    while (index < chunk.length) {
      // Outside plain text the run is empty, so each character goes through #take.
      const end = this.#state === 'text' && !this.#string ? endOfText(chunk, index) : index;
      if (end === index) {
        this.#take(chunk[index]!);
        index += 1;
        continue;
      }
      const text = chunk.slice(index, end); // most of the output, so it is not read piece by piece
      this.#text += text;
      this.#display += text;
      index = end;
    }
    this.flush();
    const display = this.#display;
    this.#display = '';
    return display;
  }

  flush(): void {
    if (this.#text === '') return;
    const text = this.#text;
    this.#text = '';
    this.#needs.onText(text);
  }

  #take(char: string): void {
    if (this.#string) return this.#takeInString(this.#string, char);
    // An ESC also breaks off an unfinished sequence. What was already shown of that stays shown,
    // and onSequence is not called for it.
    if (char === ESC) {
      this.#showPendingEscape();
      this.#state = 'escape';
    } else if (char === OSC || OTHER_STRINGS.has(char)) {
      this.#showPendingEscape();
      this.#open(char, char === OSC);
    } else if (char === CSI || char === ST) {
      this.#showPendingEscape();
      this.#display += char;
      this.#params = '';
      this.#state = char === CSI ? 'params' : 'text';
    } else {
      this.#takeInSequence(char);
    }
  }

  #takeInSequence(char: string): void {
    switch (this.#state) {
      case 'escape':
        return this.#takeAfterEscape(char);
      case 'params':
        // A character from @ to ~ ends the sequence: for ESC[1;31m, onSequence gets "1;31" and
        // "m".
        if (char >= '\x40' && char <= '\x7e') {
          this.#needs.onSequence(this.#params, char);
          this.#state = 'text';
        } else if (this.#params.length < MAX_CSI_PARAM_CHARS) {
          this.#params += char;
        }
        break;
      // One character follows the designator, as the B in ESC ( B. It is shown but is not text.
      case 'charset':
        this.#state = 'text';
        break;
      default:
        this.#text += char;
    }
    this.#display += char;
  }

  #takeAfterEscape(char: string): void {
    // Nothing is shown yet, since onReport may replace the whole string, its opening included.
    if (char === ']') return this.#open(ESC + char, true);
    this.#display += ESC + char;
    this.#params = '';
    this.#state = char === '[' ? 'params' : '()*+#%'.includes(char) ? 'charset' : 'text';
    // The introducer went to the display above, so it must not be added a second time.
    if ('P_^X'.includes(char)) this.#open('', false);
  }

  #open(introducer: string, isOsc: boolean): void {
    if (!isOsc) this.#display += introducer;
    this.#string = { introducer, isOsc, payload: '', overflowed: false, hidden: false, escaped: false };
  }

  #takeInString(string: ControlString, char: string): void {
    // The ESC was held back. If no backslash follows it belongs to the contents, and the present
    // character is then looked at as usual, so it may be an ESC itself.
    if (string.escaped) {
      string.escaped = false;
      if (char === '\\') return this.#close(string, ESC + char);
      this.#add(string, ESC);
    }
    if (char === ESC) string.escaped = true;
    else if (char === ST || (char === BEL && string.isOsc)) this.#close(string, char);
    else this.#add(string, char);
  }

  #add(string: ControlString, char: string): void {
    if (string.isOsc && !string.overflowed) {
      // The 65,537th character brings the overflow. What was held back is then released in one go,
      // unless it is hidden, and the rest is passed on as it comes without a report.
      if (string.payload.length < MAX_OSC_PAYLOAD_CHARS) {
        string.payload += char;
        return;
      }
      string.overflowed = true;
      string.hidden = string.payload.startsWith('133;E;'); // it carries what the user types
      if (!string.hidden) this.#display += string.introducer + string.payload;
    }
    if (!string.hidden) this.#display += char;
  }

  #close(string: ControlString, terminator: string): void {
    this.#string = undefined;
    this.#state = 'text';
    if (!string.isOsc || string.overflowed) {
      if (!string.hidden) this.#display += terminator;
      return;
    }
    const { introducer, payload } = string;
    // An empty answer removes the string from the display; undefined shows it exactly as it came.
    this.#display += this.#needs.onReport(payload) ?? introducer + payload + terminator;
  }

  #showPendingEscape(): void {
    if (this.#state === 'escape') this.#display += ESC;
  }
}

function endOfText(chunk: string, start: number): number {
  let end = start;
  while (end < chunk.length) {
    const code = chunk.charCodeAt(end);
    // Stops at the whole range 0x90 to 0x9f, though only some of these mean something. #take
    // treats the others as text.
    if (code === 0x1b || (code >= 0x90 && code <= 0x9f)) break;
    end += 1;
  }
  return end;
}
