// The built program as a user starts it, on a home of its own and without a display. The test is the user: it speaks with
// the page over a channel that only the process which started the program has.
import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { TestContext } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { configTrust } from '../../src/main/home/trust/config-trust-boot.ts';
import { commitPosixConfigurationDirectory } from '../../src/main/home/configuration/configuration-commit.ts';
import type { AppSettingsPatch } from '../../src/shared/app-settings.ts';

const PROGRAM = path.join(import.meta.dirname, '../../bin/qor');

export interface StartOptions {
  /** What the user has chosen before. */
  settings?: AppSettingsPatch;
  environment?: Record<string, string>;
  /** A home that another run of the same test used. */
  home?: string;
  arguments?: readonly string[];
  /** What the page knows once the test may begin; its interface when absent. */
  until?: string;
}

/** Answers once the page of the main window is there. The program ends with the test, and so does all it started. */
export async function startQor(t: TestContext, options: StartOptions = {}): Promise<Application> {
  const home = options.home ?? (await mkdtemp(path.join(tmpdir(), 'qor-e2e-')));
  if (!options.home) t.after(() => rm(home, { recursive: true, force: true, maxRetries: 5 }));
  if (options.settings) {
    const folder = path.join(home, 'qor');
    await mkdir(path.join(folder, 'config'), { recursive: true, mode: 0o700 });
    const manifest = configTrust.initialManifest({ hadLegacyConfiguration: false, hasCommittedSibling: false });
    const contents = new Map([['settings.json', JSON.stringify(options.settings)] as const]);
    commitPosixConfigurationDirectory(folder, contents, manifest);
  }
  const application = launchQor(home, options);
  t.after(() => application.quit());
  await application.waitFor(options.until ?? `document.querySelector('#root')?.firstElementChild`);
  return application;
}

/** Starts the program on a home, whatever becomes of it. */
export function launchQor(home: string, options: Pick<StartOptions, 'arguments' | 'environment'> = {}): Application {
  const child = spawn(PROGRAM, options.arguments ?? [], {
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    env: {
      ...process.env,
      QOR_E2E: '1',
      NODE_ENV: 'test',
      HOME: home, // the developer's own hooks and shell files stay out of it
      QOR_HOME: path.join(home, 'qor'),
      QOR_USER_DATA_DIR: path.join(home, 'data'),
      XDG_CONFIG_HOME: path.join(home, 'config'),
      ...options.environment,
    },
  });
  return new Application(child, home);
}

interface Answer {
  id?: number;
  result?: any;
  error?: string;
}

export class Application {
  readonly home: string;
  readonly pid: number;
  readonly ended: Promise<{ code: number | null; signal: NodeJS.Signals | null }>;
  readonly #child: ChildProcess;
  readonly #waits = new Map<number, (answer: Answer) => void>();
  readonly #ready = Promise.withResolvers<void>();
  #logs = '';
  #sent = 0;

