import { isRecord } from '../../../../shared/is-record.ts';
import type { SidebarNeighbours } from '../neighbours.ts';
import type { PreviewData } from './preview-controller.ts';

// What a terminal runs and how a page looks is asked for only when somebody wants to see it.

interface SurfaceBridge {
  terminal?: { preview?: (tabId: string) => Promise<unknown> };
  browserWorkspace?: { getState?: () => Promise<unknown> };
}

export async function loadSurfacePreview(
  tabId: string,
  data: PreviewData,
  api: object,
  thumbnails: SidebarNeighbours['tabThumbnails'] | undefined,
): Promise<PreviewData> {
  const { terminal, browserWorkspace } = api as SurfaceBridge;
  if (data.kind === 'terminal') {
    const answer = await terminal?.preview?.(tabId);
    const command = isRecord(answer) && answer.ok === true ? answer.command : undefined;
    return typeof command === 'string' && command ? { ...data, command } : data;
  }
  const state = await browserWorkspace?.getState?.();
  if (data.kind !== 'browser' || !isRecord(state) || state.ok === false) return data;
  const tab = findTab(state, tabId);
  if (!tab) return data;
  const { title, url, documentGeneration } = tab;
  const thumbnail = await thumbnails?.request({ tabId, documentGeneration });
  return {
    kind: 'browser',
    title: typeof title === 'string' && title ? title : data.title,
    url: typeof url === 'string' && url ? url : data.url,
    imageDataUrl: thumbnail?.dataUrl,
  };
}

function findTab(state: Record<string, unknown>, tabId: string): Record<string, unknown> | undefined {
  const { tabs } = isRecord(state.state) ? state.state : state;
  return Array.isArray(tabs) ? tabs.filter(isRecord).find((tab) => tab.tabId === tabId) : undefined;
}
