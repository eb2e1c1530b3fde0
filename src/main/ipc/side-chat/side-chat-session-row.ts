/*
 * Records in a session's metadata which conversation a side chat came from and which tab holds it.
 * It writes only if something changes, and a failure is logged instead of thrown, so the turn's
 * answer does not suffer.
 */
import { errorMessageOf } from '../../../shared/error-message.ts';
import { createLogger } from '../../logging/logger.ts';
import { isSafeSessionId } from '../../sessions/session-folders.ts';
import type { SessionStore } from '../../sessions/session-store.ts';

const log = createLogger('side-chat');

/** Lists show a side chat under the conversation that it was opened from. Null takes the tab away, nothing leaves it. */
export async function recordSideChatSessionRow(
  sessions: Pick<SessionStore, 'loadSessionMetadata' | 'updateSessionMetadata'> | undefined,
  sessionId: string,
  originSessionId: unknown,
  paneTabId?: string | null,
): Promise<void> {
  const origin = isSafeSessionId(originSessionId) ? originSessionId : undefined;
  if (!sessions || (origin === undefined && paneTabId === undefined)) return;
  try {
    const stored = sessions.loadSessionMetadata(sessionId) ?? {};
    const addsOrigin = origin !== undefined && stored.originSessionId === undefined;
    // Null is compared as undefined: with 'tab-1' stored it is a change, with no tab stored it is
    // none.
    const changesTab = paneTabId !== undefined && (paneTabId ?? undefined) !== stored.paneTabId;
    if (!addsOrigin && !changesTab) return;
    await sessions.updateSessionMetadata(sessionId, ({ paneTabId: tabBefore, ...metadata }) => {
      const tab = paneTabId === undefined ? tabBefore : paneTabId;
      // The first origin stays, judged again on the metadata as it is at the time of writing. A
      // null tab is left out of the new object, which removes the field.
      return {
        ...metadata,
        ...(origin !== undefined && { originSessionId: metadata.originSessionId ?? origin }),
        ...(tab && { paneTabId: tab }),
      };
    });
  } catch (error) {
    log.warn('side-chat row not recorded: %s', errorMessageOf(error));
  }
}
