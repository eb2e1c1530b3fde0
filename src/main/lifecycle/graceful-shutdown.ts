/*
 * Lets concurrent stop requests share one run and takes that run to a definite outcome.
 * `runGracefulShutdown` starts `shutDown`, which marks the state pending, aborts the app's
 * shutdown signal, settles the budget and lets `OrderlySteps` work through its sequence. If that
 * sequence fails or overruns, `endByForce` receives what `unfinished()` lists. Both ways then meet
 * again: the host is closed, `finishShutdown` runs, and the state becomes 'ended', after which
 * further requests are skipped.
 */
import { resolveEnvBackedNumber } from '../../shared/env-backed-settings.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { normalizeShutdownCleanupTimeoutMs, TOOL_TIMEOUT_POLICY } from '../../shared/tool-timeout-policy.ts';
import type { ShutdownRun, ShutdownSteps } from '../composition/module.ts';
import { createLogger } from '../logging/logger.ts';
import { drainManagedChildren } from '../managed-children/managed-children.ts';
import { runWithCleanupTimeout } from './bounded.ts';
import { releaseContainerHolders } from './container-holders.ts';
import { closeHost, endByForce, finishShutdown, LAST_STEP_MS } from './last-steps.ts';
import {
  beginShuttingDown,
  isShutdownEnded,
  markGracefulShutdown,
  pluginRuntimeClosers,
  publishedApplicationServices,
  publishedHostServices,
  shutdownBudget,
  shutdownSteps,
  type RunningServices,
} from './shutdown-state.ts';

// Stops the whole host in a fixed order within one budget. Whatever happens on the way, the children end and the
// outcome says how it went.
const log = createLogger('shutdown');

/**
 * Upper bound for closing the documents; a small budget lowers it further.
 */
const CLOSE_DOCUMENTS_MS = 5000;

/**
 * 'skipped' comes from `runGracefulShutdown` itself, the other three from the bounded run of the
 * steps.
 */
export type ShutdownOutcome = 'completed' | 'timed-out' | 'failed' | 'skipped';

export interface ShutdownRequest {
  readonly reason: string;
  // End the process when the budget runs out.
  readonly exitOnTimeout?: boolean;
  // In place of what the user's settings give, and of the bound for each of the last steps.
  readonly budgetMs?: number;
  readonly lastStepMs?: number;
}

/**
 * Not cleared after the run, so the options of the first request hold for those that join it.
 */
let pending: Promise<ShutdownOutcome> | undefined;

// A second request joins the first and gets its outcome.
export function runGracefulShutdown(request: ShutdownRequest): Promise<ShutdownOutcome> {
  const running = publishedApplicationServices();
  if (!running || isShutdownEnded()) return Promise.resolve('skipped');
  // `shutDown` runs synchronously up to its first await, so the shutdown signal is already aborted
  // when the caller gets this promise.
  pending ??= shutDown(request, running);
  return pending;
}

async function shutDown(request: ShutdownRequest, running: RunningServices): Promise<ShutdownOutcome> {
  const { reason, exitOnTimeout = false, lastStepMs = LAST_STEP_MS } = request;
  markGracefulShutdown('pending');
  beginShuttingDown(reason);
  // The first value that is neither null nor undefined wins, so a requested budget of 0 counts as
  // given.
  const budgetMs =
    request.budgetMs ??
    resolveEnvBackedNumber('system.shutdownCleanupTimeoutMs', normalizeShutdownCleanupTimeoutMs(shutdownBudget())) ??
    TOOL_TIMEOUT_POLICY.shutdownCleanupMs;
  const host = publishedHostServices();
  const steps = new OrderlySteps(reason, budgetMs, running);

  const result = await runWithCleanupTimeout((signal) => steps.run(signal), budgetMs);
  let killedChildCount = 0;
  if (result.status !== 'completed') {
    const why = result.status === 'timed-out' ? 'cleanup timeout' : 'cleanup failed';
    // `unfinished()` is read only now, after the run, because its entries depend on how far the
    // steps came.
    killedChildCount = await endByForce(`${reason} ${why}`, lastStepMs, steps.unfinished());
  }
  // Needed after an orderly end as well: no step in the sequence closes the host.
  await closeHost(host, lastStepMs);
  if (result.status === 'timed-out') {
    log.error({ timeoutMs: budgetMs, killedChildCount, reason }, 'shutdown cleanup timed out');
  } else if (result.status === 'failed') {
    const { error } = result;
    log.error({ err: error, killedChildCount }, '%s: shutdown cleanup failed: %s', reason, errorMessageOf(error));
  }
  // Must come before the exit below, which reads `process.exitCode`. After a timeout an unset code
  // or 0 becomes 1 here, while an earlier 3 stays 3.
  finishShutdown(result.status);
  markGracefulShutdown('ended');
  // A failed run does not exit here, whatever `exitOnTimeout` says; its caller gets 'failed' and
  // goes on.
  if (result.status === 'timed-out' && exitOnTimeout) {
    if (!host) throw new Error('shutdown-host-unavailable');
    host.exit(typeof process.exitCode === 'number' ? process.exitCode : 0);
  }
  return result.status;
}

