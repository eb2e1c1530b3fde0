import type { ModelCatalog } from '../../shared/models/catalog.ts';
import type { CHANNELS } from '../channels.ts';
import type { IpcResult } from '../ipc-result.ts';

// Channels of the model catalogue.
declare module '../channel-map.ts' {
  interface RequestMap {
    /** Each window installs the catalogue of the main process before it draws anything. */
    [CHANNELS.llm.getModelCatalog]: {
      args: [];
      answer: IpcResult<{
        catalog: ModelCatalog;
        /** Why no newer catalogue will come: it is forbidden, or none is published anywhere. */
        refreshPolicy?: 'off' | 'no-source';
      }>;
    };
  }
}
