import { isDeepStrictEqual } from 'node:util';
import type { LlmSettings } from '../../../shared/models/llm-settings.ts';
import type { InstalledProviderPreset } from '../../../shared/models/provider-preset.ts';
import type { SettingsService } from '../../settings/settings-service.ts';
import { LatestRun } from './latest-run.ts';
import { type ReviewerModels, reviewerRouteFingerprint } from './reviewer-route.ts';

export interface ReviewerNeeds {
  readonly settingsService: Pick<SettingsService, 'get' | 'replaceLlm'>;
  /** Builds the reviewer of tool calls from the current settings. Absent where nothing reviews them. */
  readonly rewireReviewerAgent?: () => Promise<void>;
  readonly getReviewerModels?: () => ReviewerModels;
}

interface Choice {
  readonly llm: LlmSettings;
  readonly presets: readonly InstalledProviderPreset[];
  readonly models: ReviewerModels | undefined;
}

/**
 * Keeps the reviewer on the models that the settings name. What counts is the route for which it was last built, not what
 * a single change did: of two changes at once, neither may take the other for the one that rebuilds it.
 */
export class ReviewerWiring {
  readonly #needs: ReviewerNeeds;
  readonly #builds = new LatestRun(() => this.#build());
  #building: string | undefined;
  /** The last choice that the reviewer could follow. */
  #followed: Choice;

  constructor(needs: ReviewerNeeds) {
    this.#needs = needs;
    this.#followed = this.#choice();
  }

  /** Builds it anew if the settings lead it elsewhere by now. Throws when that fails. */
  async follow(): Promise<void> {
    const choice = this.#choice();
    const route = routeOf(choice);
    const running = this.#builds.current;
    if (running && this.#building === route) return running;
    if (running || route !== routeOf(this.#followed)) return this.#builds.request();
    this.#followed = choice;
  }

  /** Also when its route is the same: its key or its own settings changed. */
  rewire(): Promise<void> {
    return this.#builds.request();
  }

  /**
   * Back to settings that the reviewer can follow, unless `refused` has been changed since: then that later change decides.
   * Answers whether it went back.
   */
  async goBack(refused: LlmSettings): Promise<boolean> {
    const { settingsService } = this.#needs;
    const { modelListCache } = settingsService.get('llm'); // a list that was fetched meanwhile is nobody's choice
    if (!isDeepStrictEqual({ ...refused, modelListCache }, settingsService.get('llm'))) return false;
    await settingsService.replaceLlm({ ...this.#followed.llm, modelListCache });
    return true;
  }

  async #build(): Promise<void> {
    const choice = this.#choice();
    this.#building = routeOf(choice);
    await this.#needs.rewireReviewerAgent?.();
    this.#followed = choice;
  }

  #choice(): Choice {
    const { settingsService, getReviewerModels } = this.#needs;
    const { installedProviderPresets: presets } = settingsService.get('marketplace');
    return { llm: settingsService.get('llm'), presets, models: getReviewerModels?.() };
  }
}

const routeOf = ({ llm, presets, models }: Choice): string =>
  JSON.stringify([llm.vendors['azure-foundry']?.baseUrl ?? null, reviewerRouteFingerprint(llm, presets, models)]);
