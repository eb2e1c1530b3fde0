/*
 * Shows who has control of one browser tab and offers a single button that pauses or resumes the
 * agent. The status part picks the tab's mode from the shared control store and renders nothing
 * for a tab that the human has. The badge only sends the request and tracks how it went; its look
 * changes when the store delivers another mode.
 */
import { useState } from 'react';
import type { IpcResult } from '../../../../contract/ipc-result.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { cn } from '../../kit/class-names.ts';
import { Icon } from '../../kit/icon.tsx';
import type { QorApi } from '../../qor-api.ts';
import { useBrowserControl } from '../workspace/browser-workspace-store.ts';

/** Whether an agent acts in a tab, and the way to stop it or to let it go on. */
export function AgentControlStatus({ api, tabId }: { api: Pick<QorApi, 'browserTabs'>; tabId: string }) {
  const { t } = useI18n();
  const { state, isUnavailable } = useBrowserControl();
  // The store knows the tab by its renderer id. A tab that is not listed has no mode and ends up
  // like one without an agent.
  const mode = state.tabs.find(({ rendererTabId }) => rendererTabId === tabId)?.mode;
  // Checked before the mode, because a mode from a store that is unavailable tells nothing. The
  // alert therefore shows for a tab in human hands as well.
  if (isUnavailable) {
    return (
      <p role="alert" className="px-1 text-meta">
        {t('agentBrowser.controlUnavailable')}
      </p>
    );
  }
  // Past this line the mode can only be one of the two that the badge accepts.
  if (!mode || mode === 'human') return null;
  const { pause, resume } = api.browserTabs;
  return <AgentControlBadge mode={mode} onPause={() => pause(tabId)} onResume={() => resume(tabId)} />;
}

export interface AgentControlBadgeProps {
  mode: 'agent-active' | 'human-paused';
  onPause: () => Promise<IpcResult>;
  onResume: () => Promise<IpcResult>;
}

export function AgentControlBadge({ mode, onPause, onResume }: AgentControlBadgeProps) {
  const { t } = useI18n();
  // This is about the request alone, not about who has control. 'failed' stays until the next
  // press.
  const [change, setChange] = useState<'none' | 'running' | 'failed'>('none');
  const isPaused = mode === 'human-paused';
  // A rejected call becomes undefined and so ends as 'failed', just like an answer whose ok is
  // false. Without the catch the change would stay 'running' and the button disabled.
  const press = async () => {
    setChange('running');
    const answer = await (isPaused ? onResume() : onPause()).catch(() => undefined);
    setChange(answer?.ok ? 'none' : 'failed');
  };
  return (
    <div className="flex min-w-0 flex-wrap items-center gap-x-2">
      <div
        role="status"
        data-testid="agent-browser-control-badge"
        title={t(isPaused ? 'agentBrowser.pausedHint' : 'agentBrowser.controllingHint')}
        className={cn(
          'flex h-7 min-w-0 items-center gap-1.5 rounded-control border pr-0.5 pl-2 text-ui',
          isPaused ? 'border-border bg-secondary' : 'border-agent/25 bg-agent/8',
        )}
      >
        <Icon name={isPaused ? 'pause' : 'agent'} className={isPaused ? 'text-muted-foreground' : 'text-agent'} />
        <span className="truncate">{t(isPaused ? 'agentBrowser.paused' : 'agentBrowser.controlling')}</span>
        <Button
          variant="outline"
          className="h-6! px-2!"
          data-testid={isPaused ? 'agent-browser-control-resume' : 'agent-browser-control-stop'}
          aria-label={t(isPaused ? 'agentBrowser.resumeLabel' : 'agentBrowser.stopLabel')}
          disabled={change === 'running'}
          onClick={() => void press()}
        >
          {t(isPaused ? 'agentBrowser.resume' : 'agentBrowser.stop')}
        </Button>
      </div>
      {change === 'failed' && (
        <span role="alert" className="text-meta">
          {t('agentBrowser.controlFailed')}
        </span>
      )}
    </div>
  );
}
