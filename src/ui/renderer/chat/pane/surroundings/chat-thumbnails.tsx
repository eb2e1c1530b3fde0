/*
 * Shows routine results as cards next to the conversation they belong to. While visible, the
 * column registers a token for its session with the overlay queue, and it then draws those queued
 * items that thumbnailColumnOf assigns to that token. A card acts back on the same queue when it
 * is expanded or dismissed, and opening its result dismisses it as well.
 */
import { useEffect, useState } from 'react';
import type { OverlayItem } from '../../../../../shared/overlay-item.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { OverlayCard } from '../../../shell/overlay/overlay-card.tsx';
import { thumbnailColumnOf, useOverlayFireQueue } from '../../../shell/overlay/overlay-fire-queue.ts';
import { useWindowService } from '../../../shell/window-services.ts';

/** Beside a chat: what its routines have done. */
export function ChatThumbnails({ sessionId, visible }: { sessionId: string; visible: boolean }) {
  const { t } = useI18n();
  const overlays = useWindowService('overlayQueue');
  // The token is compared by identity, so it is made once and kept in state. A new object on each
  // render would register again every time.
  const [token] = useState(() => ({}));
  const isShown = visible && sessionId !== '';
  // What registerThumbnailSession returns is the effect's cleanup, so the registration ends when
  // the column hides, unmounts or changes session.
  useEffect(
    () => (isShown ? overlays.registerThumbnailSession(token, sessionId) : undefined),
    [overlays, token, sessionId, isShown],
  );
  const { queue, thumbnailSessions } = useOverlayFireQueue();
  const cards = queue.filter((item) => thumbnailColumnOf(item, thumbnailSessions) === token);
  if (!isShown) return null;
  return (
    <section
      aria-label={t('chatThumbnails.title')}
      data-testid="chat-thumbnail-content"
      className="flex w-72 max-w-full flex-col gap-2"
    >
      {cards.map((item) => (
        <RoutineCard key={item.id} item={item} />
      ))}
    </section>
  );
}

function RoutineCard({ item }: { item: OverlayItem }) {
  const { t } = useI18n();
  const api = useWindowService('api');
  const overlays = useWindowService('overlayQueue');
  const conversations = useWindowService('conversationActions');
  const { expandedCardIds } = useOverlayFireQueue();
  const { id, source, title, summary, running, createdAt, routineSessionId } = item;
  if (source.kind !== 'routine') return null;

  // The card goes at once. The routine's result is acknowledged only if it is no longer running,
  // and a failed acknowledgement is logged without bringing the card back.
  const leave = () => {
    overlays.dismiss(id);
    if (running) return; // it will have more to show
    api.acknowledgeRoutineResult(source.routineId, source.firedAt).catch((error: unknown) => {
      console.warn('[qor] Routine result acknowledgement failed', error);
    });
  };
  // The card is left only after the conversation has opened; a falsy answer or an error keeps it,
  // so the result can be tried again.
  const view = async (sessionId: string) => {
    try {
      if (await conversations.open(sessionId)) leave();
    } catch (error) {
      console.warn('[qor] Routine session open failed', error);
    }
  };
  return (
    <OverlayCard
      {...{ title, summary, running }}
      kind="routine"
      firedAt={source.firedAt ?? createdAt}
      queueIndex={1}
      queueTotal={1}
      expanded={expandedCardIds.has(id)}
      onExpandedChange={(expanded) => overlays.setCardExpanded(id, expanded)}
      onDismiss={leave}
      {...(routineSessionId && {
        onPrimaryAction: () => void view(routineSessionId),
        primaryActionLabel: t('overlayCardRegion.viewResult'),
      })}
    />
  );
}

/** Whether a routine has something to show in this conversation. */
export function useHasThumbnails(sessionId: string): boolean {
  const { queue } = useOverlayFireQueue();
  // A routine counts for the conversation it came from and for the one it runs in. Registered
  // columns play no part here, so this can be asked before a column is shown.
  return queue.some(({ source, originSessionId, routineSessionId }) => {
    return source.kind === 'routine' && [originSessionId, routineSessionId].includes(sessionId);
  });
}
