/*
 * Shows one tab's terminal or its changes, as the parent's showChanges says. A reveal request in
 * the tab's review entry switches to the changes: the effect takes the token from the store and
 * calls onShowChanges(true), while the back button calls it with false. As a token is taken once,
 * going back to the terminal is not undone by the request that led here.
 */
import { type ReactNode, useEffect, useEffectEvent } from 'react';
import { useI18n } from '../i18n-provider.tsx';
import { Button } from '../kit/button.tsx';
import { Icon } from '../kit/icon.tsx';
import { PtyTerminalMountGuard } from '../shell/pty-terminal-mount-guard.tsx';
import { useWindowService } from '../shell/window-services.ts';
import { TerminalChangesView } from './terminal-changes-view.tsx';
import { useTerminalFileReview } from './terminal-file-reviews.ts';

export interface SidePanelTerminalTabProps {
  tabId: string;
  visible: boolean;
  showChanges: boolean;
  onShowChanges: (show: boolean) => void;
  /** Draws the terminal itself. */
  children: (purpose: 'side-panel' | 'workspace') => ReactNode;
}

/** A terminal in the side panel, or the changes that its commands lead to. */
export function SidePanelTerminalTab(props: SidePanelTerminalTabProps) {
  const { tabId, visible, showChanges, onShowChanges, children } = props;
  const { t } = useI18n();
  const token = useTerminalFileReview(tabId)?.reveal?.token;
  const reviews = useWindowService('terminalFileReviews');
  // Calls the newest onShowChanges without being a dependency, so a new callback from the parent
  // does not run the effect again.
  const show = useEffectEvent(() => onShowChanges(true));
  useEffect(() => {
    if (token !== undefined && reviews.takeReveal(token)) show();
  }, [reviews, token]);
  if (!showChanges) {
    return (
      <PtyTerminalMountGuard tabId={tabId} location="side-panel">
        {children}
      </PtyTerminalMountGuard>
    );
  }
  return (
    <div className="flex size-full min-h-0 flex-col">
      <Button
        size="sm"
        variant="ghost"
        className="m-1 self-start px-2!"
        data-testid="terminal-changes-back"
        onClick={() => onShowChanges(false)}
      >
        <Icon name="arrowLeft" />
        {t('terminalFileReview.backToTerminal')}
      </Button>
      <TerminalChangesView {...{ tabId, visible }} />
    </div>
  );
}
