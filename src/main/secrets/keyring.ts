import { spawn } from 'node:child_process';
import { createSecretKey, randomBytes, type KeyObject } from 'node:crypto';
import { SECRET_KEY_BYTES } from './external-key.ts';

// The keyring of the desktop, asked through its command-line program, so that no native module is needed.
export interface Keyring {
  /** Null when the keyring answered that it holds no key; an error when it did not answer. */
  lookup(): Promise<KeyObject | null>;
  create(): Promise<KeyObject>;
}

export interface ToolAnswer {
  readonly code: number | null;
  readonly output: string;
  readonly problem: string;
}

export type RunTool = (args: readonly string[], input: string) => Promise<ToolAnswer>;

const ATTRIBUTES = ['application', 'qor', 'purpose', 'secret-encryption-key'];
// A locked keyring asks its user for a password first.
const ANSWER_TIMEOUT_MS = 60_000;

export function desktopKeyring(run: RunTool = runSecretTool): Keyring {
  const lookup = async (): Promise<KeyObject | null> => {
    const { code, output, problem } = await run(['lookup', ...ATTRIBUTES], '');
    if (code !== 0 && output === '' && problem.trim() === '') return null;
    const bytes = Buffer.from(output.trim(), 'base64');
    if (code !== 0 || bytes.length !== SECRET_KEY_BYTES) throw new Error('The keyring did not give a usable key');
    return createSecretKey(bytes);
  };
  return {
    lookup,
    async create() {
      const text = randomBytes(SECRET_KEY_BYTES).toString('base64');
      const { code } = await run(['store', '--label=Qor secrets', ...ATTRIBUTES], text);
      const stored = code === 0 ? await lookup() : null;
      // A key that cannot be read back would lose everything that it encrypts.
      if (!stored?.equals(createSecretKey(text, 'base64'))) throw new Error('The keyring did not keep the key');
      return stored;
    },
  };
}

function runSecretTool(args: readonly string[], input: string): Promise<ToolAnswer> {
  return new Promise((resolve, reject) => {
    const tool = spawn('secret-tool', args, { timeout: ANSWER_TIMEOUT_MS, killSignal: 'SIGKILL' });
    let output = '';
    let problem = '';
    tool.stdout.setEncoding('utf8').on('data', (text: string) => (output += text));
    tool.stderr.setEncoding('utf8').on('data', (text: string) => (problem += text));
    tool.stdin.on('error', () => {}); // it may end without reading
    tool.on('error', reject);
    tool.on('close', (code) => resolve({ code, output, problem }));
    tool.stdin.end(input);
  });
}
