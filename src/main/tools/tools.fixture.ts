/*
 * Sets up a temporary project for a test file, with helpers that write and read its files and run
 * a tool in it. `toolBench` also points QOR_HOME into the same temporary folder, for the whole
 * process, and node:test removes that folder after the tests.
 */
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { after } from 'node:test';
import type { ToolExecutionContext, ToolInput, ToolRecord } from '../tool-execution/contracts.ts';

/** A project of its own, and tools that are called as the executor calls them. */
export function toolBench() {
  // The system's temporary folder can be a link, as on macOS; resolving it first lets paths be
  // compared as text.
  const base = realpathSync(mkdtempSync(join(tmpdir(), 'qor-tools-')));
  after(() => rmSync(base, { recursive: true, force: true }));
  process.env.QOR_HOME = join(base, 'home');
  const project = join(base, 'project');
  mkdirSync(project);
  const at = (name: string) => join(project, name);
  return {
    base,
    project,
    at,
    text: (name: string) => readFileSync(at(name), 'utf8'),
    put: (name: string, content: string | Buffer) => {
      mkdirSync(dirname(at(name)), { recursive: true });
      writeFileSync(at(name), content);
      return at(name);
    },
    call: async (
      tool: Pick<ToolRecord, 'execute'>,
      input: ToolInput,
      { sessionId = 's', ...more }: Partial<ToolExecutionContext> & { sessionId?: string | null } = {},
    ) => {
      // A `sessionId` of null leaves the field out; leaving it undefined gives "s".
      const metadata = { toolUseId: 'call-1', ...(sessionId !== null && { sessionId }) };
      const context = { cwd: project, abortSignal: new AbortController().signal, metadata, ...more };
      const { output, isError, metadata: facts } = await tool.execute(input, context);
      return { output, isError, facts, error: isError ? errorIn(output) : undefined };
    },
  };
}

function errorIn(output: string): string {
  try {
    return (JSON.parse(output) as { error: string }).error;
  } catch {
    return output;
  }
}
