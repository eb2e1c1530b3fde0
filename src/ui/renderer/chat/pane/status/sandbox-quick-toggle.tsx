/*
 * Shows the sandbox setting as a checkbox with a line of text on the state that the host reports,
 * and lets the user flip it. The status comes from a hook that reads it on mount, after a settings
 * update and after a capability change, so the checkbox follows the last report and not the click.
 * A toggle writes the setting, reads the status again and asks for a restart if the fresh state is
 * a pending one. Failed readings and failed toggles are kept apart, each with its own text.
 */
import { useEffect, useId, useRef, useState } from 'react';
import type { ShellSandboxStatus } from '../../../../../contract/types/permissions.ts';
import { CodedError } from '../../../../../shared/coded-error.ts';
import { envVarForSettingsPath } from '../../../../../shared/env-backed-settings.ts';
import { errorMessageOf } from '../../../../../shared/error-message.ts';
import { patchSettings } from '../../../hooks/patch-settings.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { cn } from '../../../kit/class-names.ts';
import { Checkbox, Label } from '../../../kit/form.tsx';
import { useWindowService } from '../../../shell/window-services.ts';
import { permissionApi } from './permission-api.ts';

interface SandboxQuickToggleProps {
  onRestartRequired: () => void;
  onOpenPermissions?: (() => void) | undefined;
}

const PICKER = 'permission-quick-picker-sandbox';

export function SandboxQuickToggle({ onRestartRequired, onOpenPermissions }: SandboxQuickToggleProps) {
  const { t } = useI18n();
  const api = useWindowService('api');
  const { status, loadFailed, read } = useShellStatus();
  const [isSaving, setIsSaving] = useState(false);
  const [toggleFailed, setToggleFailed] = useState(false);
  const checkboxId = useId();

  const toggle = async (current: ShellSandboxStatus) => {
    setIsSaving(true);
    setToggleFailed(false);
    try {
      // Negates the reported setting, not the shown check mark. The two differ when the
      // environment forces the sandbox, and then the checkbox is disabled.
      await patchSettings(api, { features: { osToolSandbox: !current.setting } });
      // The status held by this render is still the one from before the write, so the decision
      // needs the value that read returns. A failed reading gives undefined instead of throwing,
      // and so does not count as a failed toggle.
      const next = await read();
      if (next?.state === 'pending-on' || next?.state === 'pending-off') onRestartRequired();
    } catch (error) {
      // The distinction changes the wording of the log line alone; the user gets the same alert
      // for a refusal and for a failure.
      const isRefused = error instanceof CodedError;
      console.warn(`[qor] sandbox toggle ${isRefused ? 'was refused' : 'failed'}: %s`, errorMessageOf(error));
      setToggleFailed(true);
    } finally {
      setIsSaving(false);
    }
  };

  // A forced sandbox shows as checked and locked, whatever the stored setting says.
  const isForced = status?.envForced === true;
  const needsSetUp = status?.state === 'unavailable' && status.causes.includes('windows-setup-incomplete');
  return (
    <section
      data-testid={PICKER}
      data-state={loadFailed ? 'error' : (status?.state ?? 'loading')}
      className="flex flex-col gap-1 border-t border-border-subtle p-2"
    >
      <Label htmlFor={checkboxId}>
        <Checkbox
          id={checkboxId}
          data-testid={`${PICKER}-checkbox`}
          checked={isForced || status?.setting === true}
          disabled={isSaving || !status || status.state === 'unsupported' || isForced}
          onCheckedChange={() => status && void toggle(status)}
        />
        {t('inputActionBar.sandboxLabel')}
      </Label>
      <p
        role="status"
        data-testid={`${PICKER}-status`}
        className={cn('pl-6 text-meta', status?.state === 'on' ? 'text-muted-foreground' : 'text-foreground')}
      >
        {loadFailed ? t('inputActionBar.sandboxLoadFailed') : status && stateText(status, t)}
      </p>
      {isForced && (
        <p data-testid={`${PICKER}-forced`} className="pl-6 text-meta text-muted-foreground">
          {t('permissionsTab.osSandboxEnvForced', { envVar: envVarForSettingsPath('features.osToolSandbox') ?? '' })}
        </p>
      )}
      {toggleFailed && (
        <p role="alert" data-testid={`${PICKER}-error`} className="pl-6 text-meta">
          {t('inputActionBar.sandboxToggleFailed')}
        </p>
      )}
      {needsSetUp && onOpenPermissions && (
        <button
          type="button"
          data-testid={`${PICKER}-setup`}
          onClick={onOpenPermissions}
          className="pl-6 text-left text-meta text-link-fg underline underline-offset-3"
        >
          {t('inputActionBar.sandboxOpenWindowsSetup')}
        </button>
      )}
    </section>
  );
}

