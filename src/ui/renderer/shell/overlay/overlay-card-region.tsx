/*
 * Shows the overlay cards of one pane as a pager and binds their buttons to the answers that the
 * window passes in. The region takes the shared queue, keeps the cards that belong to this pane
 * and that no thumbnail column draws, and remembers locally which one is in view. That item goes
 * down to a card built for its source kind, where clicks become a removal from the queue, an
 * answer, or both. Viewing a routine's result is the slow path: there the card goes only after its
 * conversation has opened.
 */
import { type ReactNode, useState } from 'react';
import { HOST_ALERT_PLUGIN_ID, type OverlayItem } from '../../../../shared/overlay-item.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { useWindowService } from '../window-services.ts';
import { OverlayCard, type OverlayCardProps } from './overlay-card.tsx';
import { thumbnailColumnOf, useOverlayFireQueue } from './overlay-fire-queue.ts';

export type ProposalAnswer = 'accepted' | 'later' | 'never';

// What the answers of a card do. The window gives it; see `overlay-actions.ts`.
export interface OverlayAnswers {
  /** Answers whether the conversation was opened. */
  openSession: (sessionId: string) => Promise<boolean>;
  onPluginPrimaryAction: (item: OverlayItem, actionChatGroupId: string) => void;
  onContinueInNewConversation?: (item: OverlayItem, actionChatGroupId: string) => void;
  onAlertDismiss?: (item: OverlayItem) => void;
  onRoutineAcknowledge?: (routineId: string, firedAt: string) => void;
  onProposalAnswer?: (item: OverlayItem, answer: ProposalAnswer, actionChatGroupId: string) => void;
}

export interface OverlayCardRegionProps extends OverlayAnswers {
  /** The pane whose cards are shown. */
  chatGroupId: string;
  /** The chat in which the cards act. */
  actionChatGroupId: string;
  /** The pane that shows a card. */
  overlayCardTile: (item: OverlayItem) => { chatGroupId: string };
}

// The cards of one pane, one at a time.
export function OverlayCardRegion({ chatGroupId, overlayCardTile, ...props }: OverlayCardRegionProps): ReactNode {
  const overlayQueue = useWindowService('overlayQueue');
  const { queue, expandedCardIds, thumbnailSessions } = useOverlayFireQueue();
  // Runs on every render, so a card leaves this pager as soon as a column registers its
  // conversation, and returns when that column is released.
  const items = queue.filter(
    (item) => overlayCardTile(item).chatGroupId === chatGroupId && !thumbnailColumnOf(item, thumbnailSessions),
  );
  // `length` is the card count at the last adjustment, kept only to notice that the list grew or
  // shrank. Both start at 0, so a pane that mounts with three waiting cards goes straight to index
  // 2.
  const [{ index, length }, setShown] = useState({ index: 0, length: 0 });
  // A card that just came is the one to look at.
  if (items.length !== length)
    setShown({ index: items.length > length ? items.length - 1 : index, length: items.length });

  // A removal keeps the index, so the card that followed moves into view. With the last of three
  // removed, index 2 is clamped to min(2, 1) = 1; with none left the position is -1, no item is
  // found and nothing is drawn.
  const position = Math.min(index, items.length - 1);
  const item = items[position];
  if (!item) return null;
  // Stores the current length too, so that paging is not taken for a change in the list.
  const show = (next: number) => setShown({ index: next, length: items.length });
  return (
    <div
      data-testid="overlay-card-region"
      data-overlay-surface={chatGroupId}
      data-overlay-source={item.source.kind === 'proposal' ? 'proposal' : undefined}
      className="pointer-events-none"
    >
      <ItemCard
        key={item.id}
        item={item}
        {...props}
        place={{
          queueIndex: position + 1,
          queueTotal: items.length,
          onPrev: () => show(Math.max(0, position - 1)),
          onNext: () => show(Math.min(items.length - 1, position + 1)),
          expanded: expandedCardIds.has(item.id),
          // Expansion lives in the queue, so it survives paging away from the card and back.
          onExpandedChange: (expanded) => overlayQueue.setCardExpanded(item.id, expanded),
        }}
        remove={() => overlayQueue.dismiss(item.id)}
      />
    </div>
  );
}

