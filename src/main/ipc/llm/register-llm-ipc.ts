/*
 * Gives a window the active model catalog, with the reason, if there is one, why it is not
 * refreshed.
 */
import { CHANNELS } from '../../../contract/channels.ts';
import { activeModelCatalog } from '../../../shared/models/catalog.ts';
import { createLogger } from '../../logging/logger.ts';
import { MODEL_CATALOG_URL, readDeploymentPolicy } from '../../models/catalog/refresh-policy.ts';
import type { Ipc } from '../handle.ts';

const log = createLogger('model-catalog');

export function registerLlmIpc({ handle }: Pick<Ipc, 'handle'>): void {
  handle(CHANNELS.llm.getModelCatalog, {}, async () => {
    try {
      const { modelCatalogRefresh: forbidden } = await readDeploymentPolicy();
      // A missing source outweighs the deployment's policy. If neither stands in the way, the
      // value is falsy and the answer has no `refreshPolicy` field.
      const refreshPolicy = MODEL_CATALOG_URL === '' ? 'no-source' : forbidden;
      return {
        ok: true,
        catalog: activeModelCatalog(),
        ...(refreshPolicy && { refreshPolicy }),
      };
    } catch (error) {
      log.error({ err: error }, 'the model catalog cannot be given to a window');
      return { ok: false, error: 'model-catalog-unavailable' };
    }
  });
}
