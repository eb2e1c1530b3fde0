export type NoticeSeverity = 'info' | 'success' | 'warning' | 'error';

export interface NoticeAction {
  key?: string;
  label: string;
  disabled?: boolean;
  run: () => void;
}

/** What the main process raised: a finished routine, an alert, the end of a turn. */
export interface NotificationRef {
  kind: string;
  contextRef?: unknown;
}

export interface NoticeInput {
  severity: NoticeSeverity;
  message: string;
  createdAt?: number;
  ttlMs?: number;
  sticky?: boolean;
  /** Where it comes from, for the history. */
  source?: string;
  notification?: NotificationRef;
  actions?: readonly NoticeAction[];
  /** What notices of its sort are called, so that the user can silence them. */
  kind?: string;
}

export interface Notice extends NoticeInput {
  id: string;
  /** Grows with each notice that is announced. */
  announcementId: number;
  createdAt: number;
  expiresAt: number;
  read: boolean;
  source: string;
}

/** Approvals and questions have cards of their own. */
export const hasCardOfItsOwn = (notification: NotificationRef | undefined): boolean =>
  notification?.kind === 'approval' || notification?.kind === 'ask-user';

export function shorten(text: string, maximum: number): string {
  const characters = Array.from(text);
  return characters.length > maximum ? `${characters.slice(0, maximum - 1).join('')}…` : text;
}
