// Something that fired while the user worked elsewhere, as the main process hands it to the window: a card waits for an
// answer above the composer.
export type OverlaySource =
  | { kind: 'routine'; routineId: string; firedAt: string }
  | { kind: 'alert'; alertId: string; pluginId: string; kindId?: string }
  | { kind: 'plugin'; pluginId: string; eventId: string }
  | { kind: 'proposal'; pluginId: string; proposalId: string; action: unknown }
  | { kind: 'app'; serverId: string; eventId: string };

export interface OverlayItem {
  id: string;
  source: OverlaySource;
  title: string;
  summary: string;
  /** A routine that still runs. */
  running: boolean;
  createdAt: string;
  primaryActionLabel?: string;
  pluginDisplayName?: string;
  /** The conversation in which a routine ran. */
  routineSessionId?: string;
  /** The conversation that the card belongs to. */
  originSessionId?: string;
  /** What the primary action sends to the agent, in the envelope that names its source. */
  pendingPrompt?: string;
  /** The prompt belongs into the composer, since its conversation is not known. */
  composerDraft?: boolean;
}

/** The host raises alerts too, under this id in place of a plugin's. */
export const HOST_ALERT_PLUGIN_ID = '@host';
