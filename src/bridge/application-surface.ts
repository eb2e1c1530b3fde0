import { CHANNELS } from '../contract/app-contract.ts';
import type { HtmlPreviewRequest } from '../contract/types/window.ts';
import type { Channels } from './channels.ts';

/** What a window asks about the application itself. */
export const applicationSurface = ({ invoke }: Channels) => ({
  getModelCatalog: () => invoke(CHANNELS.llm.getModelCatalog),
  openExternalUrl: (url: string) => invoke(CHANNELS.shell.openExternal, url),
  window: {
    openHtmlPreview: (preview: HtmlPreviewRequest) => invoke(CHANNELS.window.openHtmlPreview, preview),
  },
});
