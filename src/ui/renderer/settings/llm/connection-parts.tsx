/*
 * Supplies the small pieces around a connection row: the refresh button, the badges for the ways
 * to the provider, and the notes below. They keep no state and draw what the row passes in.
 * canRefresh is exported so that the rule for showing the button can also be applied outside it,
 * for instance to decide on keepsPlace.
 */
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Icon } from '../../kit/icon.tsx';
import { Spinner } from '../../kit/spinner.tsx';
import { Badge } from '../blocks/badge.tsx';
import { connectionKindOf } from '../blocks/connection-kind.ts';
import type { SignInMethod } from './connection-status.ts';
import type { LlmConnection } from './connections.ts';
import type { ModelListSyncState } from './model-list-sync.ts';
import type { SubscriptionProviders } from './subscription-providers.ts';

interface RefreshButtonProps {
  connection: LlmConnection;
  list: ModelListSyncState | undefined;
  providers: Pick<SubscriptionProviders, 'refresh'>;
  onSync: () => void;
  /** Other rows have the button: theirs and this row's stay in line. */
  keepsPlace: boolean;
}

/**
 * There must be something to ask: a model list whose API is configured, or a subscription. A plan
 * without a subscription does not count.
 */
export const canRefresh = ({ modelListKey, apiConfigured, subscription }: LlmConnection): boolean =>
  (modelListKey !== undefined && apiConfigured) || subscription !== undefined;

export function ConnectionRefreshButton({ connection, list, providers, onSync, keepsPlace }: RefreshButtonProps) {
  const { t } = useI18n();
  const { label, subscription, planSubscription, modelListKey, apiConfigured } = connection;
  // Narrower than canRefresh, since the button may be there for the subscription alone.
  const canSync = modelListKey !== undefined && apiConfigured;
  // The empty span has the size of the button, so the columns of the rows stay aligned. Without
  // other buttons nothing is drawn.
  if (!canRefresh(connection)) return keepsPlace ? <span className="size-8 shrink-0" /> : null;
  // One pending source is enough to disable the button and show the spinner, which prevents a
  // second refresh over a running one.
  const busy = list?.status === 'loading' || subscription?.refreshPending || planSubscription?.refreshPending;
  const text = t('llmTab.connectionRefresh', { provider: label });
  // One click refreshes whatever the connection has. With a configured API, a subscription and a
  // plan, that is three requests, none waiting for another.
  const refresh = () => {
    if (canSync) onSync();
    if (subscription) void providers.refresh(subscription.descriptor.id);
    if (subscription && planSubscription) void providers.refresh(planSubscription.descriptor.id);
  };
  return (
    <Button variant="ghost" className="size-8! px-0!" aria-label={text} title={text} disabled={busy} onClick={refresh}>
      {busy ? <Spinner /> : <Icon name="refresh" className="text-muted-foreground" />}
    </Button>
  );
}

export type ActiveRoute = SignInMethod | 'api';

/** The ways to this provider. A provider with one way alone needs no word about it. */
export function ConnectionRouteBadges({
  connection,
  active,
}: {
  connection: LlmConnection;
  active: ActiveRoute | undefined;
}) {
  const { t } = useI18n();
  const { subscription, planSubscription, apiVendorId } = connection;
  // A local server gets this badge in place of the route badges, so the check has to come first.
  if (apiVendorId && connectionKindOf(apiVendorId) === 'local') return <Badge>{t('llmTab.onThisComputer')}</Badge>;
  if (!subscription && !planSubscription) return null;
  // Each way gets a badge, and the active one is highlighted. With active undefined none is.
  return (
    <>
      {subscription && <Badge active={active === 'subscription'}>{t('llmTab.modeSubscription')}</Badge>}
      {planSubscription && <Badge active={active === 'plan'}>{t('llmTab.modeChatgptPlan')}</Badge>}
      {apiVendorId && <Badge active={active === 'api'}>{t('llmTab.modeApiKey')}</Badge>}
    </>
  );
}

interface ConnectionNotesProps {
  /** Why the API cannot be called although it was set up. */
  blocked: string | undefined;
  /** The user has just connected it, and no model answers the chat yet. */
  pickModel: boolean;
}

/**
 * Both notes can appear together. The hint to pick a model has the status role, so screen readers
 * announce it when it turns up.
 */
export function ConnectionNotes({ blocked, pickModel }: ConnectionNotesProps) {
  const { t } = useI18n();
  return (
    <>
      {blocked && <p>{blocked}</p>}
      {pickModel && (
        <p role="status" className="text-foreground">
          {t('llmTab.pickModelToUse')}
        </p>
      )}
    </>
  );
}
