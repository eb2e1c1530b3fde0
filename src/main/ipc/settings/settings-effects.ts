import type { AppSettings } from '../../../shared/app-settings.ts';
import { canonicalStringify } from '../../../shared/canonical-json.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { SETTINGS } from '../../../shared/ipc-channels.ts';
import type { IpcFailure } from '../../../contract/ipc-result.ts';
import type { SettingsService } from '../../settings/settings-service.ts';
import { createLogger } from '../../logging/logger.ts';
import { emit } from '../handle.ts';
import type { MessageWindow } from '../messages.ts';
import { LatestRun } from './latest-run.ts';
import { type ReviewerNeeds, ReviewerWiring } from './reviewer-wiring.ts';

// What has to follow the settings: the models of the conversations and of the reviewer, shortcuts, the start at login, and
// every window. The network of sandboxed commands follows them by itself.
const log = createLogger('settings');

interface Conversation {
  refreshProvider(): Promise<void>;
}

/** What the system itself keeps for the application. */
export interface StartupServices {
  applyShortcutSettings(shortcuts: AppSettings['shortcuts']): unknown;
  /** Answers what the system made of it. */
  applyLaunchAtStartup(launch: Pick<AppSettings['system'], 'launchAtStartup' | 'launchMinimized'>): unknown;
}

declare module '../../composition/host-services.ts' {
  interface DesktopHostServices {
    readonly startup?: StartupServices;
  }
}

export interface EffectsNeeds extends ReviewerNeeds {
  readonly settingsService: SettingsService;
  readonly getAppWindows: () => readonly MessageWindow[];
  readonly sideChatConversationLoop?: Conversation;
  readonly listChatGroupLoops?: () => readonly { readonly loop: Conversation }[];
  /** Some plugins may reach the vendor in use, whichever it is. */
  readonly refreshActiveLlmWildcard?: () => unknown;
  readonly desktop?: { readonly startup?: StartupServices };
}

export class SettingsEffects {
  readonly reviewer: ReviewerWiring;
  readonly #needs: EffectsNeeds;
  readonly #startup = new LatestRun(() => this.#applyStartup());

  constructor(needs: EffectsNeeds) {
    this.#needs = needs;
    this.reviewer = new ReviewerWiring(needs);
  }

  /** What the system keeps for the application. Taken before a change: what differs afterwards is brought in line. */
  startupSettings(): string {
    const { settingsService } = this.#needs;
    const { launchAtStartup, launchMinimized } = settingsService.get('system');
    return canonicalStringify([settingsService.get('shortcuts'), launchAtStartup, launchMinimized]);
  }

  /** For every saved change. Nothing here can fail it any more. */
  async settle(startupBefore: string): Promise<void> {
    this.#needs.refreshActiveLlmWildcard?.();
    if (startupBefore !== this.startupSettings()) {
      await this.#startup
        .request()
        .catch((error: unknown) =>
          log.warn('shortcuts and the start at login were not applied: %s', errorMessageOf(error)),
        );
    }
  }

  /** The models section was changed and saved by other means than a change of the settings. */
  async applyLlmSettingsChange(): Promise<IpcFailure | null> {
    let failure: IpcFailure | null = null;
    try {
      await this.reviewer.follow();
    } catch (error) {
      failure = { ok: false, error: 'reviewer-rewire-failed', message: errorMessageOf(error) };
    }
    this.refreshConversations();
    this.#needs.refreshActiveLlmWildcard?.();
    this.announce();
    return failure;
  }

  /** A key was stored or deleted: whoever holds a model through it holds an old one. */
  async keysChanged(): Promise<void> {
    this.refreshConversations();
    await this.reviewer
      .rewire()
      .catch((error: unknown) => log.warn('the reviewer did not take the new key: %s', errorMessageOf(error)));
    this.announce();
  }

  /** Their next turn waits for it. */
  refreshConversations(): void {
    const { listChatGroupLoops, sideChatConversationLoop } = this.#needs;
    const conversations = [...(listChatGroupLoops?.() ?? []).map(({ loop }) => loop), sideChatConversationLoop];
    for (const conversation of conversations) void conversation?.refreshProvider();
  }

  /** As they are now: an event that is late must not bring back an older state. */
  announce(): void {
    emit(this.#needs.getAppWindows(), SETTINGS.updated, this.#needs.settingsService.getAll());
  }

  async #applyStartup(): Promise<void> {
    const { settingsService, desktop } = this.#needs;
    if (!desktop?.startup) return;
    await desktop.startup.applyShortcutSettings(settingsService.get('shortcuts'));
    const { launchAtStartup, launchMinimized } = settingsService.get('system');
    const requested = { launchAtStartup, launchMinimized };
    log.info({ requested, outcome: await desktop.startup.applyLaunchAtStartup(requested) }, 'start at login');
  }
}