interface ItemCardProps extends OverlayAnswers {
  item: OverlayItem;
  actionChatGroupId: string;
  place: Pick<OverlayCardProps, 'queueIndex' | 'queueTotal' | 'onPrev' | 'onNext' | 'expanded' | 'onExpandedChange'>;
  remove: () => void;
}

function ItemCard(props: ItemCardProps): ReactNode {
  const { item, actionChatGroupId, place, remove } = props;
  const { source, title, summary, createdAt, primaryActionLabel, pluginDisplayName } = item;
  const { t } = useI18n();
  // Empty or absent names are left out altogether, so that the card's own fallbacks apply: the
  // plugin id as the source and the confirm text on the button.
  const plugin = { ...(pluginDisplayName && { pluginDisplayName }), ...(primaryActionLabel && { primaryActionLabel }) };
  const common = { ...place, title, summary };

  switch (source.kind) {
    case 'routine':
      return <RoutineCard {...props} source={source} />;
    case 'proposal': {
      const answer = (disposition: ProposalAnswer) => () => {
        // The card goes at once, whatever becomes of the answer; the handler still holds `item`
        // from this render.
        remove();
        props.onProposalAnswer?.(item, disposition, actionChatGroupId);
      };
      return (
        <OverlayCard
          {...common}
          {...plugin}
          kind="plugin"
          pluginId={source.pluginId}
          firedAt={createdAt}
          running={false}
          onDismiss={remove}
          dispositions={{ onAccept: answer('accepted'), onLater: answer('later'), onNever: answer('never') }}
        />
      );
    }
    case 'plugin':
    case 'app':
    case 'alert': {
      // An alert under the host's plugin id gets the kind 'host' and no plugin id, so its footer
      // names a source only if the item has a display name.
      const fromHost = source.kind === 'alert' && source.pluginId === HOST_ALERT_PLUGIN_ID;
      const pluginId = source.kind === 'app' || fromHost ? undefined : source.pluginId;
      const { onContinueInNewConversation: continueElsewhere } = props;
      return (
        <OverlayCard
          {...common}
          {...plugin}
          {...(pluginId && { pluginId })}
          kind={source.kind === 'app' ? 'app' : fromHost ? 'host' : 'plugin'}
          firedAt={createdAt}
          running={item.running}
          onDismiss={() => {
            remove();
            // Of the three kinds handled here only an alert reports its dismissal; the others just
            // leave the queue.
            if (source.kind === 'alert') props.onAlertDismiss?.(item);
          }}
          onPrimaryAction={() => {
            remove();
            props.onPluginPrimaryAction(item, actionChatGroupId);
          }}
          {...(continueElsewhere && {
            secondaryAction: {
              label: t('overlayCardRegion.continueInNewConversation'),
              onClick: () => {
                remove();
                continueElsewhere(item, actionChatGroupId);
              },
            },
          })}
        />
      );
    }
  }
}

export interface RoutineCardProps extends Pick<OverlayAnswers, 'openSession' | 'onRoutineAcknowledge'> {
  item: OverlayItem;
  source: Extract<OverlayItem['source'], { kind: 'routine' }>;
  place: ItemCardProps['place'];
  remove: () => void;
}

// Also drawn by the column beside a chat. A result counts as seen only once the user saw it or waved it away.
function RoutineCard({ item, source, place, remove, openSession, onRoutineAcknowledge }: RoutineCardProps) {
  const { t } = useI18n();
  const { title, summary, running, routineSessionId } = item;
  const { routineId, firedAt } = source;
  const view = async (sessionId: string) => {
    try {
      // A conversation that did not open leaves the card in place and unacknowledged, so the user
      // can try again.
      if (!(await openSession(sessionId))) return;
    } catch (error) {
      console.warn('[qor] Routine session open failed', error);
      return;
    }
    onRoutineAcknowledge?.(routineId, firedAt);
    remove();
  };
  return (
    <OverlayCard
      {...place}
      title={title}
      summary={summary}
      kind="routine"
      firedAt={firedAt}
      running={running}
      onDismiss={() => {
        // Dismissing a running routine only hides its card: there is no result to acknowledge yet,
        // and the result makes a new card when it fires.
        if (!running) onRoutineAcknowledge?.(routineId, firedAt);
        remove();
      }}
      {...(routineSessionId && {
        primaryActionLabel: t('overlayCardRegion.viewResult'),
        onPrimaryAction: () => void view(routineSessionId),
      })}
    />
  );
}
