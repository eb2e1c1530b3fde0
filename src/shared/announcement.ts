/** What the makers tell the users of the application, as the windows get it: the newest first. */
export interface Announcement {
  id: number;
  title: string;
  body: string;
  level: 'critical' | 'error' | 'warning' | 'success' | 'info';
  createdAt: string;
  startsAt: string | null;
  endsAt: string | null;
  actions: readonly AnnouncementAction[];
}

export interface AnnouncementAction {
  label: string;
  target: AnnouncementTarget;
}

export type AnnouncementTarget =
  | { kind: 'settings'; settingsTab: string; settingsSection?: string }
  | { kind: 'url'; url: string };
