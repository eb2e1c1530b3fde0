import { activeModelCatalog } from '../../../shared/models/catalog.ts';
import { registerShutdownCleanup } from '../../lifecycle/shutdown-state.ts';
import { createLogger } from '../../logging/logger.ts';
import type { FetchFunction, HostResolver } from '../../permissions/network/safe-fetch.ts';
import { modelCatalogFolder } from './catalog-cache.ts';
import { checkModelCatalogRefresh } from './refresh-check.ts';
import { MODEL_CATALOG_URL, readDeploymentPolicy, resolveCatalogRefreshDecision } from './refresh-policy.ts';

// Looks for newer model data while Qor runs.

const CHECK_PERIOD_MS = 6 * 60 * 60 * 1000;

const log = createLogger('model-catalog');

export interface CatalogRefreshJobOptions {
  settingsService: { get(section: 'llm'): { modelCatalogRefresh: 'auto' | 'off' } };
  url?: string;
  fetchImpl?: FetchFunction;
  resolveHost?: HostResolver;
  policyPath?: string;
}

/** Answers when the first check is over. The job itself ends with the process. */
export function refreshModelCatalog(options: CatalogRefreshJobOptions): Promise<void> {
  const stopped = new AbortController();
  let isChecking = false;

  const check = async () => {
    if (isChecking || stopped.signal.aborted) return;
    isChecking = true;
    try {
      await checkOnce(options, stopped.signal);
    } catch (error) {
      log.warn({ err: error }, 'model catalog refresh check failed');
    } finally {
      isChecking = false;
    }
  };

  const timer = setInterval(() => void check(), CHECK_PERIOD_MS);
  timer.unref();
  registerShutdownCleanup('model-catalog-refresh', () => {
    clearInterval(timer);
    stopped.abort();
  });
  return check();
}

async function checkOnce(options: CatalogRefreshJobOptions, signal: AbortSignal): Promise<void> {
  const { settingsService, url = MODEL_CATALOG_URL, fetchImpl, resolveHost, policyPath } = options;
  const decision = resolveCatalogRefreshDecision({
    setting: settingsService.get('llm').modelCatalogRefresh,
    policy: await readDeploymentPolicy(policyPath),
    url,
  });
  if (!decision.enabled) {
    log.debug({ decidedBy: decision.decidedBy }, 'model catalog refresh off');
    return;
  }
  const reference = activeModelCatalog();
  const result = await checkModelCatalogRefresh({
    dir: modelCatalogFolder(),
    url,
    reference,
    fetchImpl,
    resolveHost,
    signal,
  });
  switch (result.status) {
    case 'failed':
      log.warn({ reason: result.reason }, 'model catalog refresh failed; keeping the catalog in force');
      return;
    case 'updated': {
      const { sha256, diagnostics } = result;
      log.info({ sha256, dropped: diagnostics.length }, 'model catalog refreshed; takes effect at the next launch');
      return;
    }
    case 'fresh':
    case 'not-modified':
    case 'throttled':
      log.debug(result, 'model catalog check complete');
  }
}
