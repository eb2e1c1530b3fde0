/*
 * Runs the work of one command line in a fixed order: first the secret is stored, then the turn is
 * run, and a secret that is not stored keeps the turn from starting. Each step answers with an
 * exit status instead of throwing, and the first status other than EXIT_DONE is returned at once.
 * A turn passes a row of checks in runHeadlessExec before runTurn opens a conversation and sends
 * the prompt. With keepAlive, a turn that succeeded is followed by a telemetry flush, a completion
 * line and a wait for release.
 */
import { definedFields } from '../../shared/defined-fields.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { projectBasename } from '../../shared/project-names.ts';
import type { TurnResult } from '../conversation/contracts.ts';
import type { ConversationLoop } from '../conversation/conversation-loop.ts';
import { SecretDocumentValidationError, SecretEncryptionUnavailableError } from '../secrets/secret-encryption.ts';
import type { ExecTurn, HeadlessExecRequest } from './exec-arguments.ts';
import { EXIT_DONE, EXIT_FAILED, EXIT_REFUSED } from './exit-codes.ts';

// Stores one secret, or runs one turn, for whoever started the host from a command line: the answer goes to standard
// output, every refusal and failure to standard error.

export interface TextSink {
  write(text: string): unknown;
}

export interface HeadlessCommandContext {
  /**
   * The three optional parts below may be absent after boot. Storing a secret does without them,
   * but runHeadlessExec refuses to run a turn if one is missing.
   */
  conversationLoop?: ConversationLoop;
  permissionManager?: { setMode(mode: 'allow'): unknown };
  approvalGate?: { readonly isHeadlessExec: boolean };
  settingsService: { setSecret(key: string, value: string): Promise<void> };
  stdout: TextSink;
  stderr: TextSink;
  readStdin(): Promise<string>;
  isAuthorizedProjectRoot(root: string): boolean | Promise<boolean>;
  abortSignal?: AbortSignal;
  /**
   * This and flushTelemetry are needed only for a turn with keepAlive.
   */
  waitForRelease?: () => Promise<void>;
  flushTelemetry?: () => Promise<void>;
}

export async function runHeadlessCommand(
  context: HeadlessCommandContext,
  { secret, turn }: Pick<HeadlessExecRequest, 'secret' | 'turn'>,
): Promise<number> {
  const { stdout, waitForRelease, flushTelemetry } = context;
  // Checked before a secret is stored or a turn is run, so a session that could not be retained
  // has no effects. These two cases throw instead of giving a status, and the non-null assertions
  // further down rely on them.
  if (turn?.keepAlive) {
    if (!waitForRelease) throw new Error('exec: retained session has no release owner');
    if (!flushTelemetry) throw new Error('exec: retained session has no telemetry flush owner');
  }
  if (secret) {
    const status = await runHeadlessSetSecret(context, secret);
    if (status !== EXIT_DONE) return status;
  }
  if (!turn) return EXIT_DONE;
  const status = await runHeadlessExec(context, turn);
  // A turn that did not succeed returns here even with keepAlive: nothing is flushed or announced,
  // and nobody is waited for.
  if (status !== EXIT_DONE || !turn.keepAlive) return status;
  try {
    // The flush comes before the completion line, so whoever reads exec.completed knows that it
    // has finished. If it fails, no such line is written and the status is a failure.
    await flushTelemetry!();
  } catch (error) {
    return fail(context, `telemetry flush failed: ${errorMessageOf(error)}`);
  }
  const released = waitForRelease!(); // before the caller is told, who may answer with a signal at once
  writeLine(stdout, { kind: 'exec.completed', exitCode: 0 });
  await released;
  return status;
}

export async function runHeadlessSetSecret(
  context: Pick<HeadlessCommandContext, 'readStdin' | 'settingsService' | 'stderr'>,
  { key }: { key: string },
): Promise<number> {
  // Just one line ending is cut: "abc\n\n" becomes "abc\n", and spaces stay. A lone "\n" becomes
  // empty and is refused below.
  const value = (await context.readStdin()).replace(/\r?\n$/, ''); // what `echo` adds is no part of the secret
  if (value === '') return refuse(context, '--set-secret read an empty value from stdin');
  try {
    await context.settingsService.setSecret(key, value);
    return EXIT_DONE;
  } catch (error) {
    // A key that the store rejects is the caller's to correct and gives EXIT_REFUSED. A machine
    // without encryption and all other errors give EXIT_FAILED.
    if (error instanceof SecretDocumentValidationError) {
      return refuse(context, `--set-secret rejected the key: ${error.message}`);
    }
    if (error instanceof SecretEncryptionUnavailableError) {
      return fail(context, 'this machine cannot encrypt stored secrets; an OS keyring the app can reach is required');
    }
    return fail(context, `--set-secret failed: ${errorMessageOf(error)}`);
  }
}