/**
 * Holds the sequence of one shutdown and remembers whether two duties were reached: stopping the
 * subscriptions and releasing the containers. `run` makes up for them when the sequence breaks off
 * early, and `unfinished` offers them to the forced end.
 */
class OrderlySteps {
  readonly #reason: string;
  readonly #budgetMs: number;
  readonly #running: RunningServices;
  /**
   * Read once, so steps published later do not reach this run. `endByForce` looks up the terminals
   * and the sandbox anew.
   */
  readonly #steps: ShutdownSteps = shutdownSteps();
  #subscriptionsStopped = false;
  #containersHandled = false;

  constructor(reason: string, budgetMs: number, running: RunningServices) {
    this.#reason = reason;
    this.#budgetMs = budgetMs;
    this.#running = running;
  }

  // Returns quietly as soon as the signal says that the time is up.
  async run(signal: AbortSignal): Promise<void> {
    // The wrapper object lets a thrown `undefined` still count as a failure.
    let failure: { error: unknown } | undefined;
    try {
      // One step at a time, in order. A step that throws ends the loop, and of those behind it
      // only the two duties below are still done here.
      for (const step of this.#order()) {
        await step(signal);
        if (signal.aborted) break;
      }
    } catch (error) {
      failure = { error };
    }
    // Also true when the stop itself was what failed, which gives it a second try. A further
    // failure is only logged, so that the containers still get their turn.
    if (!this.#subscriptionsStopped) {
      try {
        await this.#stopSubscriptions(signal);
      } catch (error) {
        log.warn({ err: error }, 'shutdown: subscription runtime fallback stop failed');
      }
    }
    if (!this.#containersHandled) {
      try {
        await this.#releaseContainers();
      } catch (error) {
        // If 'local-api' threw and the release throws too, both errors travel in one
        // AggregateError, the earlier first. Alone, the release error is thrown as it is.
        if (!failure) throw error;
        throw new AggregateError([failure.error, error], 'Application and container holder cleanup failed');
      }
    }
    if (failure) throw failure.error;
  }

