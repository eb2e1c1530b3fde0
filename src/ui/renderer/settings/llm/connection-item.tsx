/*
 * Draws one provider row that folds open to its sign-in or API form and its list of models.
 * useRoute picks the way shown, and from it follow the plan, the models, the state and the
 * subline, so these agree with each other. With a plan the models come from the subscription,
 * otherwise from the synced API list. Picking a model goes to the parent through onChoose, while
 * switching the route changes just what this row shows.
 */
import { useState } from 'react';
import { useI18n } from '../../i18n-provider.tsx';
import { cn } from '../../kit/class-names.ts';
import { ConnectionRow } from '../blocks/connection-row.tsx';
import { PickList } from '../blocks/pick-list.tsx';
import { RadioButtons } from '../blocks/radio-buttons.tsx';
import { ConnectionDetail } from './connection-detail.tsx';
import {
  type ActiveRoute,
  ConnectionNotes,
  ConnectionRefreshButton,
  ConnectionRouteBadges,
} from './connection-parts.tsx';
import { connectionStateOf, connectionSublineOf } from './connection-status.ts';
import { isChatConnection, keyNameOf, type LlmConnection } from './connections.ts';
import { ModelOptionFacts } from './model-option-facts.tsx';
import { modelFactsOf, type ModelPickerOption, modelOptionValue, planOptions } from './model-picker-options.ts';
import { OtherSubscriptionNote, SignInMethodChoice, SubscriptionDetail } from './subscription-detail.tsx';
import { type LlmTabData, mayAskUnasked } from './use-llm-tab-settings.ts';

interface ConnectionItemProps {
  tab: LlmTabData;
  connection: LlmConnection;
  keepsPlace: boolean;
  expanded: boolean;
  onToggle: () => void;
  /** Of the model that answers the chat. */
  chosen: string | undefined;
  onChoose: (value: string) => void;
}

