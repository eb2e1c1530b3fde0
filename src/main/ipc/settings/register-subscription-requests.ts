/*
 * Handles sign-in, upkeep and choice of the programs that answer chat on a subscription. Most
 * requests run through ask, which checks the provider, gets the service and turns errors into
 * answers, or through act, which adds an audit row and an event to the windows on success.
 * Choosing a program for chat has a longer way: verify, check the model, then save and apply the
 * settings. Two counters are shared by the handlers, one numbering the events and one letting a
 * newer choice overtake an older one.
 */
import { CHANNELS } from '../../../contract/channels.ts';
import type { IpcFailure } from '../../../contract/ipc-result.ts';
import type {
  SubscriptionLoginMethod,
  SubscriptionModel,
  SubscriptionRuntimeStatus,
} from '../../../contract/types/settings.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import { hasControlChars } from '../../../shared/display-safe-text.ts';
import type { ActiveChatRuntime } from '../../../shared/models/llm-settings.ts';
import {
  isSubscriptionRuntimeId,
  MAX_SUBSCRIPTION_RUNTIME_MODEL_ID_LENGTH,
  type SubscriptionRuntimeId,
} from '../../../shared/subscription-runtimes.ts';
import { createLogger } from '../../logging/logger.ts';
import type { SettingsService } from '../../settings/settings-service.ts';
import { emit, type Ipc } from '../handle.ts';
import type { MessageSender, MessageWindow } from '../messages.ts';
import type { SettingsEffects } from './settings-effects.ts';

// Programs that answer chat on the user's own plan: signing in, looking after them, and choosing one for chat.
const log = createLogger('subscriptions');

/** Failures carry the code that a window shows a text for. */
export interface SubscriptionRuntimes {
  /**
   * The options arrive just as the window sent them, so the type promises nothing about them.
   */
  getStatus(provider: SubscriptionRuntimeId, options?: unknown): Promise<SubscriptionRuntimeStatus>;
  verify(provider: SubscriptionRuntimeId): Promise<SubscriptionRuntimeStatus>;
  /**
   * The status comes along with the models because it may be newer than one asked for before.
   */
  listModels(
    provider: SubscriptionRuntimeId,
  ): Promise<{ status: SubscriptionRuntimeStatus; models: SubscriptionModel[] }>;
  startLogin(provider: SubscriptionRuntimeId, method: SubscriptionLoginMethod): Promise<SubscriptionRuntimeStatus>;
  openPendingVerificationUrl(provider: SubscriptionRuntimeId): Promise<SubscriptionRuntimeStatus>;
  cancelLogin(provider: SubscriptionRuntimeId): Promise<SubscriptionRuntimeStatus>;
  acknowledgeNotice(provider: SubscriptionRuntimeId): Promise<SubscriptionRuntimeStatus>;
  logout(provider: SubscriptionRuntimeId): Promise<SubscriptionRuntimeStatus>;
  setExecutable(provider: SubscriptionRuntimeId, path: string): Promise<SubscriptionRuntimeStatus>;
  forgetExecutable(provider: SubscriptionRuntimeId): Promise<SubscriptionRuntimeStatus>;
}

/**
 * Only here is a window asked for a file dialog; events need no more than a MessageWindow.
 */
interface OpenWindow extends MessageWindow {
  readonly dialogs: { openFiles(options?: { multiple?: boolean }): Promise<string[]> };
}

export interface SubscriptionNeeds extends Pick<Ipc, 'handle'> {
  readonly settingsService: SettingsService;
  readonly getAppWindows: () => readonly MessageWindow[];
  readonly auditLogger?: { log(row: object): unknown };
  readonly desktop?: { getAppWindows(): readonly OpenWindow[] };
  /** Started with the first request. Absent while no such program can be run. */
  readonly getSubscriptionRuntimes?: () => Promise<SubscriptionRuntimes>;
}

/** Whether a choice for chat may name a model, or must. */
const MODEL_CHOICE: Readonly<Record<SubscriptionRuntimeId, 'none' | 'optional' | 'required'>> = {
  codex: 'optional',
  'chatgpt-plan': 'required',
  'kimi-code': 'none',
  'grok-build': 'none',
  'claude-code': 'optional',
};

/**
 * Typed as unknown so that any value from a window can be looked up, while satisfies still holds
 * the entries to the known methods.
 */
const LOGIN_METHODS: readonly unknown[] = ['browser', 'device-code'] satisfies SubscriptionLoginMethod[];

const failed = 'subscription-operation-failed';
/**
 * An error without a code is reduced to the general one, so its text does not reach the window.
 */
const codeOf = (error: unknown): string => (error instanceof CodedError ? error.code : failed);

type Outcome = 'rejected' | 'failed' | 'cancelled' | 'succeeded';
/**
 * 'invalid' takes the place of a provider that failed the check, which keeps a raw value from a
 * window out of the audit row.
 */
export type RecordSubscriptionOperation = (
  operation: string,
  provider: SubscriptionRuntimeId | 'invalid',
  outcome: Outcome,
  error?: string,
) => void;

