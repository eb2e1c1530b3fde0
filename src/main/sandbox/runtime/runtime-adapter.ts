import type { SandboxManager } from '@anthropic-ai/sandbox-runtime';
import { KeyedQueue } from '../../../shared/keyed-queue.ts';
import { assertQorHomePrivacyForConfinement } from '../../home/home-privacy.ts';
import { isEgressInvocationLive } from '../../permissions/network/egress-invocations.ts';
import { resolveShell } from '../../shell-analysis/shells/shell-resolution.ts';
import type { FilesystemPolicy, PerCommandFilesystemRequest } from '../contracts.ts';
import { HeldPlaces } from '../filesystem/control-folders.ts';
import {
  buildPerCommandSandboxCustomConfig,
  type SandboxFilesystemSettings,
  withGitProtection,
} from '../filesystem/filesystem-policy.ts';
import { GitProtection } from '../git/git-protection.ts';
import { unconfined } from '../host-shell-plan.ts';
import { sandboxState, type SandboxState } from '../sandbox-state.ts';
import { guardBridges } from './bridge-guard.ts';
import { checkLinuxWrappedCommand } from './linux-wrapper.ts';
import { checkMacWrappedCommand } from './mac-wrapper.ts';
import { proxyEnvironment } from './proxy-environment.ts';
import { getVendoredApplySeccompPath, getVendoredJavaProxyAgentJarPath } from './runtime-assets.ts';
import { probeAsrtRuntime } from './runtime-probe.ts';

type Runtime = typeof SandboxManager;
type RuntimeConfig = Parameters<Runtime['initialize']>[0];

export interface AsrtSandboxSettings extends SandboxFilesystemSettings {
  /** Of our own proxy, the only way out. */
  readonly proxyPort: number;
}

export interface SandboxWrapOptions {
  /** The token of the egress invocation that the command runs for. */
  readonly commandId: string;
  readonly filesystem?: PerCommandFilesystemRequest;
  readonly abortSignal?: AbortSignal;
  /** Who registered a folder of sockets: nobody else reaches the sockets of this computer. */
  readonly socketHolder?: object;
}

export interface WrappedSandboxCommand {
  readonly argv: readonly string[];
  /** To be added to the environment of the command. */
  readonly env: Readonly<Record<string, string>>;
  readonly filesystemPolicy: FilesystemPolicy;
  readonly notices: readonly string[];
  /** Of one that goes on for long: answers what it made in its folders that had to be moved away. */
  readonly check: () => Promise<string | undefined>;
  /** When the command has ended or was never started. Answers what was found then, for whoever reads its output. */
  finish(): Promise<string | undefined>;
  /** The invocation has ended since: the command lost its way to the network. */
  isRevoked(): boolean;
}

/** By this name the command reaches its shell: an argument could be read by other users, and is soon too long. */
const SCRIPT = 'QOR_SCRIPT';
const TURNS = 'configuration';

/** Every confined process of this host starts here. */
export class SandboxRuntimeAdapter {
  readonly #state: SandboxState;
  readonly #turns = new KeyedQueue();
  readonly #places = new HeldPlaces();
  readonly #git = new GitProtection();
  readonly #socketFolders = new Map<object, Set<string>>();
  #bridgeGuard: Disposable | undefined;
  #active: { runtime: Runtime; config: RuntimeConfig; settings: AsrtSandboxSettings } | undefined;

  constructor(state: SandboxState = sandboxState) {
    this.#state = state;
  }

  isAsrtSandboxActive(): boolean {
    return this.#active !== undefined;
  }

  isShellSandboxActive(): boolean {
    return this.isAsrtSandboxActive() && this.#state.getHostShellExecutionPlan().mode === 'asrt';
  }

  isPluginWorkerConfinementActive(): boolean {
    return this.isAsrtSandboxActive() && this.#state.isPluginWorkerConfinementRequestedAtBoot();
  }

