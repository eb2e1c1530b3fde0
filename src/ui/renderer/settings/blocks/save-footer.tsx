/*
 * Shows the save button of a settings form and, if onCancel is given, a cancel button before it.
 * Both are disabled while saving runs, which also prevents a second save.
 */
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';

interface SettingsSaveFooterProps {
  /** Without it, the button sends the form that it stands in. */
  onSave?: () => void;
  onCancel?: () => void;
  saving: boolean;
  /**
   * Saving stays disabled until this is true; cancelling does not depend on it.
   */
  settingsLoaded: boolean;
  /**
   * Counts as true when left out, so a form that does not track changes can still be saved.
   */
  dirty?: boolean;
}

export function SettingsSaveFooter({
  onSave,
  onCancel,
  saving,
  settingsLoaded,
  dirty = true,
}: SettingsSaveFooterProps) {
  const { t } = useI18n();
  return (
    <div className="flex justify-end gap-2">
      {onCancel && (
        <Button size="sm" variant="ghost" disabled={saving} onClick={onCancel}>
          {t('llmTab.cancel')}
        </Button>
      )}
      <Button
        type={onSave ? 'button' : 'submit'}
        size="sm"
        data-testid="settings-save"
        disabled={saving || !settingsLoaded || !dirty}
        onClick={onSave}
      >
        {saving ? t('llmTab.saving') : t('llmTab.save')}
      </Button>
    </div>
  );
}
