/*
 * Boots the application without windows, then runs one command or serves until it is interrupted,
 * and shuts everything down whichever way that went. Signals and a closed standard output lead to
 * one abort controller, whose promise is raced against the long waits and whose signal is handed
 * to the command. The boot leaves the remote services behind for serving and for the shutdown; it
 * leaves none when only a secret is to be stored. An instance is good for one run, since its
 * interruption cannot be taken back.
 */
import { text } from 'node:stream/consumers';
import { addAbortSignal } from 'node:stream';
import { setIsPackaged } from '../../boot/dev-flags.ts';
import { CodedError } from '../../shared/coded-error.ts';
import { scrubPackagedProcessEnv } from '../../shared/development-env-policy.ts';
import type { ApplicationServices } from '../composition/application-services.ts';
import { configureHostResources } from '../composition/host-resources.ts';
import type { HostServices } from '../composition/host-services.ts';
import type { CompositionModule } from '../composition/module.ts';
import { namedCorporateCa } from '../corporate-ca/corporate-ca-options.ts';
import { anchorWorkingDirectory } from '../desktop-boot/working-directory.ts';
import { runHomePreconditions } from '../home/home-preconditions.ts';
import { endHost, quitOnSignals } from '../lifecycle/end-host.ts';
import { beginShuttingDown, publishHostServices } from '../lifecycle/shutdown-state.ts';
import type { HeadlessExecRequest } from './exec-arguments.ts';
import { EXIT_DONE, EXIT_FAILED } from './exit-codes.ts';
import type { HeadlessApplication } from './headless-host.ts';
import { createHeadlessHost } from './headless-host-services.ts';
import { createHeadlessServices, type HeadlessServices } from './headless-services.ts';
import { bindWorkloadBroker, startAfterOperatorAttestation } from './operator-attestation.ts';
import { runHeadlessCommand } from './run-command.ts';
import { resolveHeadlessUserDataDir } from './user-data-dir.ts';

export interface HeadlessRunNeeds {
  args: readonly string[];
  /** Nothing: the host serves. */
  exec: HeadlessExecRequest | null;
  application: HeadlessApplication;
  modules?: readonly CompositionModule[];
}

// One life of the host without windows. Whoever interrupts it, at whatever moment, gets an orderly end.
export class HeadlessRun {
  readonly #needs: HeadlessRunNeeds;
  readonly #interruption = new AbortController();
  /**
   * Rejects with the reason of the interruption and otherwise stays pending; it does not resolve.
   */
  readonly #interrupted: Promise<never>;
  /**
   * Decides which error an interruption carries. It drops as soon as a command starts, but for a
   * server only after both surfaces were tried.
   */
  #isBooting = true;
  #remote: HeadlessServices | undefined;