  constructor(child: ChildProcess, home: string) {
    this.home = home;
    this.pid = child.pid!;
    this.#child = child;
    for (const stream of [child.stdout!, child.stderr!]) {
      stream.setEncoding('utf8').on('data', (text: string) => (this.#logs += text));
    }
    child.on('message', (answer: Answer) => {
      if (answer.id === undefined) this.#ready.resolve();
      else this.#waits.get(answer.id)?.(answer);
    });
    this.#ready.promise.catch(() => {});
    this.ended = once(child, 'exit').then(([code, signal]) => {
      const reason = new Error(`Qor has ended (${code ?? signal}).\n${this.#logs}`);
      this.#ready.reject(reason);
      for (const answer of this.#waits.values()) answer({ error: reason.message });
      return { code, signal };
    });
  }

  /** All that the program has written. */
  get logs(): string {
    return this.#logs;
  }

  /** Waits until the program has written this. */
  async logged(text: string): Promise<void> {
    const ended = this.ended.then(() =>
      assert.ok(this.#logs.includes(text), `Qor ended before "${text}":\n${this.#logs}`),
    );
    while (!this.#logs.includes(text)) await Promise.race([once(this.#child.stderr!, 'data'), ended]);
  }

  /** A command of the DevTools protocol for the page of a window, counted from the oldest. */
  async command(method: string, params: object = {}, window = 0): Promise<any> {
    await this.#ready.promise;
    const id = ++this.#sent;
    const answer = await new Promise<Answer>((resolve) => {
      this.#waits.set(id, resolve);
      this.#child.send({ id, window, method, params }, (error) => error && resolve({ error: error.message }));
    });
    this.#waits.delete(id);
    if (answer.error !== undefined) throw new Error(`${method}: ${answer.error}`);
    return answer.result;
  }

  /** Runs an expression as a script of the page would, and waits for its promise. */
  async evaluate(expression: string, window = 0): Promise<any> {
    const options = { expression, awaitPromise: true, returnByValue: true };
    const { result, exceptionDetails } = await this.command('Runtime.evaluate', options, window);
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  /** Waits until the expression is truthy, also while its window opens or gets another page, and answers its value. */
  async waitFor(expression: string, window = 0): Promise<any> {
    const watch = `new Promise((resolve) => {
      const look = () => { const value = ${expression}; value ? resolve(value instanceof Node || value) : setTimeout(look, 20); };
      look();
    })`;
    for (;;) {
      try {
        return await this.evaluate(watch, window);
      } catch (error) {
        if (
          !/navigated or closed|context was destroyed|Promise was collected|No window \d is open|Target crashed/.test(
            String(error),
          )
        )
          throw error;
      }
    }
  }

  /** A click of the mouse in the middle of an element, once it is there. */
  async click(selector: string, window = 0): Promise<void> {
    const name = JSON.stringify(selector);
    await this.waitFor(`document.querySelector(${name})`, window);
    const place = await this.evaluate(
      `(() => {
        const element = document.querySelector(${name});
        element.scrollIntoView({ block: 'nearest' });
        const { x, y, width, height } = element.getBoundingClientRect();
        const [left, top] = [x + width / 2, y + height / 2];
        const hit = document.elementFromPoint(left, top);
        if (!element.contains(hit)) throw new Error(${name} + ' is covered by ' + hit?.outerHTML.slice(0, 200));
        return { x: left, y: top };
      })()`,
      window,
    );
    await this.command('Input.dispatchMouseEvent', { type: 'mouseMoved', ...place }, window);
    const button = { ...place, button: 'left', clickCount: 1 };
    await this.command('Input.dispatchMouseEvent', { type: 'mousePressed', ...button }, window);
    await this.command('Input.dispatchMouseEvent', { type: 'mouseReleased', ...button }, window);
  }

  /** Text for the field that has the focus. */
  async type(text: string, window = 0): Promise<void> {
    await this.command('Input.insertText', { text }, window);
  }

  /** One key, such as "Enter", "Escape", "ArrowDown", "a" or "Control+Shift+P". */
  async press(keys: string, window = 0): Promise<void> {
    const parts = keys.split('+');
    const key = parts.pop()!;
    const bits: Record<string, number> = { Alt: 1, Control: 2, Meta: 4, Shift: 8 };
    const modifiers = parts.reduce((sum, name) => sum | (bits[name] ?? 0), 0);
    const text = key === 'Enter' ? '\r' : key.length === 1 && !(modifiers & 7) ? key : undefined;
    const code = /^[a-z]$/i.test(key) ? `Key${key.toUpperCase()}` : /^\d$/.test(key) ? `Digit${key}` : key;
    const event = { key, code, modifiers, windowsVirtualKeyCode: KEY_CODES[key] ?? key.toUpperCase().charCodeAt(0) };
    await this.command('Input.dispatchKeyEvent', { type: text ? 'keyDown' : 'rawKeyDown', text, ...event }, window);
    await this.command('Input.dispatchKeyEvent', { type: 'keyUp', ...event }, window);
  }

  /** A picture of the page, for looking at: tests compare what the page says, not pixels. */
  async photograph(file: string, window = 0): Promise<void> {
    const { data } = await this.command('Page.captureScreenshot', { format: 'png' }, window);
    await writeFile(file, Buffer.from(data, 'base64'));
  }

  /** As the desktop asks a program to end. */
  async quit(): ReturnType<typeof this.kill> {
    return this.kill('SIGTERM');
  }

  async kill(signal: NodeJS.Signals): Promise<{ code: number | null; signal: NodeJS.Signals | null }> {
    if (this.#child.exitCode === null) this.#child.kill(signal);
    return this.ended;
  }

  /** Waits until nothing runs any more that this program has started. */
  async allProcessesEnded(): Promise<void> {
    while ((await this.processes()).length > 0) await delay(20);
  }

  /** The program and all it started: each has the address of the home in its environment or its command. */
  async processes(): Promise<number[]> {
    const ids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name)).map(Number);
    const belongs = async (id: number) => {
      const read = (file: string) => readFile(`/proc/${id}/${file}`, 'utf8').catch(() => '');
      return (await Promise.all([read('cmdline'), read('environ')])).some((text) => text.includes(this.home));
    };
    const ours = await Promise.all(ids.map(belongs));
    return ids.filter((id, index) => id !== process.pid && ours[index]);
  }
}

const KEY_CODES: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Escape: 27,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Delete: 46,
  F10: 121,
  ',': 188,
  '-': 189,
  '=': 187,
};
