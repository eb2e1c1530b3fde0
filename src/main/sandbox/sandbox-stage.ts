/*
 * Brings the sandbox up and down and keeps the network proxy that belongs to it. startSandbox
 * records what was asked for and returns a function whose first call runs activate. That looks for
 * what is missing, tries the start, lets the gate judge and stores the outcome. The start itself
 * goes from the proxy to the monitor of refusals, the runtime and the hosts allowed to extensions.
 * The module's `proxy` links this to stopSandbox and closeEgressConnections.
 */
import { errorMessageOf } from '../../shared/error-message.ts';
import { envForcedBooleanForSettingsPath, resolveEnvBackedBoolean } from '../../shared/env-backed-settings.ts';
import { PERMISSIONS } from '../../shared/ipc-channels.ts';
import { type BootstrapContext, need } from '../composition/service-map.ts';
import { emit } from '../ipc/handle.ts';
import { hasHeadlessExecFlags } from '../headless/exec-arguments.ts';
import { createLogger } from '../logging/logger.ts';
import { createEgressAskRuntimeCallback, type EgressAskCallback } from '../permissions/network/egress-ask.ts';
import { upstreamProxy } from '../permissions/network/upstream-proxy/host-proxy.ts';
import { setWorkerEgressAllowlists, workerEgressExtensions } from '../permissions/network/worker-allowlists.ts';
import type { SettingsService } from '../settings/settings-service.ts';
import { noteEgressRefusal } from '../shell/network-refusals.ts';
import type { SandboxCapability } from './contracts.ts';
import { emitSandboxAudit, flushSandboxAudit } from './egress/audit-sink.ts';
import { startEgressDenyMonitor } from './egress/deny-monitor.ts';
import { EgressProxy } from './egress/egress-proxy.ts';
import { computeDynamicEndpointHosts } from './egress/model-endpoint-hosts.ts';
import { foreseenCapability, rememberSandboxStart } from './last-start.ts';
import { sweepSandboxProcessHomes } from './process-home.ts';
import { sandboxRuntime } from './runtime/runtime-adapter.ts';
import { AsrtRuntimeProbeError } from './runtime/runtime-probe.ts';
import { decideSandboxGate, shouldWarnHostClassifyInterlock } from './sandbox-gate.ts';
import { sandboxState } from './sandbox-state.ts';

// The sandbox is set up once, while the host starts. What the start found out holds until the next one.

const log = createLogger('sandbox');

const SETTING = 'features.osToolSandbox';

export interface SandboxServices {
  /** Settles when it is known how commands run. It never rejects. */
  sandboxReady: () => Promise<void>;
  /** For a single prompt, which sets the sandbox up only when it runs a command. */
  foreseenSandbox?: SandboxCapability;
}

/**
 * Set by `start` and cleared by `stopSandbox`; while it is undefined, closing connections answers
 * 0.
 */
let proxy: EgressProxy | undefined;

export function startSandbox(context: BootstrapContext): SandboxServices {
  const features = need(context, 'settingsService').settingsService.get('features');
  const isRequested = resolveEnvBackedBoolean(SETTING, features.osToolSandbox);
  const isConfinementRequested = resolveEnvBackedBoolean(
    'features.pluginWorkerConfinement',
    features.pluginWorkerConfinement,
  );
  // The windows are asked for at each change, so one that opens later is told as well.
  sandboxState.setSandboxStatusChangeListener(() =>
    emit(context.desktop?.getAppWindows(), PERMISSIONS.sandboxCapabilityChanged, {}),
  );
  sandboxState.markSandboxGatePendingAtBoot();
  // Only the request for commands counts here. A sandbox that runs just for extensions must not
  // make the shell's status say that it was requested.
  sandboxState.setShellSandboxRequestedAtBoot(isRequested);
  sandboxState.setPluginWorkerConfinementRequestedAtBoot(isConfinementRequested);
  let ready: Promise<void> | undefined;
  // The first call starts the work and later ones get the same promise, so the sandbox is set up
  // once. The settings passed on are those read above, even if the call comes much later.
  const sandboxReady = () => (ready ??= activate(context, features.osToolSandbox, isConfinementRequested));
  // Most single prompts run no command, and the sandbox would take longer than all else that they do.
  const isSinglePrompt = context.mode === 'headless' && hasHeadlessExecFlags(process.argv.slice(2));
  const foreseenSandbox = isSinglePrompt ? foreseenCapability() : undefined;
  // With a foreseen capability nothing starts here, and the first caller of `sandboxReady` sets it
  // off. With none there is nothing to go by, so even a single prompt starts it at once.
  if (!foreseenSandbox) void sandboxReady();
  return { sandboxReady, foreseenSandbox };
}

