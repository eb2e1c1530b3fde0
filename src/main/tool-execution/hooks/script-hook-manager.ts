/*
 * Keeps the script hooks from settings and plugins and runs those that match an event as one
 * chain. A tool event goes through `#runToolEvent`, which tries again once when a plugin lease is
 * lost, then `#tryToolEvent`, which selects the hooks, and `#run`, which holds the leases around
 * the chain. Prompt and lifecycle events select their hooks themselves and join at `#run`. Failed
 * dispatch ends by kind of event: prompts are denied, lifecycle events go on. Until
 * `setCommandAuthorizer` is called, the authorizer handed to the chain denies each command.
 */
import { definedFields } from '../../../shared/defined-fields.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { currentInvocationAuthority } from '../../conversation/invocation-authority.ts';
import { createLogger } from '../../logging/logger.ts';
import { redactForLLM } from '../../permissions/dlp/redact-for-llm.ts';
import type { HookChainResult, HookType, ScriptHookCall } from '../contracts.ts';
import type { GenerationAccess } from '../ports.ts';
import { type HookChainOptions, type HookCommandAuthorizer, runHookChain } from './hook-chain.ts';
import {
  type HookEventRecord,
  hookEventRecord,
  type HookEventType,
  hookMatcherSubject,
  isHookEventName,
  type LifecycleDetails,
  type PromptDetails,
} from './hook-events.ts';
import type { DiscoveredHook } from './hook-folder.ts';
import type { HookConfigEntry } from './hooks-config.ts';
import { HookMatcherError } from './matcher.ts';
import {
  HookLeaseError,
  type PluginGenerationIdentity,
  type PluginHookContribution,
  PluginHooks,
  type PluginHookTrustStore,
  type PreparedPluginHooks,
} from './plugin-hooks.ts';
import { entryOfConfig, entryOfScript, type ScriptHookEntry } from './script-hook-entry.ts';

const log = createLogger('script-hooks');

/**
 * The abort signal and the permission context stay out of the call: the signal travels in
 * `HookRunNeeds`, and of the context only `trustOrigin` is passed on. Session and origin are
 * required because each event record carries them.
 */
export interface ToolHookCall extends Omit<ScriptHookCall, 'sessionId' | 'permissionContext' | 'abortSignal'> {
  readonly sessionId: string;
  readonly trustOrigin: string;
}

export interface HookRunNeeds {
  readonly abortSignal?: AbortSignal | undefined;
}

/**
 * Starting value of `#authorizeCommand`, so a manager that nobody has wired up refuses commands
 * instead of running them.
 */
export const unwiredAuthorizer: HookCommandAuthorizer = async () => ({
  decision: 'deny',
  reason: 'hook command policy is not wired',
});

/**
 * Answer for a chain that was never started. The empty `results` shows that no hook had a say in
 * the decision.
 */
const unrun = (decision: HookChainResult['decision'], reason: string): HookChainResult => ({
  decision,
  reason,
  results: [],
});

/** The one place that knows which scripts may run beside the agent, and runs them. */
export class ScriptHookManager {
  readonly #chain: Pick<HookChainOptions, 'start' | 'onChangedFile'>;
  readonly #plugins = new PluginHooks();
  #registry: readonly ScriptHookEntry[] = [];
  /**
   * Kept apart from `#registry` because these entries must not be listed or counted as hooks:
   * `snapshotRegistry` and `size` leave them out, and only `#tryToolEvent` looks at them.
   */
  #matcherGuards: readonly ScriptHookEntry[] = [];
  #authorizeCommand = unwiredAuthorizer;
  /**
   * It only grows, so two equal readings mean that none of the steps which raise it took place in
   * between.
   */
  #generation = 0;

  constructor(chain: Pick<HookChainOptions, 'start' | 'onChangedFile'> = {}) {
    this.#chain = chain;
  }

  // Which hooks there are. Each change replaces a whole list, so that a run sees the old ones or the new ones.

