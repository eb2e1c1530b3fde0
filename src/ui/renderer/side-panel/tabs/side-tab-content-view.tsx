import { useI18n } from '../../i18n-provider.tsx';
import { EmptyState } from '../../kit/empty-state.tsx';
import type { QorApi } from '../../qor-api.ts';
import { fillsHeight, type PreviewTarget } from '../previews/preview-target.ts';
import { PreviewTargetViewer } from '../previews/preview-target-viewer.tsx';
import type { SideTab } from './side-tab.ts';
import { hostOf } from './side-tab-title.ts';

/** So that what the user opened sorts as the newest. */
const NEWEST = Number.MAX_SAFE_INTEGER;

export interface SideTabContentViewProps {
  api: QorApi;
  sessionId: string;
  tab: SideTab;
  targetById: ReadonlyMap<string, PreviewTarget>;
}

/** What a tab holds that was opened from the conversation. */
export function SideTabContentView({ api, sessionId, tab, targetById }: SideTabContentViewProps) {
  const { t } = useI18n();
  const { id, content } = tab;
  if (!content) return null;
  const target: PreviewTarget | undefined =
    content.source === 'preview'
      ? targetById.get(content.targetId)
      : {
          id: `content-browser:${id}`,
          kind: 'url',
          title: hostOf(content.url),
          sourceLabel: t('chatPreviewRail.manualUrlSource'),
          createdOrder: NEWEST,
          url: content.url,
          origin: 'address',
        };
  if (!target) {
    return (
      <EmptyState data-testid="chat-side-panel-content-unavailable" title={t('chatPreviewRail.contentUnavailable')} />
    );
  }
  return (
    <div
      data-testid="chat-side-panel-content-view"
      data-tab-id={id}
      className={fillsHeight(target) ? 'flex min-h-0 flex-1 flex-col' : 'min-h-0 flex-1 overflow-y-auto'}
    >
      <PreviewTargetViewer key={target.id} {...{ api, sessionId, target }} />
    </div>
  );
}