/**
 * The log's result is not waited for. JSON.stringify leaves out an undefined error, so a success
 * has no error field.
 */
export const subscriptionRecorder =
  (auditLogger: SubscriptionNeeds['auditLogger']): RecordSubscriptionOperation =>
  (operation, provider, outcome, error) =>
    void auditLogger?.log({
      timestamp: new Date().toISOString(),
      sessionId: 'subscription-runtimes',
      type: 'subscription',
      input: JSON.stringify({ operation, provider, outcome, error }),
    });

export function registerSubscriptionRequests(
  needs: SubscriptionNeeds,
  effects: SettingsEffects,
  record: RecordSubscriptionOperation,
): void {
  const { handle, settingsService } = needs;
  const { settings } = CHANNELS;
  // Counts over all providers together, so of two events the one with the higher number is the
  // later.
  let revision = 0;
  /** Whoever chooses, or takes a choice away, overtakes a choice that is still being checked. */
  let generation = 0;

  // Being async, it turns a missing service into a rejection, which callers catch together with
  // the errors of the service.
  const runtimes = async (): Promise<SubscriptionRuntimes> => {
    if (needs.getSubscriptionRuntimes) return needs.getSubscriptionRuntimes();
    throw new CodedError('subscription-runtime-not-configured');
  };
  const refuse = (
    operation: string,
    provider: SubscriptionRuntimeId | 'invalid',
    error: string,
    outcome: Outcome = 'rejected',
    status?: SubscriptionRuntimeStatus,
  ): IpcFailure & { status?: SubscriptionRuntimeStatus } => {
    record(operation, provider, outcome, error);
    return { ok: false, error, ...(status && { status }) };
  };
  const failure = (operation: string, provider: SubscriptionRuntimeId, error: unknown) => {
    // A coded error is told to the window by its code. For others the window learns only the
    // general code, so the log has to keep the details.
    if (!(error instanceof CodedError)) log.warn({ err: error }, '%s of %s failed', operation, provider);
    return refuse(operation, provider, codeOf(error), 'failed');
  };

  /** Asking is not recorded when it works: a settings page does it all the time. */
  const ask = async <Answer extends object>(
    operation: string,
    provider: unknown,
    question: (service: SubscriptionRuntimes, provider: SubscriptionRuntimeId) => Promise<Answer>,
  ) => {
    if (!isSubscriptionRuntimeId(provider)) return refuse(operation, 'invalid', 'subscription-provider-not-supported');
    try {
      // The fields of the answer are laid beside ok: { status } becomes { ok: true, status }. The
      // service is fetched inside the try, so a failed start is answered like a failed question.
      return { ok: true as const, ...(await question(await runtimes(), provider)) };
    } catch (error) {
      return failure(operation, provider, error);
    }
  };
  // For requests that may change something. It goes through ask for the checks and the failures,
  // and only a success is recorded here and announced to all app windows.
  const act = async (
    operation: string,
    provider: unknown,
    action: (service: SubscriptionRuntimes, provider: SubscriptionRuntimeId) => Promise<SubscriptionRuntimeStatus>,
  ) => {
    const answer = await ask(operation, provider, async (service, id) => ({ status: await action(service, id) }));
    if (!answer.ok) return answer;
    // The provider is taken from the returned status, because the argument is still of unknown
    // type at this point.
    const { provider: changed } = answer.status;
    record(operation, changed, 'succeeded');
    emit(needs.getAppWindows(), settings.subscriptionRuntimeStatusUpdated, { provider: changed, revision: ++revision });
    return answer;
  };

  handle(settings.subscriptionRuntimeStatus, {}, (_sender, provider, options) =>
    ask('status', provider, async (service, id) => ({ status: await service.getStatus(id, options) })),
  );
  handle(settings.subscriptionListModels, {}, (_sender, provider) =>
    ask('list-models', provider, (service, id) => service.listModels(id)),
  );
  handle(settings.subscriptionVerifyRuntime, {}, (_sender, provider) =>
    act('verify', provider, (service, id) => service.verify(id)),
  );
  handle(settings.subscriptionStartLogin, {}, (_sender, provider, method) =>
    act('start-login', provider, (service, id) => {
      // Thrown inside the action, so ask records it and answers with the code. The service is not
      // called with a method it does not know.
      if (!LOGIN_METHODS.includes(method)) throw new CodedError('subscription-provider-not-supported');
      return service.startLogin(id, method);
    }),
  );
  handle(settings.subscriptionOpenLoginBrowser, {}, (_sender, provider) =>
    act('open-login-browser', provider, (service, id) => service.openPendingVerificationUrl(id)),
  );
  handle(settings.subscriptionCancelLogin, {}, (_sender, provider) =>
    act('cancel-login', provider, (service, id) => service.cancelLogin(id)),
  );
  handle(settings.subscriptionAcknowledgeNotice, {}, (_sender, provider) =>
    act('acknowledge-notice', provider, (service, id) => service.acknowledgeNotice(id)),
  );
  handle(settings.subscriptionLogout, {}, (_sender, provider) => {
    // Raised before the work begins, so a choice still being checked is overtaken even if the
    // logout then fails, and whichever provider it was for.
    generation += 1;
    return act('logout', provider, (service, id) => service.logout(id));
  });
  handle(settings.subscriptionForgetRuntime, {}, (_sender, provider) => {
    generation += 1;
    return act('forget-runtime', provider, (service, id) => service.forgetExecutable(id));
  });
  handle(settings.subscriptionChooseRuntime, {}, async (sender, provider) => {
    // Without a usable provider or service no file dialog is opened. act still gives the fitting
    // answer: ask refuses an unknown provider, and a missing service throws its own code before
    // the callback could run.
    if (!isSubscriptionRuntimeId(provider) || !needs.getSubscriptionRuntimes) {
      return act('choose-runtime', provider, () => Promise.reject(new CodedError(failed)));
    }
    const path = await chooseProgram(sender);
    // No path means that nothing was picked or that the sender's window was not found. Both are
    // recorded as cancelled and leave the program as it was.
    if (path === undefined) return { ...refuse('choose-runtime', provider, failed, 'cancelled'), canceled: true };
    return act('choose-runtime', provider, (service, id) => service.setExecutable(id, path));
  });

  handle(settings.subscriptionUseForChat, {}, async (_sender, provider, model) => {
    const operation = 'use-for-chat';
    if (!isSubscriptionRuntimeId(provider)) return refuse(operation, 'invalid', 'subscription-provider-not-supported');
    const chosen = modelChoice(provider, model);
    // Compared with false, because undefined is a good answer too: no model was named. A refusal
    // here comes before the counter moves, so it does not overtake a choice under way.
    if (chosen === false) return refuse(operation, provider, 'subscription-chat-unavailable');
    // If a first choice takes 1 and a second takes 2 while the first is being verified, the first
    // later finds 1 !== 2 and gives up without saving.
    const mine = ++generation;
    let status: SubscriptionRuntimeStatus;
    try {
      const service = await runtimes();
      status = await service.verify(provider);
      // The list is fetched only when a model was named. Its status then replaces the one from
      // verify, and later answers carry it.
      if (chosen !== undefined) {
        const listed = await service.listModels(provider);
        ({ status } = listed);
        if (!listed.models.some(({ id }) => id === chosen)) {
          return refuse(operation, provider, 'subscription-model-not-supported', 'rejected', status);
        }
      }
    } catch (error) {
      return failure(operation, provider, error);
    }
    // Stands after both ways, so it judges the latest status whether or not a model was named.
    if (!status.capabilities.chat) {
      return refuse(operation, provider, 'subscription-chat-unavailable', 'failed', status);
    }
    // Checked right before the write with no await between, as a newer choice can come in during
    // each wait above.
    if (mine !== generation) return refuse(operation, provider, failed, 'cancelled', status);
    // A separate try, so that a failed save is still answered with the status that was just
    // learned.
    try {
      await selectRuntime({ kind: 'subscription', provider, ...(chosen !== undefined && { model: chosen }) });
    } catch (error) {
      return refuse(operation, provider, codeOf(error), 'failed', status);
    }
    record(operation, provider, 'succeeded');
    return { ok: true, status };
  });

  handle(settings.subscriptionUseApiForChat, {}, async () => {
    // Going back to the API also overtakes a subscription still being checked, which would
    // otherwise be saved afterwards and undo this.
    generation += 1;
    await selectRuntime({ kind: 'api' });
    return { ok: true };
  });

  async function selectRuntime(activeChatRuntime: ActiveChatRuntime): Promise<void> {
    // Saving comes first: if it fails, the effects are not applied.
    await settingsService.patch({ llm: { activeChatRuntime } });
    await effects.applyLlmSettingsChange();
  }

  async function chooseProgram(sender: MessageSender): Promise<string | undefined> {
    // The dialog is opened from the window that asked, found by the id of its contents. Only the
    // first path is used; without a window or a pick the list is empty and the result undefined.
    const window = needs.desktop?.getAppWindows().find(({ contents }) => contents.id === sender.contents.id);
    const [path] = (await window?.dialogs.openFiles()) ?? [];
    return path;
  }
}

/** False for a choice that this program cannot follow. */
function modelChoice(provider: SubscriptionRuntimeId, model: unknown): string | undefined | false {
  // Undefined means no model named, a string is the trimmed id. For 'codex', null gives undefined
  // and ' x ' gives 'x'; for 'chatgpt-plan', null gives false; for 'kimi-code', 'x' gives false.
  // An empty, overlong or control-character id is false for all.
  const choice = MODEL_CHOICE[provider];
  if (model === undefined || model === null) return choice === 'required' ? false : undefined;
  const id = typeof model === 'string' ? model.trim() : '';
  const isUsable = id !== '' && id.length <= MAX_SUBSCRIPTION_RUNTIME_MODEL_ID_LENGTH && !hasControlChars(id);
  return isUsable && choice !== 'none' ? id : false;
}