async function activate(context: BootstrapContext, settingOn: boolean, forExtensions: boolean): Promise<void> {
  await context.firstWindowShown; // to look for its programs and to try it out would hold the window up
  const { platform } = process;
  // Forced off and not set both count as false; only a forced "on" makes the gate strict.
  const explicitEnv = envForcedBooleanForSettingsPath(SETTING) === true;
  // When nobody asks, nothing is looked for and the list stays empty. An empty list therefore
  // doesn't prove that the programs are there; the gate skips before it looks at `depsOk`.
  const causes = settingOn || explicitEnv || forExtensions ? await missingOf(platform) : [];
  // Confinement of extensions counts like the setting, so it can start the sandbox while the
  // setting for commands is off.
  const gate = { settingOn: settingOn || forExtensions, explicitEnv, platform };
  if (causes.length === 0 && (gate.settingOn || explicitEnv)) {
    try {
      // Shares the `try` with the start: if this fails, the start is not attempted and the cause
      // is `sandbox-start-failed`.
      await sweepSandboxProcessHomes();
      await start(context);
    } catch (error) {
      log.warn({ err: error }, 'the sandbox could not be started');
      // The added cause turns `depsOk` false below, so a failed start is judged like missing
      // programs. A failed probe gets its own name, because there the programs exist but the
      // system doesn't let them work.
      causes.push(error instanceof AsrtRuntimeProbeError ? 'sandbox-refused-by-system' : 'sandbox-start-failed');
    }
  }
  const decision = decideSandboxGate({ ...gate, depsOk: causes.length === 0 });
  sandboxState.setSandboxBootOutcome({ ...decision, causes });
  // What is kept is whether the sandbox is active, not what the gate decided.
  remember(sandboxRuntime.isAsrtSandboxActive());
  log.info('sandbox: %s (%s)', decision.action, decision.reason);
  // Read again, since the settings may have changed during the waits above.
  const { hostClassifiesRisk } = need(context, 'settingsService').settingsService.get('features');
  const sandboxActive = sandboxRuntime.isAsrtSandboxActive();
  if (shouldWarnHostClassifyInterlock({ hostClassifiesRisk, sandboxActive })) {
    log.warn('the host grades the risk of tools itself, and no sandbox is active');
  }
}

function remember(isActive: boolean): void {
  // A failure here costs only the forecast for the next start, so it is logged and this start goes
  // on.
  try {
    rememberSandboxStart(isActive);
  } catch (error) {
    log.warn('the next start cannot foresee the sandbox: %s', errorMessageOf(error));
  }
}

/** Short names of what this system lacks. */
async function missingOf(platform: NodeJS.Platform): Promise<string[]> {
  // With this cause a requested sandbox isn't started on Windows, and the gate answers "degrade".
  if (platform === 'win32') return ['windows-setup-incomplete'];
  if (platform !== 'linux' && platform !== 'darwin') return ['platform-unsupported'];
  try {
    // Imported inside the `try`, so a package that can't be loaded becomes a cause instead of an
    // error of the host.
    const { SandboxManager } = await import('@anthropic-ai/sandbox-runtime');
    const { errors } = await SandboxManager.checkDependenciesAsync();
    for (const error of errors) log.warn('the sandbox lacks something: %s', error);
    // Several errors give one cause; their details are in the log.
    return errors.length > 0 ? ['sandbox-programs-missing'] : [];
  } catch (error) {
    log.warn('the sandbox runtime could not be loaded: %s', errorMessageOf(error));
    return ['sandbox-runtime-missing'];
  }
}

