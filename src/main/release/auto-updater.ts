/*
 * Follows one update through the states idle, available, downloading and downloaded, and publishes
 * each state it enters. A check moves between idle and available; a download, an install and a
 * skip are accepted only in the states that suit them and are otherwise answered with a refusal.
 * The injected source does the looking up, fetching and replacing. Lookups and downloads share one
 * abort signal, which stop() fires.
 */
import type { AppUpdateState } from '../../contract/types/app.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { compareSemver } from '../../shared/semver.ts';
import { createLogger } from '../logging/logger.ts';

const log = createLogger('auto-updater');

/**
 * Six hours, which is 21,600,000 ms.
 */
const CHECK_PERIOD_MS = 6 * 60 * 60 * 1000;

/** Where new versions come from. */
export interface UpdateSource {
  /**
   * Undefined means that there is nothing to offer; a rejection is logged and leaves the state as
   * it was.
   */
  latestVersion(signal: AbortSignal): Promise<string | undefined>;
  /** Keeps only what is proven to be the makers' own, by its signature or a digest that the build knows. */
  download(version: string, onProgress: (percent: number) => void, signal: AbortSignal): Promise<void>;
  install(version: string): Promise<'installing' | 'manual-install-required'>;
}

export interface AutoUpdaterNeeds {
  /** Absent as long as versions are published nowhere: the updater then has nothing to offer. */
  source?: UpdateSource;
  appVersion: string;
  isEnabled: () => boolean;
  getSkippedVersion: () => string | undefined;
  setSkippedVersion: (version: string) => Promise<unknown>;
  /** The last word before the application is replaced is the user's, and no page can say it. */
  confirmInstall: (version: string) => Promise<boolean>;
  publish: (state: AppUpdateState) => void;
  auditLogger: { log(row: object): void };
}

/**
 * `reason` is set only when the user has to install by hand; other refusals carry none.
 */
type Answer = { ok: boolean; reason?: string };

const REFUSED: Answer = { ok: false };

// Offers new versions. Nothing is downloaded or installed before the user asks for it.
export class AutoUpdater {
  readonly #needs: AutoUpdaterNeeds;
  /**
   * An abort can't be taken back: after stop() every lookup or download is handed a signal that is
   * already aborted.
   */
  readonly #stopped = new AbortController();
  #state: AppUpdateState = { kind: 'idle' };
  #timer: NodeJS.Timeout | undefined;
  /**
   * True from before the user is asked until the installation has settled, so a second install()
   * meanwhile is refused.
   */
  #isInstalling = false;

  constructor(needs: AutoUpdaterNeeds) {
    this.#needs = needs;
  }

  get state(): AppUpdateState {
    return this.#state;
  }

  get isInstalling(): boolean {
    return this.#isInstalling;
  }

  start(): void {
    // A second start() would otherwise leave two intervals running, of which stop() could clear
    // only one.
    if (!this.#needs.source || this.#timer) return;
    // unref() keeps this timer from holding the process open. The first tick comes after a full
    // period, hence the immediate check below.
    this.#timer = setInterval(() => void this.check(), CHECK_PERIOD_MS).unref();
    void this.check();
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#stopped.abort();
  }

  async check(): Promise<void> {
    const { source, appVersion, isEnabled, getSkippedVersion } = this.#needs;
    // Asked anew at each check, so a changed setting counts from the next one on without a
    // restart.
    if (!source || !isEnabled()) return;
    try {
      const version = await source.latestVersion(this.#stopped.signal);
      // Looked at after the await, because the user may have started a download while the lookup
      // was under way. Without this line the answer could put `available` over a running download.
      if (this.#state.kind === 'downloading' || this.#state.kind === 'downloaded') return; // the user is ahead of us
      // With the application at 1.0.0, 1.1.0 is an offer and 1.0.0 is not. Only the very version
      // that was skipped is held back, so 1.2.0 is offered after 1.1.0 was skipped.
      const isOffer = version && compareSemver(version, appVersion) > 0 && version !== getSkippedVersion();
      // The same offer is not published twice. If 1.1.0 is on offer, an answer of 1.2.0 replaces
      // it, and an answer that is no offer returns the state to idle.
      const before = this.#state.kind === 'available' ? this.#state.version : undefined;
      if (isOffer && version !== before) this.#enter({ kind: 'available', version });
      else if (!isOffer && before) this.#enter({ kind: 'idle' });
    } catch (error) {
      log.warn('no new version could be looked for: %s', errorMessageOf(error));
    }
  }

  /**
   * Answers at once that the download has begun; how it ends is told through the state alone.
   */
  download(): Answer {
    const { source } = this.#needs;
    if (!source || this.#state.kind !== 'available') return REFUSED;
    const { version } = this.#state;
    const onProgress = (percent: number) => this.#enter({ kind: 'downloading', version, percent });
    // Enters `downloading` before the source is called, so that a second download() is refused
    // from here on.
    onProgress(0);
    source.download(version, onProgress, this.#stopped.signal).then(
      () => this.#enter({ kind: 'downloaded', version }),
      (error: unknown) => {
        log.warn('version %s could not be downloaded: %s', version, errorMessageOf(error));
        this.#enter({ kind: 'available', version });
      },
    );
    return { ok: true };
  }

  async install(): Promise<Answer> {
    const { source, confirmInstall, auditLogger } = this.#needs;
    // No await comes before the flag is set, so two calls in quick succession can't both get past
    // this check.
    if (!source || this.#state.kind !== 'downloaded' || this.#isInstalling) return REFUSED;
    const { version } = this.#state;
    this.#isInstalling = true;
    try {
      if (!(await confirmInstall(version))) return REFUSED;
      const input = `app_update_install version=${version}`;
      // Written after the user's consent and before the source acts, so the attempt is on record
      // even if installing ends the process.
      auditLogger.log({ timestamp: new Date().toISOString(), sessionId: 'update', type: 'info', input });
      const outcome = await source.install(version);
      if (outcome === 'manual-install-required') return { ok: false, reason: outcome };
      this.#enter({ kind: 'downloaded', version });
      return { ok: true };
    } catch (error) {
      log.error('version %s could not be installed: %s', version, errorMessageOf(error));
      return REFUSED;
    } finally {
      // Also runs after a refusal or an error, so the user can ask again.
      this.#isInstalling = false;
    }
  }

  /**
   * The version is stored before the state turns idle. If storing fails, the promise rejects and
   * the offer stands.
   */
  async skip(): Promise<Answer> {
    if (this.#state.kind !== 'available' && this.#state.kind !== 'downloaded') return REFUSED;
    await this.#needs.setSkippedVersion(this.#state.version);
    this.#enter({ kind: 'idle' });
    return { ok: true };
  }

  /**
   * Every change of state passes through here. The field is set first, so a listener that reads
   * `state` while being told already sees the new one.
   */
  #enter(state: AppUpdateState): void {
    this.#state = state;
    this.#needs.publish(state);
  }
}
