/*
 * Draws one plugin card in the dock and starts it afresh when the plugin's sign-in calls for it.
 * The status is polled while the card is mounted and turned into a generation number, which serves
 * as the card's key. A change of that number makes React discard the card with its state and mount
 * a new one.
 */
import { useEffect, useState } from 'react';
import { McpAppCardView } from '../renderer/app-card/mcp-app-card-view.tsx';
import { authStatusOf, type PluginAuthStatus, useSignInGeneration } from '../renderer/plugin-view/sign-in-status.ts';
import { type HostAppearance, HostAppearanceProvider } from '../renderer/theme/host-appearance.tsx';
import type { CardFacts } from './dock-page.ts';

const POLL_MS = 5000;

interface DockCardProps extends CardFacts {
  appearance: HostAppearance;
  readAuthStatus: (panelId: string) => Promise<unknown>;
}

export function DockCard({ appearance, panelId, payload, authStatusTool, readAuthStatus }: DockCardProps) {
  const generation = useSignInGeneration(useAuthStatus(panelId, authStatusTool, readAuthStatus));
  return (
    <HostAppearanceProvider value={appearance}>
      <McpAppCardView key={generation} payload={payload} originSessionId="" />
    </HostAppearanceProvider>
  );
}

/** Asked again and again, and as soon as the user comes back to the dock: the sign-in happens elsewhere. */
function useAuthStatus(
  panelId: string,
  authStatusTool: string | undefined,
  readAuthStatus: DockCardProps['readAuthStatus'],
): PluginAuthStatus | undefined {
  const [status, setStatus] = useState<PluginAuthStatus>();
  // The caller should pass the same readAuthStatus on each render: a new function restarts the
  // timer and asks at once.
  useEffect(() => {
    if (!authStatusTool) return undefined;
    let isOver = false;
    let isAsking = false;
    const ask = async () => {
      // Timer and focus share this guard, so requests never overlap. If an answer takes 12
      // seconds, the ticks at 5 and 10 are dropped.
      if (isAsking) return;
      isAsking = true;
      const answer = await readAuthStatus(panelId).then(authStatusOf, () => ({
        kind: 'error' as const,
        message: 'Auth status unavailable',
      }));
      isAsking = false;
      // An answer that arrives after the cleanup belongs to an earlier panel or an unmounted card.
      if (!isOver) setStatus(answer);
    };
    void ask();
    const timer = setInterval(ask, POLL_MS);
    window.addEventListener('focus', ask);
    return () => {
      isOver = true;
      clearInterval(timer);
      window.removeEventListener('focus', ask);
    };
  }, [panelId, authStatusTool, readAuthStatus]);
  return status;
}
