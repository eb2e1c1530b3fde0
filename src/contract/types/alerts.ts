// Channels of alerts, and of the cards that lie above the composer.
import type { ALERTS, OVERLAY_V1 } from '../../shared/ipc-channels.ts';
import type { OverlayItem } from '../../shared/overlay-item.ts';
import type { IpcFailure, IpcResult } from '../ipc-result.ts';

export type AlertVisibility = 'silent' | 'summary-only' | 'user-visible';

export interface AlertKindChoice {
  enabled: boolean;
  osNotification: boolean;
  /** What the user agreed to. */
  visibility: AlertVisibility;
  seenByUser: boolean;
}

/** An older plugin that must go before its successor may alert. */
export interface AlertPredecessor {
  pluginId: string;
  label: string;
  locked: boolean;
  restartRequired: boolean;
  removable: boolean;
}

export interface AlertKind {
  kindKey: string;
  pluginId: string;
  pluginLabel: string;
  reasoning: string;
  /** Its texts are by locale. */
  declaration: {
    label: Readonly<Record<string, string>>;
    description?: Readonly<Record<string, string>>;
    osNotification?: unknown;
    visibility: AlertVisibility;
  };
  choice: AlertKindChoice;
  blockedByPredecessor: string | null;
  predecessor: AlertPredecessor | null;
}

declare module '../channel-map.ts' {
  interface RequestMap {
    [ALERTS.listKinds]: { args: []; answer: AlertKind[] };
    [ALERTS.setKind]: {
      args: [kindKey: string, patch: Partial<Pick<AlertKindChoice, 'enabled' | 'osNotification'>>];
      answer: AlertKind | IpcFailure;
    };
    [ALERTS.removePredecessor]: { args: [kindKey: string]; answer: IpcResult<{ value: unknown }> };
    [ALERTS.setOsNotificationsEnabled]: { args: [enabled: boolean]; answer: unknown };
    [ALERTS.cardClosed]: {
      args: [alertId: string, reason: 'accepted' | 'dismissed'];
      answer: { ok: boolean; error?: string };
    };
    [ALERTS.listOpen]: { args: []; answer: OverlayItem[] };
  }
  interface EventMap {
    [ALERTS.kindsChanged]: undefined;
    [OVERLAY_V1.show]: OverlayItem;
    /** The id of the card. */
    [OVERLAY_V1.dismiss]: string;
  }
}
