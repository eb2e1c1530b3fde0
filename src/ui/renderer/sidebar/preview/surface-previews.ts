/*
 * Completes a preview with what has to be asked for: the command of a terminal, or the current
 * title, address and thumbnail of a browser tab. If the answer has nothing usable, the data comes
 * back as it was; a rejected call is left to the caller.
 */
import { isRecord } from '../../../../shared/is-record.ts';
import type { QorApi } from '../../qor-api.ts';
import type { WindowServices } from '../../shell/window-services.ts';
import type { PreviewData } from './preview-controller.ts';

/** What a terminal runs and how a page looks is asked for only when somebody wants to see it. */
export async function loadSurfacePreview(
  tabId: string,
  data: PreviewData,
  { terminal, browserWorkspace }: Pick<QorApi, 'terminal' | 'browserWorkspace'>,
  thumbnails: WindowServices['tabThumbnails'],
): Promise<PreviewData> {
  if (data.kind === 'terminal') {
    const answer = await terminal.preview(tabId);
    // The answer is checked as unknown data, and an empty command counts as none.
    const command = isRecord(answer) && answer.ok === true ? answer.command : undefined;
    return typeof command === 'string' && command ? { ...data, command } : data;
  }
  if (data.kind !== 'browser') return data;
  const answer = await browserWorkspace.getState();
  const tab = answer.ok ? answer.value.tabs.find((open) => open.tabId === tabId) : undefined;
  // The tab may have been closed since the row was drawn.
  if (!tab) return data;
  const thumbnail = await thumbnails.request(tab);
  return { kind: 'browser', title: tab.title || data.title, url: tab.url, imageDataUrl: thumbnail?.dataUrl };
}
