import type { Translate } from '../../../i18n/runtime.ts';
import { shortSessionId } from '../../../shared/session-ids.ts';
import { sanitizeDisplayText } from '../../../shared/session-title.ts';

/** What a past conversation is called where only its title is known. */
export const sessionTitle = ({ sessionId, title }: { sessionId: string; title?: string }, t: Translate): string =>
  sanitizeDisplayText(title ?? '') || t('memorySearchPanel.sessionFallbackTitle', { id: shortSessionId(sessionId) });
