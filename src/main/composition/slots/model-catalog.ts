/*
 * Awaits the model catalog and installs its document; boot returns no services, and a failed load
 * rejects it.
 */
import { installModelCatalog } from '../../../shared/models/catalog.ts';
import { loadModelCatalog } from '../../models/catalog/load-catalog.ts';
import type { CompositionModule } from '../module.ts';

export const modelCatalog: CompositionModule = {
  name: 'model-catalog',
  async boot() {
    installModelCatalog((await loadModelCatalog()).document);
  },
};
