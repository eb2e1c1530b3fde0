/*
 * Lists the permission modes in a popover and applies a pick through the permission bridge. A
 * click goes through choose, which filters out needless or overlapping picks, then change, which
 * holds the busy state, then changeMode, which talks to the bridge and reports the outcome. The
 * shown mode comes from the props alone, so the check mark moves when the owner passes a new one.
 * A sandbox toggle sits in the same popover and can call up a restart dialog beside it.
 */
import { useState } from 'react';
import { PERMISSION_MODES, type PermissionMode } from '../../../../../contract/types/permissions.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { cn } from '../../../kit/class-names.ts';
import { Icon, type IconName } from '../../../kit/icon.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../../../kit/popover.tsx';
import { useWindowService } from '../../../shell/window-services.ts';
import { permissionApi } from './permission-api.ts';
import { SandboxQuickToggle } from './sandbox-quick-toggle.tsx';
import { SandboxRestartDialog } from './sandbox-restart-dialog.tsx';
import type { ShownPermissionMode } from './use-status-bar-vendor.ts';

// Only "auto" leaves decisions to a reviewer.
const REVIEWERS: Readonly<Record<PermissionMode, string>> = {
  strict: 'disabled',
  default: 'disabled',
  auto: 'llm',
  allow: 'disabled',
};

/**
 * Has one entry more than the modes that can be picked: "unknown" can be shown but not chosen.
 */
const ICONS: Readonly<Record<ShownPermissionMode, IconName>> = {
  strict: 'shield',
  default: 'shield',
  auto: 'shieldCheck',
  allow: 'shieldAlert',
  unknown: 'shield',
};

interface PermissionQuickPickerProps {
  /**
   * While this is "unknown" no option is marked, and a click on whichever option starts a change.
   */
  permissionMode: ShownPermissionMode;
  onOpenPermissions?: (() => void) | undefined;
}

/** What agents may do without asking, changed in one click. */
export function PermissionQuickPicker({ permissionMode, onOpenPermissions }: PermissionQuickPickerProps) {
  const { t } = useI18n();
  const notify = useWindowService('notify');
  const [open, setOpen] = useState(false);
  // Lets one change run at a time. The options stay clickable, but choose ignores a different mode
  // until this is false again.
  const [isChanging, setIsChanging] = useState(false);
  // Held outside the popover's content, because the dialog is rendered next to the popover. While
  // it is open the popover ignores requests to open or close, so a click in the dialog does not
  // shut it.
  const [restartOpen, setRestartOpen] = useState(false);

  // The popover stays open after a refusal, so that the user can pick again. An empty list of
  // notices closes it quietly; one or two notices raise a single warning first.
  const change = async (mode: PermissionMode) => {
    setIsChanging(true);
    try {
      const notices = await changeMode(mode);
      if (!notices) return;
      if (notices.length > 0)
        notify({ severity: 'warning', message: t('permissionsTab.homeFolderRefusedSessionOnly') });
      setOpen(false);
    } finally {
      // Runs after the early return for a refusal too; otherwise the picker would stay busy and
      // take no further pick.
      setIsChanging(false);
    }
  };
  // Picking the mode already in force only closes the popover, without a call to the bridge.
  const choose = (mode: PermissionMode) => {
    if (mode === permissionMode) setOpen(false);
    else if (!isChanging) void change(mode);
  };
  // Stays undefined when the owner gave no callback, which hides the "more" button. The sandbox
  // toggle receives the same value, so its way to the permissions closes the popover as well.
  const openPermissions =
    onOpenPermissions &&
    (() => {
      setOpen(false);
      onOpenPermissions();
    });

  return (
    <>
      <Popover open={open} onOpenChange={(next) => !restartOpen && setOpen(next)}>
        <PopoverTrigger
          data-testid="iab-status-permission"
          data-mode={permissionMode}
          title={t('inputActionBar.permissionPickerTitle')}
          className="flex h-6 shrink-0 items-center gap-1 rounded-control px-1 hover:bg-accent/60"
        >
          <Icon
            name={ICONS[permissionMode]}
            className={cn('size-3.5!', permissionMode === 'allow' && 'text-warning')}
          />
          {t(`permissionModeBadge.mode.${permissionMode}`)}
        </PopoverTrigger>
        <PopoverContent
          align="end"
          side="top"
          data-testid="permission-quick-picker"
          className="flex flex-col gap-1 p-1!"
        >
          <h3 className="px-2 pt-2 pb-1 text-meta font-medium text-muted-foreground">
            {t('inputActionBar.permissionPickerTitle')}
          </h3>
          <div role="listbox" aria-label={t('inputActionBar.permissionPickerTitle')} aria-busy={isChanging}>
            {PERMISSION_MODES.map((mode) => (
              <button
                key={mode}
                type="button"
                role="option"
                aria-selected={mode === permissionMode}
                title={t(`permissionModeBadge.description.${mode}`)}
                data-testid={`permission-quick-picker-option:${mode}`}
                onClick={() => choose(mode)}
                className="flex w-full items-start gap-2 rounded-control px-2 py-1.5 text-left hover:bg-accent"
              >
                <span className="flex h-[1lh] w-4 shrink-0 items-center">
                  {mode === permissionMode && <Icon name="check" />}
                </span>
                <span className="min-w-0">
                  <span className="block font-medium">{t(`permissionModeBadge.mode.${mode}`)}</span>
                  <span className="block text-meta text-muted-foreground">
                    {t(`permissionModeBadge.description.${mode}`)}
                  </span>
                </span>
              </button>
            ))}
          </div>
          {openPermissions && (
            <button
              type="button"
              data-testid="permission-quick-picker-more"
              onClick={openPermissions}
              className="min-h-8 rounded-control px-2 pl-8 text-left hover:bg-accent"
            >
              {t('inputActionBar.permissionPickerMore')}
            </button>
          )}
          <SandboxQuickToggle onRestartRequired={() => setRestartOpen(true)} onOpenPermissions={openPermissions} />
        </PopoverContent>
      </Popover>
      <SandboxRestartDialog open={restartOpen} onOpenChange={setRestartOpen} />
    </>
  );
}

/** Nothing when the change was refused, else what the main process remarked. */
async function changeMode(mode: PermissionMode): Promise<unknown[] | undefined> {
  // Without the bridge a pick counts as refused, and the list stays open.
  const permissions = permissionApi();
  if (!permissions) return undefined;
  try {
    // The mode goes first, and the reviewer is only told once the mode was accepted.
    const changed = await permissions.setMode(mode);
    if (!changed.ok) {
      console.warn('[qor] permission mode pick was refused: %s', changed.message ?? changed.error);
      return undefined;
    }
    // Picking "auto" sends "mode llm"; the other three send "mode disabled".
    const reviewer = await permissions.reviewerDispatch(`mode ${REVIEWERS[mode]}`);
    if (!reviewer.ok) {
      console.warn('[qor] reviewer mode did not follow the permission mode: %s', reviewer.error);
      return undefined;
    }
    // Absent notices drop out: with a notice from the first call only, the list has one entry. The
    // caller looks at the length, not at the texts.
    return [changed.notice, reviewer.notice].filter(Boolean);
  } catch (error) {
    // A call that throws or rejects ends like a refusal, so the caller needs no error handling of
    // its own.
    console.warn('[qor] permission mode pick was refused: %s', error);
    return undefined;
  }
}