  setCommandAuthorizer(authorizeCommand: HookCommandAuthorizer): void {
    this.#authorizeCommand = authorizeCommand;
    this.#generation += 1;
  }

  setTrustedRegistry(scripts: readonly DiscoveredHook[], entries: readonly HookConfigEntry[] = []): void {
    // Scripts stand before configured entries, and this order is kept up to the chain. The list is
    // replaced whole, so a call without `entries` also drops the configured hooks that were there.
    this.#registry = [...scripts.map(entryOfScript), ...entries.map((entry) => entryOfConfig(entry))];
    this.#generation += 1;
  }

  /** Hooks that do not run, but whose broken matchers leave open what they would have guarded. */
  setMatcherGuards(entries: readonly ScriptHookEntry[]): void {
    // Only events that can still stop a call are kept. A broken `pre` entry stays and makes
    // `#tryToolEvent` deny each `pre` call; a broken `post` entry is dropped, since by then the
    // tool has run.
    this.#matcherGuards = entries.filter(
      ({ event, matcherError }) => matcherError !== undefined && (event === 'pre' || event === 'perm'),
    );
    this.#generation += 1;
  }

  setPluginGenerationAccess(access: Pick<GenerationAccess, 'acquireExact'> | undefined): void {
    this.#plugins.setGenerationAccess(access);
  }

  registerGenerationLeaseSource(prefix: string, lease: GenerationAccess['acquireExact']): void {
    this.#plugins.registerLeaseSource(prefix, lease);
  }

  preparePluginGeneration(
    contributions: readonly PluginHookContribution[],
    trust: PluginHookTrustStore,
    identity?: PluginGenerationIdentity,
  ): PreparedPluginHooks {
    // The counter goes up when `PluginHooks` calls back, not through a statement of this method as
    // in the setters above.
    return this.#plugins.prepare(contributions, trust, identity, () => void (this.#generation += 1));
  }

  publishPluginGeneration(contributions: readonly PluginHookContribution[], trust: PluginHookTrustStore): void {
    this.preparePluginGeneration(contributions, trust).publish();
  }

  removePluginGeneration(pluginId: string, activationId: string): void {
    this.#plugins.removeGeneration(pluginId, activationId);
    this.#generation += 1;
  }

  removePlugin(pluginId: string): void {
    this.#plugins.remove(pluginId);
  }

  snapshotRegistry(): ScriptHookEntry[] {
    // A new array for each caller, own hooks first and plugin hooks after them. Filtering or
    // sorting it leaves the registry as it is, but the entries in it are shared.
    return [...this.#registry, ...this.#plugins.entries()];
  }

  hooksOfType(type: HookEventType): ScriptHookEntry[] {
    return this.snapshotRegistry().filter(({ event }) => event === type);
  }

  matchesTool(hook: Pick<ScriptHookEntry, 'id'>, toolName: string): boolean {
    // The id is looked up among the present hooks, so one that was removed in the meantime matches
    // nothing, even if the caller still holds its entry.
    return this.snapshotRegistry().some(({ id, matchesSubject }) => id === hook.id && matchesSubject(toolName));
  }

  get size(): number {
    return this.snapshotRegistry().length;
  }

  getGeneration(): string {
    return String(this.#generation);
  }

  // What they say.

  runPreToolUse(call: ToolHookCall, needs?: HookRunNeeds): Promise<HookChainResult> {
    return this.#runToolEvent('pre', call, needs);
  }

  runPostToolUse(call: ToolHookCall, needs?: HookRunNeeds): Promise<HookChainResult> {
    return this.#runToolEvent('post', call, needs);
  }

  runPermissionRequest(call: ToolHookCall, needs?: HookRunNeeds): Promise<HookChainResult> {
    return this.#runToolEvent('perm', call, needs);
  }

  /** An update of a plugin can take a hook away between its choice and its run; then the choice is made anew. */
  async #runToolEvent(type: HookType, call: ToolHookCall, needs?: HookRunNeeds): Promise<HookChainResult> {
    // The loop has no limit in its head because the second attempt always leaves it. A lease error
    // at attempt 1 goes round again and selects the hooks afresh; at attempt 2 it becomes an
    // answer.
    for (let attempt = 1; ; attempt += 1) {
      try {
        return await this.#tryToolEvent(type, call, needs);
      } catch (error) {
        if (!(error instanceof HookLeaseError)) throw error;
        if (attempt === 1) continue;
        log.warn('the %s hooks of %s could not run: %s', type, call.toolName, error.message);
        // After the tool has run there is nothing left to prevent, so `post` goes on. For `pre`
        // and `perm` a hook that could not be asked counts as a refusal.
        return unrun(type === 'post' ? 'allow' : 'deny', error.message);
      }
    }
  }

  async #tryToolEvent(type: HookType, call: ToolHookCall, needs?: HookRunNeeds): Promise<HookChainResult> {
    if (!hooksAreAllowed()) return NOT_ALLOWED;
    const hooks = [...this.#matcherGuards, ...this.snapshotRegistry()].filter(({ event }) => event === type);
    const broken = hooks.find(({ matcherError }) => matcherError !== undefined);
    // This comes before the tool name is compared: with a broken matcher nobody can tell whether
    // the hook was meant for this tool, so one such hook is enough to deny, whatever the others
    // would say.
    if (broken) return unrun('deny', broken.matcherError!);
    let selected: ScriptHookEntry[];
    try {
      selected = hooks.filter(({ matchesSubject }) => matchesSubject(call.toolName));
    } catch (error) {
      // Some matchers fail only when they are tried on a name. That ends in the same denial as a
      // matcher known to be broken; other errors go up to `#runToolEvent`, which does not retry
      // them.
      if (error instanceof HookMatcherError) return unrun('deny', error.message);
      throw error;
    }
    if (selected.length === 0) return unrun('allow', 'no matching hooks of this type');
    // `cwd` is taken out of the details because it tells the chain where to work and is not part
    // of the event record.
    const { cwd, sessionId, trustOrigin, toolOutput, ...details } = call;
    // The key is left out altogether when there is no output, so a `pre` record has no empty
    // `toolOutput`. Present output is redacted before any hook sees it.
    const told = { ...details, ...(toolOutput !== undefined && { toolOutput: redact(toolOutput) }) };
    return this.#run(selected, hookEventRecord(type, sessionId, trustOrigin, told), { ...needs, cwd });
  }

  async runUserPromptSubmit(
    sessionId: string,
    trustOrigin: string,
    prompt: PromptDetails,
    needs?: HookRunNeeds,
  ): Promise<HookChainResult> {
    if (!hooksAreAllowed()) return NOT_ALLOWED;
    try {
      // No matcher is asked here: each hook registered for this event gets the prompt.
      const hooks = this.hooksOfType('UserPromptSubmit');
      if (hooks.length === 0) return unrun('allow', 'no matching UserPromptSubmit hooks');
      const told = { ...prompt, inputText: redact(prompt.inputText) };
      // The `await` keeps a rejected run inside this `try`. Without it the rejection would pass
      // the `catch` and reach the caller as an error instead of a denial. A lost lease ends there
      // too, without a second attempt.
      return await this.#run(hooks, hookEventRecord('UserPromptSubmit', sessionId, trustOrigin, told), needs);
    } catch (error) {
      const message = errorMessageOf(error);
      log.error('UserPromptSubmit hook dispatch failed (fail-closed → deny): %s', message);
      return unrun('deny', `UserPromptSubmit dispatch error (fail-closed → deny): ${message}`);
    }
  }

  /** These hooks observe: whatever they say, the moment has come. */
  async runLifecycleEvent(
    event: string,
    sessionId: string,
    trustOrigin: string,
    details: LifecycleDetails,
    needs?: HookRunNeeds,
  ): Promise<HookChainResult> {
    if (!hooksAreAllowed()) return NOT_ALLOWED;
    // Checked ahead of the `try`, whose `catch` answers `allow`: a prompt sent this way would
    // otherwise get through when its hooks fail.
    if (event === 'UserPromptSubmit') {
      const advice = 'use runUserPromptSubmit; failing closed (deny)';
      log.error('runLifecycleEvent called for the BLOCKING %s event — %s', event, advice);
      return unrun('deny', `${event} is blocking — must dispatch via runUserPromptSubmit`);
    }
    try {
      // Thrown inside the `try` on purpose of the flow: an unknown name is logged and answered
      // with `allow`, like other dispatch errors here.
      if (!isHookEventName(event)) throw new Error('unknown event');
      const type = event as HookEventType;
      const subject = hookMatcherSubject(type, details);
      const hooks = this.hooksOfType(type).filter(({ matchesSubject }) => matchesSubject(subject));
      if (hooks.length === 0) return unrun('allow', 'no matching lifecycle hooks');
      const result = await this.#run(hooks, lifecycleRecord(type, sessionId, trustOrigin, details), needs);
      // A denial is logged and then returned unchanged, so a caller that must not be stopped has
      // to disregard the decision itself.
      if (result.decision === 'deny') {
        const reason = redact(result.reason);
        log.warn('lifecycle hook %s reported a non-blocking failure or denial: %s', event, reason);
      }
      return result;
    } catch (error) {
      const message = errorMessageOf(error);
      log.warn('lifecycle hook dispatch for %s failed (non-blocking, ignored): %s', event, message);
      return unrun('allow', 'lifecycle dispatch error (ignored)');
    }
  }

  #run(
    hooks: readonly ScriptHookEntry[],
    record: HookEventRecord,
    needs: HookRunNeeds & Pick<HookChainOptions, 'cwd'> = {},
  ): Promise<HookChainResult> {
    // Later spreads win: the needs of this run override the chain's defaults, and the authorizer
    // comes last so that neither can replace it. It is read once here, so a later
    // `setCommandAuthorizer` counts from the next run.
    const options = { ...this.#chain, ...needs, authorizeCommand: this.#authorizeCommand };
    // The chain starts only from within the leases of its hooks. A `HookLeaseError` that comes out
    // of here is what `#runToolEvent` tries again.
    return this.#plugins.withLeases(hooks, () => runHookChain(hooks, record, options));
  }
}