  /** After a failure nothing is active, and the failure is the caller's to explain. */
  async initializeAsrtSandbox(settings: AsrtSandboxSettings): Promise<void> {
    assertQorHomePrivacyForConfinement();
    if (this.#active) throw new Error('initializeAsrtSandbox: already active — refusing to re-initialize');
    const { SandboxManager: runtime } = await import('@anthropic-ai/sandbox-runtime');
    const config = buildSandboxConfig(settings);
    if (process.platform === 'linux') this.#bridgeGuard = guardBridges();
    try {
      await runtime.initialize(config);
      this.#active = { runtime, config, settings };
      await probeAsrtRuntime((script, options) => this.wrapToolCommand(script, options));
    } catch (error) {
      this.#active = undefined;
      await runtime.reset().catch(() => undefined); // the failure that led here says more
      this.#bridgeGuard?.[Symbol.dispose]();
      throw error;
    }
    const { platform } = process;
    this.#state.setActiveSandboxCapability({
      kind: 'asrt',
      confidence: 'verified',
      platform,
      reason: platform === 'linux' ? 'bubblewrap with its own network and processes' : 'a profile of the system',
      confines: { filesystem: true, network: true, process: true },
    });
  }

  wrapToolCommand(script: string, options: SandboxWrapOptions): Promise<WrappedSandboxCommand> {
    return this.#wrap('wrapToolCommand', script, options);
  }

  async wrapTerminalCommand(script: string, options: SandboxWrapOptions): Promise<WrappedSandboxCommand> {
    assertQorHomePrivacyForConfinement();
    return this.#wrap('wrapTerminalCommand', script, options);
  }

  async wrapWorkerCommand(script: string, options: SandboxWrapOptions): Promise<WrappedSandboxCommand> {
    assertQorHomePrivacyForConfinement();
    return this.#wrap('wrapWorkerCommand', script, options);
  }

  /** From its next start on the worker of this holder reaches the sockets in the folder. */
  registerWorkerUnixSocketDir(folder: string, holder: object): void {
    if (!this.#active) {
      throw new Error('registerWorkerUnixSocketDir: ASRT sandbox is not active (initialize at boot first)');
    }
    this.#socketFolders.set(holder, new Set(this.#socketFolders.get(holder)).add(folder));
  }

  unregisterWorkerUnixSocketDir(folder: string, holder: object): void {
    const folders = this.#socketFolders.get(holder);
    folders?.delete(folder);
    if (folders?.size === 0) this.#socketFolders.delete(holder);
  }

  /** Around a command outside the sandbox that may write in these folders. */
  beginHostWork(writeRoots: readonly string[]): Promise<(() => Promise<void>) | undefined> {
    return this.#git.beginHostWork(writeRoots);
  }

  async resetAsrtSandbox(): Promise<void> {
    const active = this.#active;
    this.#active = undefined;
    this.#socketFolders.clear();
    const awake = setInterval(() => undefined, 1_000); // the runtime waits with timers that let the process end
    try {
      await this.#turns.run(TURNS, () => active?.runtime.reset());
      if (active) this.#bridgeGuard?.[Symbol.dispose]();
    } finally {
      clearInterval(awake);
      await this.#git.stop();
      this.#state.wrappedMcpServers.clear();
      this.#state.wrappedPluginWorkers.clear();
      this.#state.confinedPluginChildren.clear();
      if (active) this.#state.setActiveSandboxCapability(unconfined(process.platform, 'The OS sandbox has ended.'));
    }
  }

  async #wrap(label: string, script: string, options: SandboxWrapOptions): Promise<WrappedSandboxCommand> {
    const active = this.#active;
    if (!active) throw new Error(`${label}: ASRT sandbox is not active (initialize at boot first)`);
    const { commandId, filesystem: request = {}, abortSignal, socketHolder } = options;
    const wasLive = isEgressInvocationLive(commandId);
    await using undo = new AsyncDisposableStack();
    const asked = buildPerCommandSandboxCustomConfig(request, { settings: active.settings, places: this.#places });
    undo.defer(this.#places.hold(asked.absentFolders));
    const planning = this.#git.planGitControlProtection(asked.projectRoots, commandId);
    const planned = planning.catch(() => undefined); // a failure is told where the plan is needed
    let found: string | undefined;
    undo.defer(async () => {
      found = await (await planned)?.finish();
    });
    // On Linux our own mounts come after the runtime's: neither needs to wait for the other.
    const isLinux = process.platform === 'linux';
    const { filesystem: known } = isLinux ? asked : withGitProtection(asked, await planning);
    const wrapped = await this.#turns.run(TURNS, () => {
      if (this.#active !== active) throw new Error(`${label}: the sandbox ended meanwhile`);
      // The runtime reads this switch from the configuration that all share. So each command has its turn with it.
      active.runtime.updateConfig(withSockets(active.config, socketHolder && this.#socketFolders.get(socketHolder)));
      const inner = `exec ${resolveShell('bash').cmd} -c "$${SCRIPT}"`;
      const custom = { filesystem: known as RuntimeConfig['filesystem'] };
      return active.runtime.wrapWithSandboxArgv(inner, undefined, custom, abortSignal, undefined, { commandId });
    });
    undo.defer(() => {
      if (this.#active === active) active.runtime.cleanupAfterCommand();
    });
    const plan = await planning;
    const { filesystem, absentFolders, notices } = withGitProtection(asked, plan);
    const { argv, env } = isLinux
      ? checkLinuxWrappedCommand(wrapped.argv, {
          policy: filesystem,
          absentFolders,
          readOnlyPaths: plan.denyWrite,
          sockets: [active.runtime.getLinuxHttpSocketPath(), active.runtime.getLinuxSocksSocketPath()].filter(
            (path) => path !== undefined,
          ),
        })
      : { argv: checkMacWrappedCommand(wrapped.argv), env: {} };
    const afterwards = undo.move();
    let ending: Promise<string | undefined> | undefined;
    return Object.freeze({
      argv,
      env: { ...proxyEnvironment(env, commandId), [SCRIPT]: `unset ${SCRIPT}; ${script}` },
      filesystemPolicy: filesystem,
      notices,
      check: plan.check,
      finish: () => (ending ??= afterwards.disposeAsync().then(() => found)),
      isRevoked: () => wasLive && !isEgressInvocationLive(commandId),
    });
  }
}

export function buildSandboxConfig({ proxyPort, denyRead = [], denyWrite = [], allowWrite = [] }: AsrtSandboxSettings) {
  const applyPath = getVendoredApplySeccompPath();
  return {
    network: { allowedDomains: [], deniedDomains: [], httpProxyPort: proxyPort },
    filesystem: { denyRead, denyWrite, allowWrite },
    ...(applyPath !== undefined && { seccomp: { applyPath } }),
    javaAgentJarPath: getVendoredJavaProxyAgentJarPath(),
  } as unknown as RuntimeConfig;
}

const withSockets = (config: RuntimeConfig, folders: ReadonlySet<string> | undefined): RuntimeConfig => ({
  ...config,
  network: {
    ...config.network,
    ...(process.platform === 'linux'
      ? { allowAllUnixSockets: folders !== undefined }
      : { allowUnixSockets: [...(folders ?? [])] }),
  },
});

/** Of this host. */
export const sandboxRuntime = new SandboxRuntimeAdapter();
