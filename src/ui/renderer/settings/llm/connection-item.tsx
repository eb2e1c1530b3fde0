import { useState } from 'react';
import { useI18n } from '../../i18n-provider.tsx';
import { cn } from '../../kit/class-names.ts';
import { ConnectionRow } from '../blocks/connection-row.tsx';
import { PickList } from '../blocks/pick-list.tsx';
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
import { modelFactsOf, modelOptionValue } from './model-picker-options.ts';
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

export function ConnectionItem({
  tab,
  connection,
  keepsPlace,
  expanded,
  onToggle,
  chosen,
  onChoose,
}: ConnectionItemProps) {
  const { t } = useI18n();
  const { facts, modelsByConnection, providers, syncConnection } = tab;
  const { llm } = facts.settings;
  const [justConnected, setJustConnected] = useState(false);
  const list = connection.modelListKey ? facts.lists[connection.modelListKey] : undefined;
  const models = modelsByConnection.get(connection.id) ?? [];
  const view = { connection, route: undefined, list, modelCount: models.length };
  const subline = connectionSublineOf(view, t);
  const active: ActiveRoute | undefined = isChatConnection(connection, llm) ? 'api' : undefined;
  const isBlocked = facts.storedKeys.has(keyNameOf(connection)) && !connection.apiConfigured;

  const toggle = () => {
    if (!expanded && mayAskUnasked(connection)) void syncConnection(connection, false);
    onToggle();
  };
  return (
    <ConnectionRow
      rowId={connection.id}
      label={connection.label}
      state={connectionStateOf(view)}
      endpoint={
        subline && (
          <span title={subline} className={cn(list?.status === 'error' && 'text-destructive')}>
            {subline}
          </span>
        )
      }
      badges={<ConnectionRouteBadges connection={connection} active={active} />}
      note={
        (isBlocked || (justConnected && !chosen && models.length > 0)) && (
          <ConnectionNotes
            blocked={isBlocked ? t('llmTab.blockedWithoutAddress') : undefined}
            pickModel={justConnected && !chosen && models.length > 0}
          />
        )
      }
      action={
        <ConnectionRefreshButton
          {...{ connection, list, providers, keepsPlace }}
          onSync={() => void syncConnection(connection, true)}
        />
      }
      expanded={expanded}
      onToggle={toggle}
    >
      <ConnectionDetail tab={tab} connection={connection} onConnected={() => setJustConnected(true)} />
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
              value: modelOptionValue(connection.id, model),
              label: model,
              content: <ModelOptionFacts modelId={model} {...modelFactsOf(connection, model, facts)} />,
            }))}
          />
        </div>
      )}
    </ConnectionRow>
  );

  function failureText(): string {
    if (list?.keyRefused) return t('llmTab.keyRefused', { provider: connection.label });
    if (mayAskUnasked(connection)) {
      return t('llmTab.serverSilent', { provider: connection.label, address: connection.baseUrl ?? '' });
    }
    return t('llmTab.listFailed', { message: list?.error ?? '' });
  }
}
