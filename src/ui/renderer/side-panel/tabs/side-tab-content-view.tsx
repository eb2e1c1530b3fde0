/*
 * Shows the preview target of one tab, or an empty state when there is none. `fillsHeight` decides
 * who deals with the height: the viewer inside a flex column, or this wrapper by scrolling. The
 * viewer is keyed by the target's id, so a different target in the same tab starts with fresh
 * state.
 */
import { useI18n } from '../../i18n-provider.tsx';
import { EmptyState } from '../../kit/empty-state.tsx';
import type { QorApi } from '../../qor-api.ts';
import { fillsHeight, type PreviewTarget } from '../previews/preview-target.ts';
import { PreviewTargetViewer } from '../previews/preview-target-viewer.tsx';

export interface SideTabContentViewProps {
  api: QorApi;
  sessionId: string;
  tabId: string;
  target: PreviewTarget | undefined;
}

/** What a tab holds that was opened from the conversation. */
export function SideTabContentView({ api, sessionId, tabId, target }: SideTabContentViewProps) {
  const { t } = useI18n();
  if (!target) {
    return (
      <EmptyState data-testid="chat-side-panel-content-unavailable" title={t('chatPreviewRail.contentUnavailable')} />
    );
  }
  return (
    <div
      data-testid="chat-side-panel-content-view"
      data-tab-id={tabId}
      className={fillsHeight(target) ? 'flex min-h-0 flex-1 flex-col' : 'min-h-0 flex-1 overflow-y-auto'}
    >
      <PreviewTargetViewer key={target.id} {...{ api, sessionId, target }} />
    </div>
  );
}