export async function runHeadlessExec(context: HeadlessCommandContext, turn: ExecTurn): Promise<number> {
  const { conversationLoop, permissionManager, approvalGate } = context;
  if (!conversationLoop || !approvalGate || !permissionManager) {
    return fail(context, 'boot produced no approval gate or permission manager; refusing to run a turn without them');
  }
  if (!approvalGate.isHeadlessExec) {
    return fail(context, 'approval gate is not configured for headless execution; refusing to run');
  }
  // Standard input is read only if no prompt was given at all. A prompt given as an empty string
  // does not fall back to it and is refused by the next check.
  const prompt = turn.prompt ?? (await context.readStdin());
  // Trimming serves this test alone; the turn gets the prompt with its outer white space.
  if (prompt.trim() === '') return refuse(context, '--exec read an empty prompt');
  if (!(await context.isAuthorizedProjectRoot(turn.cwd))) {
    return refuse(
      context,
      `${turn.cwd} is not an authorized workspace project; add it to permissions.additionalDirectories in ` +
        '~/.qor/config/settings.json or run from the default workspace',
    );
  }
  // Comes after all the refusals above, so a turn that is turned away leaves the permission mode
  // as it was.
  if (turn.approveMode === 'allow') permissionManager.setMode('allow');
  try {
    // The await matters: without it a rejection would pass by this catch and reach the caller as
    // an exception instead of a status.
    return await runTurn(context, conversationLoop, turn, prompt);
  } catch (error) {
    return fail(context, `turn failed: ${errorMessageOf(error)}`);
  }
}

async function runTurn(
  context: HeadlessCommandContext,
  loop: ConversationLoop,
  { cwd, output, maxRounds }: ExecTurn,
  prompt: string,
): Promise<number> {
  // Loaded only once a turn has passed its checks. A module that cannot be loaded is reported by
  // runHeadlessExec as a failed turn.
  const [{ runStreamedTurn }, { issueUnattendedTurnAuthority }, { sessionBoundProjectRootMatches }] = await Promise.all(
    [
      import('../conversation/turn/streamed-turn.ts'),
      import('../permissions/unattended-authority.ts'),
      import('../workspace/authorized-projects.ts'),
    ],
  );
  await loop.newConversation('main', { projectRoot: cwd, projectName: projectBasename(cwd) });
  // The session is asked which root it really has, because the turn works there and not in the cwd
  // that was requested. This has to hold before the prompt is sent.
  if (!sessionBoundProjectRootMatches(loop.getSessionProjectRoot(), cwd)) {
    return fail(context, 'the session did not bind to the requested project root; refusing to run elsewhere');
  }
  const result = await runStreamedTurn(
    loop,
    prompt,
    (event) => {
      // Events are written as they arrive for stream-json and dropped for other outputs; for json
      // the result follows as one line after the turn.
      if (output === 'stream-json') writeLine(context.stdout, event);
    },
    {
      inputOrigin: 'user-keyboard',
      unattendedAuthority: issueUnattendedTurnAuthority(),
      abortSignal: context.abortSignal,
      ...(maxRounds !== undefined && { maxRounds }),
    },
  );
  if (output === 'json') writeLine(context.stdout, await shownResult(result));
  // A turn that stopped for want of an authorization still gives EXIT_DONE, unless its project
  // work was revoked; the caller learns of the stop from the output.
  return result.stopReason === 'interrupted' || result.projectWorkRevoked ? EXIT_FAILED : EXIT_DONE;
}

/** Of a turn that waits for somebody's approval only that is told. */
async function shownResult(result: TurnResult): Promise<object> {
  const { authorizationRequiredStateForOutput } = await import('../permissions/authorization-required.ts');
  const authorizationRequired = authorizationRequiredStateForOutput(result.authorizationRequired);
  // Either sign is enough, the stop reason or the state. In both cases the stop reason is written
  // as authorization-required and the rest of the result is left out.
  if (result.stopReason !== 'authorization-required' && !authorizationRequired) return result;
  return definedFields({ stopReason: 'authorization-required', authorizationRequired });
}

/**
 * JSON.stringify escapes line feeds inside strings, so one value is exactly one line for a reader
 * that splits at line ends.
 */
const writeLine = (sink: TextSink, value: object) => sink.write(`${JSON.stringify(value)}\n`);

function fail({ stderr }: Pick<HeadlessCommandContext, 'stderr'>, message: string): number {
  stderr.write(`exec: ${message}\n`);
  return EXIT_FAILED;
}

/**
 * Writes the same kind of message as fail and differs only in the status, which lets a caller tell
 * a rejected request from work that went wrong.
 */
function refuse(context: Pick<HeadlessCommandContext, 'stderr'>, message: string): number {
  fail(context, message);
  return EXIT_REFUSED;
}
