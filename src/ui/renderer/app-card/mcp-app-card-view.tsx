import type { ComponentType } from 'react';
import { useI18n } from '../i18n-provider.tsx';
import { EmptyState } from '../kit/empty-state.tsx';

export interface McpAppCardProps {
  /** What the server said of the card: its address, its height, its title. */
  payload: unknown;
  /** Empty for a card outside of conversations. */
  originSessionId: string;
  displayMode?: 'inline' | 'fullscreen' | 'pip';
  locationId?: string;
}

// Where the cards of MCP apps are drawn, in the main window and in the dock. Nothing here can run one yet, and it says so.
export const McpAppCardView: ComponentType<McpAppCardProps> = () => {
  const { t } = useI18n();
  return (
    <EmptyState align="center" className="size-full justify-center" title={t('be_pluginUiHost.cardsUnavailable')} />
  );
};