async function start(context: BootstrapContext): Promise<void> {
  // The proxy comes first because the runtime must be told its port. The upstream is a function,
  // so the router is looked up when the proxy asks for it and not fixed now.
  proxy = await EgressProxy.start({ decide: decideLater(context), upstream: () => upstreamProxy().router });
  startEgressDenyMonitor({
    // The proxy reports single entries, and the monitor takes lists.
    subscribe: (listener) => proxy!.onEntry((entry) => listener([entry])),
    emit: emitSandboxAudit,
    capability: () => sandboxState.detectSandboxCapability(),
  });
  try {
    await sandboxRuntime.initializeAsrtSandbox({ proxyPort: proxy.port });
  } catch (error) {
    // The proxy is already running when the runtime fails, so it is ended before the error goes on
    // to `activate`, which turns it into a cause.
    await stopSandbox();
    throw error;
  }
  const { settingsService } = need(context, 'settingsService');
  // Passes no extensions, so the ones known at that moment are set again and only the hosts of the
  // model endpoints are worked out anew.
  const refresh = () => refreshWorkerEgress(settingsService);
  settingsService.onChanged('llm', refresh);
  settingsService.onChanged('marketplace', refresh);
  // The listeners serve later changes; this call sets the lists for the present start.
  refresh();
}

/** `byExtension`: the hosts that the manifests of installed extensions name. */
function refreshWorkerEgress(
  settings: Pick<SettingsService, 'get'>,
  byExtension: ReadonlyMap<string, readonly string[]> = workerEgressExtensions(),
): void {
  if (!sandboxRuntime.isAsrtSandboxActive()) return;
  try {
    // Worked out before anything is set, so an error here leaves the former lists as they were.
    const hosts = computeDynamicEndpointHosts({ llm: settings.get('llm'), marketplace: settings.get('marketplace') });
    setWorkerEgressAllowlists({ byExtension, modelEndpointHosts: hosts });
    log.info(
      'boot: worker egress allowlists refreshed (%d extensions, %d model endpoints)',
      byExtension.size,
      hosts.length,
    );
  } catch (error) {
    log.warn('boot: worker egress allowlist refresh failed: %s', errorMessageOf(error));
  }
}

/** Whoever decides about connections is built after the sandbox, and before the first command. */
function decideLater(context: BootstrapContext): EgressAskCallback {
  let callback: EgressAskCallback | undefined;
  return (...connection) => {
    const { approvalGate, permissionManager, settingsService } = need(
      context,
      'approvalGate',
      'permissionManager',
      'settingsService',
    );
    // Built at the first connection and kept for the later ones.
    callback ??= createEgressAskRuntimeCallback({
      approvalGate,
      permissionManager,
      // Only an explicit false turns the questions off; a missing value leaves them on. It is read
      // at each call, so a change needs no restart.
      shellAskEnabled: () => settingsService.get('features').shellEgressAsk !== false,
      observe: (token, { host, port, decision, reason }) => {
        // Only refusals are noted, with 0 for a missing port and an empty text for a missing
        // reason.
        if (decision === 'deny') noteEgressRefusal(token, host, port ?? 0, reason ?? '');
      },
    });
    return callback(...connection);
  };
}

/** Of what a revoked grant let pass. */
export const closeEgressConnections: EgressProxy['closeConnections'] = (tokens, to) =>
  proxy?.closeConnections(tokens, to) ?? 0;

export async function stopSandbox(): Promise<void> {
  // Taken out of the shared variable before the first wait, so a second stop that comes meanwhile
  // doesn't end the same proxy again. The runtime is reset before the proxy that it uses is ended.
  const ending = proxy;
  proxy = undefined;
  await sandboxRuntime.resetAsrtSandbox();
  await ending?.[Symbol.asyncDispose]();
  // Comes last, so that it also covers what reached the audit while the proxy was ending.
  await flushSandboxAudit();
}
