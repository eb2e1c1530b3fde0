/*
 * Connects the window to the cards shown above a composer and to the settings and life of alerts.
 * Show and dismiss arrive as events, while the alerts group mostly asks and tells the host.
 */
import type { ArgsOf } from '../contract/channel-map.ts';
import { ALERTS, OVERLAY_V1 } from '../shared/ipc-channels.ts';
import type { OverlayItem } from '../shared/overlay-item.ts';
import type { Channels } from './channels.ts';

/** The cards that lie above a composer, and the alerts that most of them are. */
export const overlaySurface = ({ invoke, subscribe }: Channels) => ({
  onOverlayShow: (handler: (item: OverlayItem) => void) => subscribe(OVERLAY_V1.show, handler),
  // Dismissal brings only an id, so a page must remember the ids of the items it was shown.
  onOverlayDismiss: (handler: (id: string) => void) => subscribe(OVERLAY_V1.dismiss, handler),
  alerts: {
    listKinds: () => invoke(ALERTS.listKinds),
    // The parameters are taken from the channel's own argument list, so they follow the contract
    // without being repeated here.
    setKind: (...change: ArgsOf<typeof ALERTS.setKind>) => invoke(ALERTS.setKind, ...change),
    removePredecessor: (kindKey: string) => invoke(ALERTS.removePredecessor, kindKey),
    setOsNotificationsEnabled: (enabled: boolean) => invoke(ALERTS.setOsNotificationsEnabled, enabled),
    // The handler is called without the payload and has to ask listKinds again for the new state.
    onKindsChanged: (handler: () => void) => subscribe(ALERTS.kindsChanged, () => handler()),
    cardClosed: (alertId: string, reason: 'accepted' | 'dismissed') => invoke(ALERTS.cardClosed, alertId, reason),
    listOpen: () => invoke(ALERTS.listOpen),
  },
});
