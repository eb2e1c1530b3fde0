/*
 * Draws the settings page that lists shortcuts by scope and lets the user rebind, reset or switch
 * them. The list resolves the stored settings for the platform into rows; a click on a row's keys
 * puts that row into capture, and the captured keys go to a hook that checks them and then patches
 * the settings. That hook holds one capturing row and one notice for the whole list. New keys are
 * not kept here: rows are drawn from the settings passed in. The window toggle has its own members
 * in the settings and its own check.
 */
import { type ReactNode, useId, useState } from 'react';
import {
  SHORTCUT_DEFINITIONS,
  type ShortcutId,
  type ShortcutPlatform,
  shortcutPlatform,
  type ShortcutScope,
  type ShortcutSettings,
} from '../../../../shared/shortcuts.ts';
import { acceleratorDisplayParts } from '../../../../shared/shortcuts/accelerator.ts';
import {
  fixedKeyOwner,
  resolvedShortcutBindings,
  shortcutRefusalReason,
} from '../../../../shared/shortcuts/bindings.ts';
import { errorMessageOf } from '../../../../shared/error-message.ts';
import { patchSettings } from '../../hooks/patch-settings.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Switch } from '../../kit/form.tsx';
import { Icon } from '../../kit/icon.tsx';
import { Kbd } from '../../kit/kbd.tsx';
import { isDarwinPlatform } from '../../qor-api.ts';
import { useWindowService } from '../../shell/window-services.ts';
import { ErrorLine } from '../blocks/error-line.tsx';
import { SettingsPageHeader } from '../blocks/page.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { useSettingsForm } from '../form/use-settings-orchestration.ts';
import { useSettingsPage } from '../settings-page.ts';
import { KeyCapture } from './key-capture.tsx';
import { type ShortcutNotice, shortcutNoticeText } from './shortcut-notice.tsx';

/**
 * The set drops repeats and keeps the order in which the definitions first name each scope, which
 * is the order of the sections.
 */
const SCOPES = [...new Set<ShortcutScope>(SHORTCUT_DEFINITIONS.map(({ scope }) => scope))];
/**
 * Stored apart from the other bindings, as `toggleWindow` and `enabled`, which is why the code
 * below branches on this id.
 */
const TOGGLE_WINDOW = 'system.toggleWindow';

/**
 * The list cannot be drawn without settings, so the header stands alone while `settings` is unset.
 */
export default function ShortcutsTab() {
  const { t } = useI18n();
  const { form } = useSettingsPage();
  const { settings } = useSettingsForm(form);
  return (
    <>
      <SettingsPageHeader title={t('shortcutsTab.pageTitle')} description={t('shortcutsTab.pageDescription')} />
      {settings && <ShortcutList shortcuts={settings.shortcuts} />}
    </>
  );
}

/**
 * Rows without an accelerator are left out, except the window toggle: it must stay in the list so
 * that it can be given keys.
 */
function ShortcutList({ shortcuts }: { shortcuts: ShortcutSettings }) {
  const { t } = useI18n();
  const platform = shortcutPlatform(isDarwinPlatform());
  const { capturing, setCapturing, notice, setNotice, save } = useBinding(shortcuts, platform);
  const rows = resolvedShortcutBindings(shortcuts, platform);
  return SCOPES.map((scope) => (
    <SettingsSection key={scope} anchor={`shortcuts-${scope}`} title={t(`shortcutsTab.scope.${scope}`)}>
      <ul>
        {rows
          .filter(
            ({ id, definition, accelerator }) => definition.scope === scope && (accelerator || id === TOGGLE_WINDOW),
          )
          .map(({ id, definition, accelerator, rebindable }) => {
            const label = t(definition.labelKey);
            const isGlobal = id === TOGGLE_WINDOW;
            // For the toggle, null means that it has no keys. For the others the presence of the
            // id in `bindings` counts, whatever its value.
            const isChanged = isGlobal ? shortcuts.toggleWindow !== null : Object.hasOwn(shortcuts.bindings, id);
            return (
              <li key={id} data-testid={`shortcut:${id}`}>
                <ShortcutRow
                  label={label}
                  hint={!rebindable && !isGlobal ? definition.readOnly && t(definition.readOnly.reasonKey) : undefined}
                  keys={capturing === id ? undefined : isGlobal ? shortcuts.toggleWindow : accelerator}
                  platform={platform}
                  onChange={rebindable || isGlobal ? () => setCapturing(id) : undefined}
                  onReset={isChanged ? () => void save(id, null) : undefined}
                >
                  {isGlobal && shortcuts.toggleWindow && <GlobalSwitch label={label} shortcuts={shortcuts} />}
                  {capturing === id && (
                    <KeyCapture
                      label={label}
                      platform={platform}
                      onCancel={() => setCapturing(undefined)}
                      onKeys={(keys) => {
                        // Ending the capture unmounts its button, whose cleanup lets the shortcuts
                        // of the window work again. This is done for unusable keys too, so another
                        // try starts with a new click on the row.
                        setCapturing(undefined);
                        if (keys) void save(id, keys);
                        else setNotice({ of: id, kind: 'unsupported' });
                      }}
                    />
                  )}
                </ShortcutRow>
                {notice?.of === id && <ErrorLine>{shortcutNoticeText(notice, t)}</ErrorLine>}
              </li>
            );
          })}
      </ul>
    </SettingsSection>
  ));
}

