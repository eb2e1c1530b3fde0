/*
 * Holds handlers of the host in order of registration and runs them around tool calls. Before a
 * call the input goes from handler to handler, each seeing what the earlier ones made of it, until
 * one denies; after a call the handlers can only add feedback. A handler that throws is logged and
 * skipped, so it cannot block. Both runs do nothing when the current authority switches hooks off.
 */
import { t } from '../../i18n/runtime.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { currentInvocationAuthority } from '../conversation/invocation-authority.ts';
import { createLogger } from '../logging/logger.ts';
import type { ToolInput, ToolRecord, ToolUseResult } from './contracts.ts';

const log = createLogger('tool-hooks');

export interface PreHookCall {
  readonly toolName: string;
  readonly toolInput: ToolInput;
}

export type PreHookAnswer =
  | { readonly action: 'allow'; readonly feedback?: string }
  | { readonly action: 'modify'; readonly updatedInput?: ToolInput; readonly feedback?: string }
  | { readonly action: 'deny'; readonly reason?: string };

export type PreHook = (call: PreHookCall) => Promise<PreHookAnswer>;

export type PreHooksResult =
  | { readonly action: 'allow' | 'modify'; readonly updatedInput: ToolInput; readonly feedback?: string }
  | { readonly action: 'deny'; readonly reason: string };

/** A call that ran, as those hear of it who registered for it. */
export interface PostHookCall {
  readonly tool: ToolRecord;
  readonly toolInput: ToolInput;
  readonly result: Pick<ToolUseResult, 'content' | 'is_error'>;
  readonly sessionId?: string;
}

export type PostHook = (call: PostHookCall) => Promise<{ readonly feedback?: string } | undefined | void>;

/** Code of the host that looks at tool calls before and after they run. One that fails is passed over. */
export class HookRunner {
  readonly #preHooks: { name: string; handler: PreHook }[] = [];
  readonly #postHooks: { name: string; handler: PostHook }[] = [];
  /**
   * Counts registrations of both kinds; nothing here removes a handler, so it equals the two
   * counts together.
   */
  #generation = 0;

  get preHookCount(): number {
    return this.#preHooks.length;
  }

  get postHookCount(): number {
    return this.#postHooks.length;
  }

  getGeneration(): string {
    return String(this.#generation);
  }

  registerPreHook(name: string, handler: PreHook): void {
    this.#preHooks.push({ name, handler });
    this.#generation += 1;
  }

  registerPostHook(name: string, handler: PostHook): void {
    this.#postHooks.push({ name, handler });
    this.#generation += 1;
  }

  async runPreHooks({ toolName, toolInput }: PreHookCall): Promise<PreHooksResult> {
    // Copied before the switch is checked, so the caller gets an object of its own even when no
    // hook runs.
    let input = structuredClone(toolInput);
    if (!hooksAreAllowed()) return { action: 'allow', updatedInput: input };
    const feedback: string[] = [];
    let action: 'allow' | 'modify' = 'allow';
    for (const { name, handler } of this.#preHooks) {
      try {
        // Each gets a copy: only what it answers may change the input.
        const answer = await handler({ toolName, toolInput: structuredClone(input) });
        if (answer.action === 'deny') {
          // Ends the run at once: later hooks are not asked, and the changes and feedback gathered
          // so far are dropped.
          return { action: 'deny', reason: answer.reason ?? t('be_hookRunner.blockedByHook', { name }) };
        }
        // A `modify` without an input changes nothing and leaves `action` alone, though its
        // feedback still counts. Once set, `modify` stays, even if later hooks answer `allow`.
        if (answer.action === 'modify' && answer.updatedInput) {
          input = answer.updatedInput;
          action = 'modify';
        }
        if (answer.feedback) feedback.push(answer.feedback);
      } catch (error) {
        // `input` is assigned only after an answer, so the next hook starts from what the last
        // successful one left.
        log.warn("PreToolUse '%s' failed: %s", name, errorMessageOf(error));
      }
    }
    return { action, updatedInput: input, ...(feedback.length > 0 && { feedback: feedback.join('\n') }) };
  }

  async runPostHooks(call: PostHookCall): Promise<string | undefined> {
    if (!hooksAreAllowed()) return undefined;
    const feedback: string[] = [];
    for (const { name, handler } of this.#postHooks) {
      try {
        // Handlers run one after another on the same `call` object, without a copy for each.
        const answer = await handler(call);
        if (answer?.feedback) feedback.push(answer.feedback);
      } catch (error) {
        log.warn("PostToolUse '%s' failed: %s", name, errorMessageOf(error));
      }
    }
    return feedback.length > 0 ? feedback.join('\n') : undefined;
  }
}

const hooksAreAllowed = () => currentInvocationAuthority()?.allowExternalHooks !== false;