export function ConnectionItem(props: ConnectionItemProps) {
  const { tab, connection, keepsPlace, expanded, onToggle, chosen, onChoose } = props;
  const { t } = useI18n();
  const { api, facts, modelsByConnection, providers, syncConnection } = tab;
  // Kept in the row because it matters just after connecting: it prompts the user to choose a
  // model and is gone when the row is mounted again.
  const [justConnected, setJustConnected] = useState(false);
  const { route, setRoute, active } = useRoute(tab, connection);
  // Holds the subscription behind the route, or a falsy value on the API route. The rest of the
  // component uses it to tell the two apart.
  const plan = route === 'plan' ? connection.planSubscription : route === 'subscription' && connection.subscription;

  // Left undefined for a plan, so an API list that failed cannot put an error on a row that shows
  // the subscription.
  const list = connection.modelListKey && !plan ? facts.lists[connection.modelListKey] : undefined;
  const apiModels = modelsByConnection.get(connection.id) ?? [];
  // A plan offers models once it is connected, and before that the list is empty. For the API the
  // facts of each model are looked up when the row is open, since a closed row needs no more than
  // the count.
  const models: Pick<ModelPickerOption, 'value' | 'modelId'>[] = plan
    ? plan.status?.connection === 'connected'
      ? planOptions(plan, t)
      : []
    : apiModels.map((modelId) => ({
        value: modelOptionValue(connection.id, modelId),
        modelId,
        ...(expanded && modelFactsOf(connection, modelId, facts)),
      }));
  // The state and the subline are derived from this one view. A falsy plan becomes undefined here,
  // as the view expects.
  const view = { connection, route: plan || undefined, list, modelCount: models.length };
  // May be empty, and then the row gets no endpoint. Text without "://" is set in the sans font,
  // being words and not an address.
  const subline = connectionSublineOf(view, t);
  // A key is stored, yet the API is not configured. The note then tells the user that an address
  // is needed.
  const isBlocked = facts.storedKeys.has(keyNameOf(connection)) && !connection.apiConfigured;
  // The hint needs a model to pick from, and it goes away as soon as one is chosen.
  const pickModel = justConnected && !chosen && models.length > 0;

  return (
    <ConnectionRow
      rowId={connection.id}
      label={connection.label}
      state={connectionStateOf(view)}
      endpoint={
        subline && (
          <span
            title={subline}
            className={cn(!subline.includes('://') && 'font-sans', list?.status === 'error' && 'text-destructive')}
          >
            {subline}
          </span>
        )
      }
      badges={<ConnectionRouteBadges connection={connection} active={active} />}
      note={
        (isBlocked || pickModel) && (
          <ConnectionNotes blocked={isBlocked ? t('llmTab.blockedWithoutAddress') : undefined} pickModel={pickModel} />
        )
      }
      action={
        <ConnectionRefreshButton
          {...{ connection, list, providers, keepsPlace }}
          onSync={() => void syncConnection(connection, true)}
        />
      }
      expanded={expanded}
      onToggle={onToggle}
    >
      {connection.subscription && (
        <RadioButtons
          label={t('llmTab.routeQuestion')}
          value={route === 'api' ? 'api' : 'subscription'}
          onChange={setRoute}
          options={[
            { value: 'subscription', label: t('llmTab.modeSubscription') },
            { value: 'api', label: t('llmTab.modeApiKey') },
          ]}
        />
      )}
      {plan ? (
        <>
          {connection.planSubscription && (
            <SignInMethodChoice
              planName={plan.descriptor.planName}
              value={route === 'plan' ? 'plan' : 'subscription'}
              onChange={setRoute}
              disabled={Boolean(plan.busyAction)}
            />
          )}
          <SubscriptionDetail provider={plan} providers={providers} openUrl={(url) => void api.openExternalUrl(url)} />
          <OtherSubscriptionNote
            connection={connection}
            method={route === 'plan' ? 'plan' : 'subscription'}
            onSignOut={({ descriptor }) => void providers.act(descriptor.id, 'logout')}
          />
        </>
      ) : (
        <ConnectionDetail tab={tab} connection={connection} onConnected={() => setJustConnected(true)} />
      )}
      {list?.status === 'error' && (
        <p role="alert" className="text-pretty text-destructive" title={list.error}>
          {failureText()}
        </p>
      )}
      {models.length > 0 && (
        <div className="flex flex-col gap-1.5">
          <p className="text-ui font-medium">{t('llmTab.modelsOf', { count: models.length })}</p>
          <PickList
            className="max-h-72 rounded-control border border-border"
            label={t('llmTab.modelsLabel', { provider: connection.label })}
            value={chosen}
            onPick={onChoose}
            search={{ placeholder: t('llmTab.modelSearchPlaceholder'), noResults: t('llmTab.modelNoResults') }}
            options={models.map((model) => ({
              value: model.value,
              label: model.modelId,
              content: <ModelOptionFacts {...model} />,
            }))}
          />
        </div>
      )}
    </ConnectionRow>
  );

  function failureText(): string {
    // The order goes from the specific to the general. A refused key is named first, because it
    // tells the user what to change.
    if (list?.keyRefused) return t('llmTab.keyRefused', { provider: connection.label });
    // For a connection that may be queried without being asked, the message names the address that
    // gave no answer.
    if (mayAskUnasked(connection)) {
      return t('llmTab.serverSilent', { provider: connection.label, address: connection.baseUrl ?? '' });
    }
    // What remains is shown with the error text of the list itself.
    return t('llmTab.listFailed', { message: list?.error ?? '' });
  }
}

/** The way that the row shows: the user's choice, else the one in use, else the one that works. */
function useRoute({ facts }: LlmTabData, connection: LlmConnection) {
  // Undefined until the user switches the route, so the row follows the route in use up to then.
  const [asked, setRoute] = useState<ActiveRoute>();
  const { subscription, planSubscription, apiConfigured } = connection;
  const runtime = facts.settings.llm.activeChatRuntime;
  // True when the chat runs on a subscription and this provider is the one it names.
  const answers = (provider: typeof subscription) =>
    runtime.kind === 'subscription' && provider?.descriptor.id === runtime.provider;
  // At most one route is active, checked as subscription, plan, API. The API counts when it is
  // configured and the connection is the one for the chat. Undefined means that this row does not
  // answer the chat.
  const active: ActiveRoute | undefined = answers(subscription)
    ? 'subscription'
    : answers(planSubscription)
      ? 'plan'
      : apiConfigured && isChatConnection(connection, facts.settings.llm)
        ? 'api'
        : undefined;
  // With a subscription and no configured API the row opens on the subscription. Once the API is
  // configured, it opens on the API unless another route is active.
  const usual = subscription && !apiConfigured ? 'subscription' : 'api';
  const route = asked ?? active ?? usual;
  // Without a subscription there is no switch to show, so the route is the API whatever was asked
  // or is active.
  return { route: subscription ? route : 'api', setRoute, active };
}