  constructor(needs: HeadlessRunNeeds) {
    this.#needs = needs;
    const { signal } = this.#interruption;
    this.#interrupted = new Promise((_, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason as Error), { once: true });
    });
    this.#interrupted.catch(() => undefined); // most runs are never interrupted, and nobody may be waiting then
  }

  async run(): Promise<number> {
    const { exec } = this.#needs;
    // This line and the next may throw before any handler or service exists, so they stand outside
    // the try and need no shutdown.
    const userDataPath = resolveHeadlessUserDataDir(this.#needs.args);
    bindWorkloadBroker(exec?.workloadBroker);
    const letGo = quitOnSignals(() => this.#interrupt());
    // A reader that has gone away wants no more of the answer.
    process.stdout.on('error', () => this.#interrupt());
    // An error event without a listener would bring the process down, and there is no other place
    // left to report it.
    process.stderr.on('error', () => undefined);
    // With nothing else open, the process would end in the middle of any wait.
    const hold = setInterval(() => undefined, 2 ** 30);
    let status = EXIT_FAILED;
    try {
      const services = await this.#orInterrupted(this.#boot(userDataPath));
      // A signal can arrive just after the boot has won the race; without this check a turn would
      // still begin.
      this.#interruption.signal.throwIfAborted();
      status = exec ? await this.#execute(services, exec) : await this.#serve();
    } catch (error) {
      // The error goes on to the caller, but the process is already marked as failed should it end
      // without setting a code.
      process.exitCode = EXIT_FAILED;
      throw error;
    } finally {
      // The handlers change hands here: from now on a further signal is answered with a message by
      // #end and does not interrupt again.
      letGo();
      const outcome = await this.#end();
      // Released only after the shutdown, whose waits need it as well. Its 2 ** 30 ms are about 12
      // days, below the 2 ** 31 - 1 that Node's timers can hold; a longer delay would be cut to 1
      // ms.
      clearInterval(hold);
      // A turn that went well still counts as failed when the host could not be closed properly.
      if (outcome === 'failed' || outcome === 'timed-out') status = EXIT_FAILED;
    }
    return status;
  }

  async #boot(userDataPath: string): Promise<ApplicationServices> {
    const { exec, application, modules } = this.#needs;
    const { folder, resourcePath, isPackaged } = application;
    // The packaged flag, the working directory and the cleaned environment come first, so that
    // whatever is created below already finds them in place.
    setIsPackaged(isPackaged);
    anchorWorkingDirectory();
    if (isPackaged) {
      scrubPackagedProcessEnv(process.env);
      process.env.NODE_ENV = 'production';
    }
    configureHostResources({ resourcePath, isPackaged });
    const host = await startAfterOperatorAttestation(exec?.operatorAttestationPath, () =>
      createHeadlessHost({ userDataPath, resourcePath, isPackaged, keyFilePath: process.env.QOR_SECRET_KEY_FILE }),
    );
    publishHostServices(host); // a boot that fails from here on has it to close
    const homeOutcome = await runHomePreconditions();
    const certificate = namedCorporateCa();
    if (certificate) await (await import('../corporate-ca/corporate-ca.ts')).injectCorporateCa(certificate);
    // Losing the race in run does not stop this method, so it has to look for itself before it
    // builds services that the shutdown would not know of.
    this.#interruption.signal.throwIfAborted();
    if (exec && !exec.turn) return bootSettingsAlone(folder, host);
    this.#remote = await createHeadlessServices(folder, host, { homeOutcome, modules });
    return this.#remote.services;
  }

  async #serve(): Promise<number> {
    if (!this.#remote) throw new CodedError('host-runtime-unavailable');
    process.env.QOR_LOCAL_API = '1';
    const server = await this.#orInterrupted(this.#remote.startLocalApi());
    // The services may have no local API at all, which arrives here as undefined rather than as an
    // error.
    if (!server) throw new CodedError('local-api-server-unavailable');
    try {
      await this.#orInterrupted(this.#remote.startTailnetSurface());
    } catch {
      // The catch also receives an interruption. That one is thrown on; any other failure costs
      // only this surface.
      this.#interruption.signal.throwIfAborted();
      process.stderr.write('headless: tailnet surface failed to start; serving the local API without it\n');
    }
    this.#isBooting = false;
    process.stdout.write(`${JSON.stringify({ type: 'server-ready', port: server.port, pid: process.pid })}\n`);
    await this.#released();
    return EXIT_DONE;
  }

  #execute(services: ApplicationServices, exec: HeadlessExecRequest): Promise<number> {
    this.#isBooting = false;
    const { signal } = this.#interruption;
    const { conversationLoop, permissionManager, approvalGate, settingsService } = services;
    return runHeadlessCommand(
      {
        conversationLoop,
        permissionManager,
        approvalGate,
        settingsService,
        stdout: process.stdout,
        stderr: process.stderr,
        abortSignal: signal,
        // The signal destroys the stream, so an interruption also ends a read from a terminal or
        // pipe that nobody closes.
        readStdin: () => text(addAbortSignal(signal, process.stdin)),
        isAuthorizedProjectRoot: async (root) =>
          (await import('../workspace/authorized-projects.ts')).isAuthorizedWorkspaceProjectRoot(root),
        waitForRelease: () => this.#released(),
        flushTelemetry: async () => services.flushTracing?.(),
      },
      exec,
    );
  }

  #interrupt(): void {
    if (this.#isBooting) beginShuttingDown('host bootstrap interrupted');
    // Only the first abort counts: a signal after a closed output changes neither the reason nor
    // the outcome.
    this.#interruption.abort(new CodedError(this.#isBooting ? 'host-bootstrap-interrupted' : 'host-interrupted'));
  }

  /**
   * The work is not cancelled, only no longer waited for; if it fails later, the race has already
   * handled the rejection.
   */
  #orInterrupted<T>(work: Promise<T>): Promise<T> {
    return Promise.race([work, this.#interrupted]);
  }

  /**
   * Waits for the interruption and treats it as a normal release, which is why a server stopped by
   * a signal returns EXIT_DONE.
   */
  async #released(): Promise<void> {
    await this.#interrupted.catch(() => undefined);
  }

  async #end(): Promise<string> {
    const letGo = quitOnSignals(() => process.stderr.write('headless: shutdown already in progress\n'));
    // A shutdown that takes too long must not exit from within, because run still turns the
    // outcome into the exit code.
    const outcome = await endHost({ reason: 'before-quit', exitOnTimeout: false });
    this.#remote?.services.conversationSurfaceRuntime.sharedProjection.stop();
    letGo();
    return outcome;
  }
}

/** To store a secret nobody needs conversations. */
async function bootSettingsAlone(projectRoot: string, host: HostServices): Promise<ApplicationServices> {
  // Loaded here and not at the top, so that a run with a turn or a server does not come through
  // this path for them.
  const [{ bootstrapApplication }, { core }, { settings }] = await Promise.all([
    import('../composition/bootstrap.ts'),
    import('../composition/slots/core.ts'),
    import('../composition/slots/settings.ts'),
  ]);
  return bootstrapApplication({ host, projectRoot, mode: 'headless' }, { modules: [core, settings] });
}