function useShellStatus() {
  const api = useWindowService('api');
  const [status, setStatus] = useState<ShellSandboxStatus>();
  const [loadFailed, setLoadFailed] = useState(false);
  // Number of the newest reading. Readings can overlap, and an answer is stored only while its
  // number is still the newest: with 1 and 2 both open, an answer to 1 that arrives last changes
  // nothing on screen.
  const generation = useRef(0);
  // The outer arrow is the state initializer, so the inner function is made once. A new function
  // on each render would make the effect below subscribe and read again each time.
  const [read] = useState(() => async (): Promise<ShellSandboxStatus | undefined> => {
    const mine = ++generation.current;
    try {
      const shell = (await permissionApi()?.sandboxCapability())?.shell;
      // A missing permission API and a report without a shell part both end up here and count as a
      // failed reading.
      if (!shell) throw new Error('no status');
      if (mine === generation.current) {
        setStatus(shell);
        setLoadFailed(false);
      }
      // Returned even when a newer reading has begun, so that toggle can still judge the state it
      // asked for.
      return shell;
    } catch (error) {
      console.warn('[qor] sandbox status read failed: %s', errorMessageOf(error));
      // The last known status stays, so the checkbox keeps its value while the text reports the
      // failure.
      if (mine === generation.current) setLoadFailed(true);
      return undefined;
    }
  });
  useEffect(() => {
    const again = () => void read();
    // Subscribes before the first reading, so a change that comes while that reading is open
    // starts another one.
    const stops = [api.onSettingsUpdated(again), permissionApi()?.onSandboxCapabilityChanged(again)];
    again();
    return () => {
      // Outdates the readings still open, which then set no state after the cleanup.
      generation.current += 1;
      for (const stop of stops) stop?.();
    };
  }, [api, read]);
  return { status, loadFailed, read };
}

const STATES: Readonly<Record<ShellSandboxStatus['state'], string>> = {
  on: 'inputActionBar.sandboxStateOn',
  off: 'inputActionBar.sandboxStateOff',
  'pending-on': 'inputActionBar.sandboxStatePendingOn',
  'pending-off': 'inputActionBar.sandboxStatePendingOff',
  unknown: 'inputActionBar.sandboxStateUnknown',
  error: 'inputActionBar.sandboxStateError',
  unavailable: 'inputActionBar.sandboxStateUnavailable',
  unsupported: 'inputActionBar.sandboxStateUnavailable',
};

/** The others name what is missing, and the permission settings explain them. */
const CAUSES: Readonly<Record<string, string>> = {
  'platform-unsupported': 'sandboxStatus.causePlatformUnsupported',
  'windows-setup-incomplete': 'sandboxStatus.causeWindowsSetup',
  'windows-shell-not-contained': 'sandboxStatus.causeNotContained',
  'shell-not-contained': 'sandboxStatus.causeNotContained',
};

/**
 * A cause without an entry in CAUSES appears as its raw code. The causes
 * 'windows-setup-incomplete' and 'x' give the translated text of the first, a comma and then x.
 */
function stateText({ state, causes }: ShellSandboxStatus, t: ReturnType<typeof useI18n>['t']): string {
  const reason = causes.map((cause) => (CAUSES[cause] ? t(CAUSES[cause]) : cause)).join(', ');
  return t(STATES[state], { reason });
}