/**
 * Refusals are found before anything is written, and a failed patch ends as a notice on the row
 * rather than as a rejection, so callers can drop the promise of `save`.
 */
function useBinding(shortcuts: ShortcutSettings, platform: ShortcutPlatform) {
  const api = useWindowService('api');
  const { notifySaved } = useSettingsPage();
  const [capturing, setCapturing] = useState<ShortcutId>();
  const [notice, setNotice] = useState<ShortcutNotice & { of: ShortcutId }>();

  /** Without keys the shortcut gets its own back. */
  const save = async (id: ShortcutId, keys: string | null): Promise<void> => {
    // Clears the notice of whichever row had one, so that an old refusal does not stand beside the
    // outcome of this attempt.
    setNotice(undefined);
    const isGlobal = id === TOGGLE_WINDOW;
    // The toggle is checked against fixed keys alone, the other shortcuts through
    // `shortcutRefusalReason`. A reset passes null and skips both checks.
    const owner = isGlobal && keys ? fixedKeyOwner(keys, platform) : undefined;
    const refusal = owner
      ? { reason: 'fixed-key' as const, ownerId: owner.id }
      : keys && !isGlobal && shortcutRefusalReason(id, keys, platform, shortcuts);
    // Nothing to refuse shows as a falsy value: null for a reset, false for a toggle whose keys
    // have no fixed owner. Both go on to the patch.
    if (refusal) return setNotice({ of: id, kind: 'refusal', ...refusal });
    try {
      // Giving the toggle keys also turns it on, and taking them away turns it off: 'Ctrl+Space'
      // sends `enabled: true`, null sends `enabled: false`. Other shortcuts send just the id that
      // changed.
      await patchSettings(api, {
        shortcuts: isGlobal ? { toggleWindow: keys, enabled: keys !== null } : { bindings: { [id]: keys } },
      });
      notifySaved();
    } catch (error) {
      setNotice({ of: id, kind: 'failure', message: errorMessageOf(error) });
    }
  };
  return { capturing, setCapturing, notice, setNotice, save };
}

interface ShortcutRowProps {
  label: string;
  /**
   * Why the keys cannot be changed. It is the tooltip of the read-only keys and is also read out
   * by screen readers.
   */
  hint: string | undefined;
  /**
   * Undefined draws no keys at all, as during a capture; null means that none are set, and a row
   * that can be changed then offers to set them.
   */
  keys: string | null | undefined;
  platform: ShortcutPlatform;
  /**
   * Without it the keys are dimmed text instead of a button.
   */
  onChange: (() => void) | undefined;
  /**
   * Without it there is no reset button, as for a shortcut that was not changed.
   */
  onReset: (() => void) | undefined;
  children: ReactNode;
}

function ShortcutRow({ label, hint, keys, platform, onChange, onReset, children }: ShortcutRowProps) {
  const { t } = useI18n();
  return (
    <div className="flex min-h-9 items-center gap-2">
      <span className="min-w-0 flex-1 text-pretty">{label}</span>
      {onReset && (
        <Button
          variant="ghost"
          className="size-7! px-0!"
          aria-label={`${t('shortcutsTab.reset')}: ${label}`}
          title={t('shortcutsTab.reset')}
          onClick={onReset}
        >
          <Icon name="restore" className="text-muted-foreground" />
        </Button>
      )}
      {children}
      {keys !== undefined &&
        (onChange ? (
          <button
            type="button"
            aria-label={`${label}: ${keys ?? t('shortcutsTab.none')}. ${t('shortcutsTab.change')}`}
            title={t('shortcutsTab.change')}
            onClick={onChange}
            className="flex h-8 items-center gap-0.5 rounded-control px-2 hover:bg-accent/60"
          >
            {keys ? (
              <Keys {...{ keys, platform }} />
            ) : (
              <span className="text-muted-foreground">{t('shortcutsTab.set')}</span>
            )}
          </button>
        ) : (
          <span title={hint} className="flex h-8 items-center gap-0.5 px-2 opacity-60">
            {keys && <Keys {...{ keys, platform }} />}
            <span className="sr-only">{hint}</span>
          </span>
        ))}
    </div>
  );
}

/**
 * The text of a part is its React key, so the parts of one accelerator have to differ from each
 * other.
 */
const Keys = ({ keys, platform }: { keys: string; platform: ShortcutPlatform }) =>
  acceleratorDisplayParts(keys, platform).map((part) => <Kbd key={part}>{part}</Kbd>);

/** The keys that work outside the window may rest without being forgotten. */
function GlobalSwitch({ label, shortcuts }: { label: string; shortcuts: ShortcutSettings }) {
  // The position comes from the stored `enabled` and is not held here, so a failed patch leaves
  // nothing to take back.
  const id = useId();
  const api = useWindowService('api');
  const { notify, notifySaved } = useSettingsPage();
  return (
    <Switch
      id={id}
      aria-label={label}
      checked={shortcuts.enabled}
      onCheckedChange={(enabled) =>
        patchSettings(api, { shortcuts: { enabled } }).then(
          () => notifySaved(),
          (error: unknown) => notify({ severity: 'error', message: errorMessageOf(error) }),
        )
      }
    />
  );
}
