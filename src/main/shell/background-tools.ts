/*
 * Offers a conversation two tools for its background shells: one reads unread output, after a wait
 * if asked, and the other ends a shell. Both run through one wrapper, which checks the shell id,
 * refuses while the workload broker is active and finds out the session before the tool's own part
 * starts. The manager is asked with session and shell id together, so a shell of another
 * conversation gets the same answer as an unknown one. A record that is found goes back as JSON
 * text.
 */
import { z } from 'zod';
import { errorMessageOf } from '../../shared/error-message.ts';
import type { ToolExecutionContext, ToolExecutionResult, ToolInput, ToolRecord } from '../tool-execution/contracts.ts';
import { createDynamicTool, toolErrorResult, toolSessionId } from '../tool-execution/registry/tool-record.ts';
import { workloadBroker } from '../tools/workload-broker.ts';
import { backgroundShellManager, type BackgroundShellManager, type ShellStatusRecord } from './background-shells.ts';

const MAX_WAIT_MS = 100_000;
const waitMsSchema = z
  .number()
  .int()
  .min(0)
  .max(MAX_WAIT_MS)
  .default(0)
  .describe('How long to wait at most, in milliseconds.');
const waitForSchema = z
  .enum(['output', 'completion'])
  .default('output')
  .describe('"output" ends the wait with the first new output, "completion" with the end of the command.');

const shellIdSchema = { type: 'string', description: 'The shell id returned by the background bash call.' };
const schemaOf = (properties: Record<string, unknown>) => ({
  type: 'object',
  properties: { shellId: shellIdSchema, ...properties },
  required: ['shellId'],
});
/**
 * Derives a parameter's JSON schema from the zod schema that also checks it at run time, so limits
 * and defaults are written down once. The `$schema` key is dropped because the result is nested as
 * a property inside a larger schema.
 */
const jsonSchemaOf = (schema: z.ZodType) => {
  const { $schema: _version, ...json } = z.toJSONSchema(schema, { io: 'input' });
  return json;
};

const UNKNOWN = 'no such shell in this conversation';

const answer = (record: ShellStatusRecord): ToolExecutionResult => ({ output: JSON.stringify(record), isError: false });

/** A container's commands are reached through its broker, which has to bring the shells along. */
async function refuseInContainer(): Promise<ToolExecutionResult | undefined> {
  // Asked on each call, so a broker that became active after the shell was started is noticed.
  const isActive = (await workloadBroker()).isWorkloadBrokerActive();
  return isActive ? toolErrorResult('workload-broker:background-handle-not-found') : undefined;
}

type Run = (
  shellId: string,
  sessionId: string,
  input: ToolInput,
  context: ToolExecutionContext,
) => Promise<ToolExecutionResult>;

const execute =
  (name: string, run: Run): ToolRecord['execute'] =>
  async (input, context) => {
    const { shellId } = input;
    if (typeof shellId !== 'string' || shellId === '') return toolErrorResult(`${name}: \`shellId\` is required.`);
    const refusal = await refuseInContainer();
    return refusal ?? run(shellId, toolSessionId(context) ?? '', input, context);
  };

export const createBashOutputTool = (manager: BackgroundShellManager = backgroundShellManager): ToolRecord =>
  createDynamicTool({
    name: 'bash_output',
    source: 'builtin',
    category: 'read',
    isReadOnly: () => true,
    description:
      "Read output produced since your last check from a background shell started by `bash` with run_in_background: true. Returns the new output plus the shell's status (running | exited | killed | failed), exit code and observed termination signal. Set waitMs to wait for new output or completion. Set waitFor: 'completion' to keep waiting through progress output within that same waitMs limit.",
    jsonSchema: schemaOf({ waitMs: jsonSchemaOf(waitMsSchema), waitFor: jsonSchemaOf(waitForSchema) }),
    execute: execute('bash_output', async (shellId, sessionId, input, { abortSignal }) => {
      // An absent field takes its default, here 0 and 'output', which means no waiting. A waitMs
      // of 100001 or 1.5 fails the parse and becomes an error answer, not an exception.
      const waitMs = waitMsSchema.safeParse(input['waitMs']);
      const waitFor = waitForSchema.safeParse(input['waitFor']);
      if (!waitMs.success) return toolErrorResult(`bash_output: invalid waitMs: ${z.prettifyError(waitMs.error)}`);
      if (!waitFor.success) return toolErrorResult(`bash_output: invalid waitFor: ${z.prettifyError(waitFor.error)}`);
      try {
        await manager.waitForOutput(sessionId, shellId, waitMs.data, abortSignal, waitFor.data);
        // The wait may also return normally after an abort. Throwing here brings both cases to the
        // catch block, before read() is reached, so a cancelled call does not use up output that
        // nobody has seen.
        abortSignal.throwIfAborted();
      } catch (error) {
        // An error without an abort is no cancellation and goes on to the caller.
        if (!abortSignal.aborted) throw error;
        return { output: 'bash_output: wait cancelled.', isError: true, metadata: { aborted: true } };
      }
      const record = manager.read(sessionId, shellId);
      return record ? answer(record) : toolErrorResult(`bash_output: ${UNKNOWN}.`);
    }),
  });

export const createBashKillTool = (manager: BackgroundShellManager = backgroundShellManager): ToolRecord =>
  createDynamicTool({
    name: 'bash_kill',
    source: 'builtin',
    category: 'shell',
    // It ends only what the same conversation was allowed to start: no reason to ask once more.
    categoryForInput: () => 'read',
    description:
      "Terminate a background shell started by `bash` with run_in_background: true, by its shell id. Returns the shell's final status and any remaining unread output.",
    jsonSchema: schemaOf({}),
    execute: execute('bash_kill', async (shellId, sessionId) => {
      // Unlike bash_output, a failure of the manager is turned into an error answer here.
      try {
        const record = await manager.kill(sessionId, shellId);
        return record ? answer(record) : toolErrorResult(`bash_kill: ${UNKNOWN}.`);
      } catch (error) {
        return toolErrorResult(errorMessageOf(error));
      }
    }),
  });
