/*
 * Switches the operating system sandbox for tools on or off and reports what state it is in. The
 * switch writes to the settings, while the state is read from the host's capability answer, which
 * is loaded again after each write and whenever the settings listener fires. While a write is
 * under way the switch shows the wanted position, then falls back to what the host reports. A
 * state that is still pending offers a button that opens the restart dialog.
 */
import { useId, useState } from 'react';
import type { ShellSandboxStatus } from '../../../../contract/types/permissions.ts';
import { CodedError } from '../../../../shared/coded-error.ts';
import { envVarForSettingsPath } from '../../../../shared/env-backed-settings.ts';
import { SandboxRestartDialog } from '../../chat/pane/status/sandbox-restart-dialog.tsx';
import { patchSettings } from '../../hooks/patch-settings.ts';
import { useSettingsListener } from '../../hooks/use-settings-listener.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Switch } from '../../kit/form.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { ErrorLine } from '../blocks/error-line.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { SettingRow } from '../blocks/setting-row.tsx';
import { NoticeLine, refusalNotice, useAction } from './use-action.tsx';
import { useHostAnswer } from './use-host-answer.ts';

/** The fence around what agents run. It is set up when the application starts, so a change waits for that. */
export function SandboxSection() {
  const { t } = useI18n();
  const id = useId();
  const api = useWindowService('api');
  const { busy, notice, run } = useAction();
  // Position the user just chose, or undefined when no write is running. It is joined with the
  // stored setting by ??, so a wanted false still wins over a stored true.
  const [wanted, setWanted] = useState<boolean>();
  const [asksRestart, setAsksRestart] = useState(false);
  const sandbox = useHostAnswer(async ({ permission }) => (await permission.sandboxCapability()).shell);
  // Picks up changes to the settings that were made elsewhere than with this switch.
  useSettingsListener(api, () => void sandbox.reload());
  // Until the first answer arrives these defaults hold, and the switch is disabled. When the
  // environment forces the sandbox, the switch shows on and is locked, whatever the setting says.
  const { setting = false, envForced = false, state } = sandbox.value ?? {};

  const toggle = (osToolSandbox: boolean) => {
    // The switch itself is not disabled during an action, so a second toggle is dropped here.
    if (busy) return;
    setWanted(osToolSandbox);
    void run(
      async () => {
        try {
          await patchSettings(api, { features: { osToolSandbox } });
          // Awaited before wanted is cleared; otherwise the switch would jump back to the old
          // setting until the new answer came in. If the write fails, clearing it does put the
          // switch back: stored off, clicked on, refused, shown off.
          await sandbox.reload();
          return undefined;
        } catch (error) {
          // Only coded errors are refusals that can be explained to the user. Anything else is
          // passed on and gets the general error text given to run.
          if (!(error instanceof CodedError)) throw error;
          const refusal = { error: error.code, message: error.message };
          return refusalNotice(refusal, t('permissionsTab.labelOsSandbox'), t('permissionsTab.osSandboxToggleFailed'));
        }
      },
      (message) => t('permissionsTab.osSandboxToggleError', { message }),
    ).finally(() => setWanted(undefined));
  };

  return (
    <SettingsSection
      anchor="permissions-sandbox"
      title={t('permissionsTab.osSandboxTitle')}
      description={t('permissionsTab.osSandboxDescription')}
    >
      <SettingRow
        htmlFor={id}
        label={t('permissionsTab.osSandboxLabel')}
        hint={
          envForced &&
          t('permissionsTab.osSandboxEnvForced', { envVar: envVarForSettingsPath('features.osToolSandbox') ?? '' })
        }
      >
        <Switch
          id={id}
          disabled={!sandbox.value || state === 'unsupported' || envForced}
          checked={envForced || (wanted ?? setting)}
          onCheckedChange={toggle}
        />
      </SettingRow>
      {sandbox.problem && <ErrorLine>{t('permissionsTab.loadFailed', { message: sandbox.problem })}</ErrorLine>}
      {sandbox.value && !sandbox.problem && (
        <SandboxState status={sandbox.value} onRestart={() => setAsksRestart(true)} />
      )}
      <NoticeLine notice={notice} />
      <SandboxRestartDialog open={asksRestart} onOpenChange={setAsksRestart} />
    </SettingsSection>
  );
}

interface SandboxStateProps {
  status: ShellSandboxStatus;
  onRestart: () => void;
}

/**
 * Describes the state in words, with the causes joined into the text. Only the two pending states
 * get the restart button, as the others have no change waiting.
 */
function SandboxState({ status: { state, causes }, onRestart }: SandboxStateProps) {
  const { t } = useI18n();
  return (
    <div className="flex flex-wrap items-center gap-x-3 gap-y-2">
      <p role="status" className="min-w-0 text-pretty">
        {t(`permissionsTab.osSandboxState.${state}`, { causes: causes.join(', ') })}
      </p>
      {(state === 'pending-on' || state === 'pending-off') && (
        <Button size="sm" variant="outline" onClick={onRestart}>
          {t('permissionsTab.sandboxRestartNow')}
        </Button>
      )}
    </div>
  );
}
