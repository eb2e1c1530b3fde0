import type { Translate } from '../../../../i18n/runtime.ts';
import type { PreviewTarget } from '../previews/preview-target.ts';
import { SIDE_TAB_KINDS, type SideTab } from './side-tab.ts';

/** What a page calls itself, and where it is now. */
export interface PageFacts {
  title?: string | undefined;
  url?: string | undefined;
}

export function sideTabTitle(
  { kind, content, ordinal }: SideTab,
  targetById: ReadonlyMap<string, PreviewTarget>,
  t: Translate,
  numbered: boolean,
  page: PageFacts = {},
): string {
  const label = t(SIDE_TAB_KINDS[kind].labelKey);
  if (!content) return numbered ? `${label} ${ordinal}` : label;
  if (content.source === 'preview') return targetById.get(content.targetId)?.title ?? label;
  const title = page.title?.trim();
  if (title && title !== 'about:blank') return title;
  return hostOf(page.url ?? content.url);
}

/** An address without a host is its own name. */
export const hostOf = (url: string): string => URL.parse(url)?.hostname || url;