  // For a run that got stuck: what it has not reached and nobody else would do.
  unfinished(): Record<string, (signal: AbortSignal) => unknown> {
    // Once the subscriptions have stopped, the spread receives `false` and adds no entry. The
    // containers are listed whatever `#containersHandled` says, since that flag tells of a release
    // begun, not of one that succeeded.
    return {
      ...(!this.#subscriptionsStopped && {
        'stopping the subscription runtimes': (signal: AbortSignal) => this.#stopSubscriptions(signal),
      }),
      'releasing the containers': () => this.#releaseContainers(),
      // Joins a stop that has begun. The audit log is closed there, and its last rows tell of this end.
      'stopping the services': () => this.#running.shutdown(),
    };
  }

  /**
   * The order is the contract here. Parts that this host lacks, such as a desktop or an
   * unregistered step, resolve to `undefined` and count as done.
   */
  #order(): ((signal: AbortSignal) => unknown)[] {
    const desktop = publishedHostServices()?.desktop;
    const plugins = pluginRuntimeClosers();
    const step = (name: keyof ShutdownSteps) => (signal: AbortSignal) => this.#steps[name]?.(this.#facts(signal));
    return [
      () => desktop?.beforeShutdown(),
      (signal) => this.#interruptTurns(signal),
      async (signal) => {
        // A page in an endless loop never closes; its time is not that of the services.
        const close = (bound: AbortSignal) => desktop?.closeDocuments(AbortSignal.any([signal, bound]));
        // A budget of 12000 ms leaves 3000 for the documents; from 20000 ms on the full 5000
        // apply.
        const closed = await runWithCleanupTimeout(close, Math.min(CLOSE_DOCUMENTS_MS, this.#budgetMs / 4));
        // A failed close breaks off the sequence, whereas a late one costs just its share and the
        // next step follows.
        if (closed.status === 'failed') throw closed.error;
        if (closed.status === 'timed-out') log.warn('shutdown: documents did not close in time');
      },
      step('document-engine'),
      step('observation'),
      async (signal) => {
        // Caught here because an error that escaped would keep the steps below from running.
        try {
          await step('browser-tab-bindings')(signal);
        } catch (error) {
          log.error({ err: error }, 'shutdown: tab bindings could not be persisted');
        }
      },
      step('local-api'),
      step('telegram-bridge'),
      step('tailnet-surface'),
      step('remote-a2a-receiver'),
      // Routines get a share, or a few slow ones would leave nothing for the others to be stopped in.
      (signal) =>
        step('shutdown-routines')(AbortSignal.any([signal, AbortSignal.timeout(Math.floor(this.#budgetMs / 3))])),
      (signal) => this.#stopSubscriptions(signal),
      async () => {
        // Admission closes before the services stop, so that no plugin starts work on services
        // that are going away. The runtime itself is stopped further down.
        await plugins?.closeAdmission();
        // Takes no signal: the wait is bounded by the budget around the whole sequence.
        await this.#running.shutdown();
      },
      (signal) => this.#endBrokerShells(signal),
      step('terminals'),
      (signal) => plugins?.stopRuntime(signal),
      async () => {
        // If the release throws, the draining is skipped; the run then counts as failed and
        // `endByForce` kills the children.
        await this.#releaseContainers();
        await drainManagedChildren(`${this.#reason} graceful shutdown`);
      },
      step('os-sandbox'),
    ];
  }

  #facts(signal: AbortSignal): ShutdownRun {
    // `urgent: false` marks the orderly way. The forced end calls its steps with `urgent: true`
    // and without services.
    return { reason: this.#reason, signal, urgent: false, services: this.#running.services };
  }

  async #interruptTurns(signal: AbortSignal): Promise<void> {
    const interrupted = await this.#steps['running-turns']?.(this.#facts(signal));
    if (interrupted && interrupted.turns > 0) {
      log.info({ turns: interrupted.turns, settled: interrupted.settled }, 'shutdown: interrupted running turns');
    }
  }

  async #stopSubscriptions(signal: AbortSignal): Promise<void> {
    await this.#steps['subscription-runtimes']?.(this.#facts(signal));
    // Set after the await, so a stop that threw or hangs still counts as not done.
    this.#subscriptionsStopped = true;
  }

  #releaseContainers(): Promise<void> {
    // Set before the release begins, unlike the flag above: `run` must not start it a second time
    // after a failure.
    this.#containersHandled = true;
    return releaseContainerHolders();
  }

  async #endBrokerShells(signal: AbortSignal): Promise<void> {
    const cleanups = (await this.#steps['broker-shells']?.(this.#facts(signal))) ?? [];
    // A shell counts as unproven if its state is not 'complete' or if one outcome needs a release
    // from outside. One of each beside a clean one makes the error end in `:2`, and that error
    // breaks off the sequence.
    const unproven = cleanups.filter(
      ({ state, outcomes }) => state !== 'complete' || outcomes.some((outcome) => outcome.requiresExternalRelease),
    );
    if (unproven.length > 0) throw new Error(`workload-broker:shutdown-cleanup-unproven:${unproven.length}`);
  }
}