/**
 * Only an explicit `false` switches hooks off. Work without an authority, or with one that does
 * not mention them, may run them.
 */
const hooksAreAllowed = () => currentInvocationAuthority()?.allowExternalHooks !== false;
const NOT_ALLOWED = unrun('allow', 'hooks are switched off for this turn');

const redact = (text: string): string => redactForLLM(text).redacted;

function lifecycleRecord(
  type: HookEventType,
  sessionId: string,
  trustOrigin: string,
  details: LifecycleDetails,
): HookEventRecord {
  const { errorMessage, denyReason, message } = details;
  // The order of the spreads matters. Details override the defaults, so a `SessionStart` that
  // brings its own `sessionSource` keeps it and `startup` only fills a gap. The redacted texts
  // come last because they must replace the raw ones that the details have just brought in.
  const told = definedFields<LifecycleDetails>({
    ...(type === 'SessionStart' && { sessionSource: 'startup' }),
    ...(type === 'Notification' && { notificationType: 'agent_completed' }),
    ...definedFields(details),
    ...(errorMessage !== undefined && { errorMessage: redact(errorMessage) }),
    ...(denyReason && { denyReason: { ...denyReason, reason: redact(denyReason.reason) } }),
    ...(message !== undefined && { message: redact(message) }),
  });
  return hookEventRecord(type, sessionId, trustOrigin, told);
}
