import { CHANNELS } from '../contract/app-contract.ts';
import type { Channels } from './channels.ts';

/** What a window asks about the application itself. */
export const applicationSurface = ({ invoke }: Channels) => ({
  getModelCatalog: () => invoke(CHANNELS.llm.getModelCatalog),
});
