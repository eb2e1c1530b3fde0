/*
 * Lays out the settings page for models: the picker of the chat's model, the list of providers,
 * and further sections. One shared tab object, built from the settings, feeds the sections, and
 * one function for choosing a model serves both the picker and the provider rows. The model now in
 * use is worked out once and handed down as a picker value, so that these places agree. Which
 * provider row is open and which rows were added by hand is known to the provider list alone.
 */
import { useMemo, useState } from 'react';
import type { AppSettings } from '../../../../shared/app-settings.ts';
import { activeLlmRouteModel } from '../../../../shared/models/vendor-settings.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { SettingsPageHeader } from '../blocks/page.tsx';
import { PickSelect } from '../blocks/pick-select.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { useSettingsForm } from '../form/use-settings-orchestration.ts';
import { useSettingsPage } from '../settings-page.ts';
import { useGoToChat } from '../use-go-to-chat.ts';
import { AnswerSection } from './answer-section.tsx';
import { canRefresh } from './connection-parts.tsx';
import { ConnectionItem } from './connection-item.tsx';
import { isChatConnection, isListed, type LlmConnection } from './connections.ts';
import { ModelOptionFacts } from './model-option-facts.tsx';
import { MoreModelSections } from './more-sections.tsx';
import { buildModelPickerOptions, modelOptionValue } from './model-picker-options.ts';
import { useChooseModel } from './use-choose-model.ts';
import { type LlmTabData, mayAskUnasked, useLlmTabSettings } from './use-llm-tab-settings.ts';
import { VendorSelect } from './vendor-select.tsx';

export default function LlmTab() {
  const { t } = useI18n();
  // Without settings the page shows its header only.
  const { settings } = useSettingsForm(useSettingsPage().form);
  return (
    <>
      <SettingsPageHeader title={t('llmTab.pageTitle')} description={t('llmTab.pageDescription')} />
      {settings && <Sections settings={settings} />}
    </>
  );
}

/**
 * A component of its own, so that its hooks run with settings that are there; hooks could not be
 * called conditionally in the parent.
 */
function Sections({ settings }: { settings: AppSettings }) {
  const tab = useLlmTabSettings(useWindowService('api'), settings);
  const chosen = chosenModelOf(tab);
  const choose = useChooseModel(tab);
  return (
    <>
      <ChatModelSection tab={tab} chosen={chosen} onChoose={choose} />
      <ProvidersSection tab={tab} chosen={chosen} onChoose={choose} />
      {chosen && <AnswerSection tab={tab} />}
      <MoreModelSections tab={tab} />
    </>
  );
}

/** The picker's value of the model that answers the chat, if one does. */
function chosenModelOf({ connections, facts: { settings } }: LlmTabData): string | undefined {
  // A subscription is taken as it stands. An API model has to pass more checks: its connection is
  // configured, a model is named and no retired provider is noted.
  const { llm } = settings;
  const { activeChatRuntime: runtime } = llm;
  // A plan without a chosen model still gives a value, built with an empty model name.
  if (runtime.kind === 'subscription') return modelOptionValue(runtime.provider, runtime.model ?? '');
  const connection = connections.find((candidate) => isChatConnection(candidate, llm));
  const model = activeLlmRouteModel(llm);
  // Uses the row's id and not the vendor, which keeps a preset apart from the plain
  // "openai-compatible" row. Claude with m2 becomes the value made of "claude" and "m2"; without a
  // configured connection the result is undefined.
  return connection?.apiConfigured && model && !llm.retiredProvider
    ? modelOptionValue(connection.id, model)
    : undefined;
}

interface ChoiceProps {
  tab: LlmTabData;
  /**
   * Undefined when no model can answer; the button to the chat and the answer section are then
   * left out.
   */
  chosen: string | undefined;
  onChoose: (value: string) => void;
}

function ChatModelSection({ tab, chosen, onChoose }: ChoiceProps) {
  const { t } = useI18n();
  const goToChat = useGoToChat();
  const { connections, facts } = tab;
  // Rebuilt when the connections, the facts or the language function change. The provider's name
  // goes into the label and the group heading, and is blanked in the option's content so that it
  // is not repeated there.
  const options = useMemo(() => buildModelPickerOptions({ connections, t, ...facts }), [connections, facts, t]);
  return (
    <SettingsSection anchor="llm-chat-model" title={t('llmTab.chatModelTitle')} description={t('llmTab.chatModelHelp')}>
      {options.length === 0 ? (
        <p className="text-muted-foreground text-pretty">{t('llmTab.noModelYet')}</p>
      ) : (
        <div className="flex flex-wrap items-center gap-2">
          <PickSelect
            label={t('llmTab.chatModelTitle')}
            testId="llm-chat-model"
            className="min-w-56 flex-1"
            value={chosen}
            onPick={onChoose}
            placeholder={t('llmTab.pickModel')}
            options={options.map((option) => ({
              value: option.value,
              label: `${option.providerLabel} · ${option.modelId}`,
              group: option.providerLabel,
              content: <ModelOptionFacts {...option} providerLabel="" />,
            }))}
            search={{ placeholder: t('llmTab.modelSearchPlaceholder'), noResults: t('llmTab.modelNoResults') }}
          />
          {chosen && (
            <Button size="sm" variant="outline" data-testid="llm-start-chat" onClick={goToChat}>
              {t('llmTab.startChat')}
            </Button>
          )}
        </div>
      )}
    </SettingsSection>
  );
}

function ProvidersSection({ tab, chosen, onChoose }: ChoiceProps) {
  const { t } = useI18n();
  // The id of the open row; a single value, so opening one row closes the other.
  const [expanded, setExpanded] = useState<string>();
  // Ids picked from the list of further providers. They are not saved, so after a remount such a
  // row shows only if isListed accepts it.
  const [added, setAdded] = useState<readonly string[]>([]);
  // Filtering keeps the order of the connections: an added provider appears at its usual place,
  // not at the end.
  const listed = tab.connections.filter((connection) => isListed(connection) || added.includes(connection.id));
  // The exact rest, so a provider is either a row or an option of the picker, not both.
  const others = tab.connections.filter((connection) => !listed.includes(connection));
  // Called with undefined, it closes the open row.
  const expand = (connection: LlmConnection | undefined) => {
    // Opening a row may fetch its models without a click on refresh, if mayAskUnasked agrees. The
    // row opens at once and does not wait for the answer.
    if (connection && mayAskUnasked(connection)) void tab.syncConnection(connection, false);
    setExpanded(connection?.id);
  };
  return (
    <SettingsSection
      anchor="llm-providers"
      title={t('llmTab.providersTitle')}
      description={t('llmTab.providersHelp')}
      actions={
        <VendorSelect
          className="w-44"
          value={undefined}
          vendors={others}
          label={t('llmTab.moreProviders')}
          placeholder={t('llmTab.moreProviders')}
          onValueChange={(id) => {
            // Adding comes along with expanding: a provider such as LiteLLM that is not listed
            // would otherwise have no row to open.
            setAdded([...added, id]);
            expand(tab.connections.find((connection) => connection.id === id));
          }}
        />
      }
    >
      <div className="overflow-hidden rounded-card border border-border">
        {listed.map((connection) => (
          <ConnectionItem
            key={connection.id}
            {...{ tab, connection, chosen, onChoose }}
            keepsPlace={listed.some(canRefresh)}
            expanded={expanded === connection.id}
            onToggle={() => expand(expanded === connection.id ? undefined : connection)}
          />
        ))}
      </div>
    </SettingsSection>
  );
}
