import { useEffect, useState, useSyncExternalStore } from 'react';
import { PaneSessions, type PaneSessionsNeeds } from './pane-sessions.ts';

/** The conversation of a pane; the same store as long as the pane stands. */
export function useSessions(needs: () => PaneSessionsNeeds) {
  const [sessions] = useState(() => new PaneSessions(needs()));
  useEffect(() => sessions.start(), [sessions]);
  return { sessions, ...useSyncExternalStore(sessions.subscribe, sessions.getSnapshot) };
}
