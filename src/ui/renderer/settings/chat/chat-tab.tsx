/*
 * Builds the chat page of the settings from a title and three sections, one of which is defined
 * here. That section edits the form shared through the settings page and has no save button: each
 * change goes into the form and is saved at once. Its controls read their values back from the
 * same form.
 */
import { useId } from 'react';
import { PROCESSING_DISPLAY_LEVELS } from '../../../../shared/settings/chat.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Switch } from '../../kit/form.tsx';
import { SettingsPageHeader } from '../blocks/page.tsx';
import { RadioButtons } from '../blocks/radio-buttons.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { SettingRow } from '../blocks/setting-row.tsx';
import { useSettingsForm } from '../form/use-settings-orchestration.ts';
import { useSettingsPage } from '../settings-page.ts';
import { DocumentsSection } from './documents-section.tsx';
import { SignalsSection } from './signals-section.tsx';

export default function ChatTab() {
  const { t } = useI18n();
  return (
    <>
      <SettingsPageHeader title={t('settingsContent.chatTitle')} />
      <ConversationSection />
      <DocumentsSection />
      <SignalsSection />
    </>
  );
}

function ConversationSection() {
  const { t } = useI18n();
  // Ties the label of the switch to its control. The radio group is named by its own label prop
  // instead, as a group is not a single element that a label can point to.
  const id = useId();
  const { form } = useSettingsPage();
  // While settings is not there yet, both controls are disabled, so nothing can be edited or saved
  // before it is loaded.
  const { fields, settings } = useSettingsForm(form);
  // The shared path of both controls. The parameter type is taken from form.edit, so it follows
  // that method when its fields change.
  const change = (fieldsToChange: Parameters<typeof form.edit>[0]) => {
    // Must come before the save, which is given only the name of the tab and not the changed
    // values.
    form.edit(fieldsToChange);
    // The promise is not awaited, so the control does not wait for the save to finish.
    void form.saveSettingsTab('chat');
  };
  return (
    <SettingsSection anchor="chat-conversation" title={t('settingsContent.conversationTitle')}>
      <SettingRow label={t('settingsContent.displayLevel')} hint={t('settingsContent.displayLevelHint')}>
        <RadioButtons
          label={t('settingsContent.displayLevel')}
          disabled={!settings}
          value={fields.processingDisplayLevel}
          onChange={(processingDisplayLevel) => change({ processingDisplayLevel })}
          options={PROCESSING_DISPLAY_LEVELS.map((level) => ({
            value: level,
            label: t(`settingsContent.displayLevel.${level}`),
          }))}
        />
      </SettingRow>
      <SettingRow label={t('settingsContent.autoCompact')} hint={t('settingsContent.autoCompactHint')} htmlFor={id}>
        <Switch
          id={id}
          disabled={!settings}
          checked={fields.autoCompact}
          onCheckedChange={(autoCompact) => change({ autoCompact })}
        />
      </SettingRow>
    </SettingsSection>
  );
}
