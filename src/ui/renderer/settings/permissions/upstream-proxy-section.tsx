/*
 * Lets the user choose between the system's proxy, one entered by hand, and none, and shows the
 * route that results. The view from the host is the source of truth: each change is sent as a
 * patch, and the view in the answer replaces the old one without another load. Only two things
 * live locally, the wish to enter a manual address before there is one, and the draft in the form.
 * Both are settled only after the host has accepted a save.
 */
import { type FormEvent, useId, useState } from 'react';
import type { UpstreamProxyPatch, UpstreamProxyView } from '../../../../contract/types/permissions.ts';
import { CodedError } from '../../../../shared/coded-error.ts';
import type { UpstreamProxyMode } from '../../../../shared/settings/upstream-proxy.ts';
import { formatIpcError } from '../../format-ipc-error.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Input, Label, Switch } from '../../kit/form.tsx';
import { ErrorLine } from '../blocks/error-line.tsx';
import { RadioButtons } from '../blocks/radio-buttons.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { SettingRow } from '../blocks/setting-row.tsx';
import { permissionHost } from './host.ts';
import { UpstreamProxyEffectiveRoute } from './upstream-proxy-route.tsx';
import { NoticeLine, refusalNotice, useAction, warningNotice } from './use-action.tsx';
import { useHostAnswer } from './use-host-answer.ts';

/**
 * The order here is the order of the radio buttons.
 */
const MODES = ['system', 'manual', 'off'] as const satisfies readonly UpstreamProxyMode[];

/** How Qor gets out of a network that has a proxy. */
export function UpstreamProxySection() {
  const { t } = useI18n();
  const id = useId();
  const { busy, notice, run } = useAction();
  const [isEntering, setIsEntering] = useState(false); // manual mode holds only once there is an address
  const proxy = useHostAnswer(async ({ permission }) => {
    const answer = await permission.upstreamProxyGet();
    if (!answer.ok) throw new CodedError(answer.error, formatIpcError(answer.error, answer.message));
    return answer.view;
  });
  const view = proxy.value;
  // The local wish outranks the stored mode, so the form can be open while the host still works in
  // another mode.
  const mode = isEntering ? 'manual' : view?.mode;

  // Shared by the radio buttons, the form and the switch. On a refusal it returns early, so the
  // view, the open form and the typed draft remain for another try.
  const change = (patch: UpstreamProxyPatch, onSaved?: () => void) =>
    void run(
      async () => {
        const answer = await permissionHost().permission.upstreamProxySet(patch);
        if (!answer.ok)
          return refusalNotice(answer, t('upstreamProxySettings.title'), t('upstreamProxySettings.failed'));
        // Adopted before the entering flag is cleared, so that the mode then falls back to the new
        // view.
        proxy.adopt(answer.view);
        setIsEntering(false);
        onSaved?.();
        // Takes precedence over the restart notice, as only one notice can be returned.
        if (answer.credentialsRemoved) return warningNotice(t('upstreamProxySettings.credentialsRemoved'));
        // A patch for name resolution alone needs no remark; the others tell the user that the
        // browser follows after a restart.
        return 'resolvesNames' in patch ? undefined : warningNotice(t('upstreamProxySettings.browserAfterRestart'));
      },
      () => t('upstreamProxySettings.failed'),
    );
  // With system stored and no address yet, picking manual sends nothing and just opens the form.
  // Picking system again matches the stored mode and closes it, also without a call. Picking off
  // is a real change and is sent. If an address is already stored, manual is sent at once as well.
  const choose = (next: UpstreamProxyMode) => {
    if (next === 'manual' && !view?.manualUrl) setIsEntering(true);
    else if (next === view?.mode) setIsEntering(false);
    else change({ mode: next });
  };

  return (
    <SettingsSection
      anchor="permissions-proxy"
      title={t('upstreamProxySettings.title')}
      description={t('upstreamProxySettings.description')}
    >
      <RadioButtons
        label={t('upstreamProxySettings.title')}
        disabled={!view || busy}
        value={mode}
        onChange={choose}
        options={MODES.map((value) => ({ value, label: t(`upstreamProxySettings.mode.${value}`) }))}
      />
      {view && mode === 'manual' && <ManualProxyForm view={view} busy={busy} onChange={change} />}
      <NoticeLine notice={notice} />
      {view && mode !== 'off' && view.effective.source !== 'system-unavailable' && (
        <SettingRow
          htmlFor={id}
          label={t('upstreamProxySettings.resolvesNames')}
          hint={t('upstreamProxySettings.resolvesNamesHint')}
        >
          <Switch
            id={id}
            disabled={busy}
            checked={view.resolvesNames}
            onCheckedChange={(resolvesNames) => change({ resolvesNames })}
          />
        </SettingRow>
      )}
      {proxy.problem && <ErrorLine>{t('permissionsTab.loadFailed', { message: proxy.problem })}</ErrorLine>}
      {!proxy.problem && <UpstreamProxyEffectiveRoute diagnostic={view?.effective} />}
    </SettingsSection>
  );
}

interface ManualProxyFormProps {
  view: UpstreamProxyView;
  busy: boolean;
  onChange: (patch: UpstreamProxyPatch, onSaved: () => void) => void;
}

function ManualProxyForm({ view, busy, onChange }: ManualProxyFormProps) {
  const { t } = useI18n();
  const id = useId();
  // Filled from the view on mount only, so a later view does not overwrite what is being typed.
  // User name and password start empty because the view tells only whether credentials exist.
  const [draft, setDraft] = useState({ address: view.manualUrl, username: '', password: '', bypass: view.bypass });
  // Passed as the callback for a successful save or clearing, so the credentials leave the form's
  // state once the host has taken them. Address and bypass stay.
  const forgetPassword = () => setDraft((now) => ({ ...now, username: '', password: '' }));
  const save = (event: FormEvent) => {
    // Keeps the browser from submitting the form itself, which would reload the page.
    event.preventDefault();
    const { address, username, password, bypass } = draft;
    onChange({ mode: 'manual', manualUrl: proxyUrlWith(address, username, password), bypass }, forgetPassword);
  };
  // Builds one labelled input whose name serves as draft key, translation key and part of the id,
  // so a new field needs all three to match.
  const field = (name: keyof typeof draft, placeholder: string, type = 'text') => (
    <div className="flex min-w-40 flex-1 flex-col gap-1.5">
      <Label htmlFor={`${id}-${name}`}>{t(`upstreamProxySettings.${name}`)}</Label>
      <Input
        id={`${id}-${name}`}
        type={type}
        autoComplete="off"
        spellCheck={false}
        placeholder={placeholder}
        value={draft[name]}
        onChange={(event) => setDraft({ ...draft, [name]: event.target.value })}
      />
    </div>
  );
  // Used as placeholder, it hints at stored credentials without putting any value into the fields.
  const stored = view.hasCredentials ? t('upstreamProxySettings.credentialsStored') : '';
  return (
    <form className="flex flex-col gap-3" onSubmit={save}>
      {field('address', 'http://proxy.example:8080')}
      <div className="flex flex-wrap gap-3">
        {field('username', stored)}
        {field('password', stored, 'password')}
      </div>
      {field('bypass', 'intranet.example, 10.0.0.0/8')}
      <div className="flex flex-wrap items-center gap-2">
        <Button type="submit" size="sm" disabled={busy || !draft.address.trim()}>
          {t('common.save')}
        </Button>
        {view.hasCredentials && (
          <Button
            size="sm"
            variant="outline"
            disabled={busy}
            onClick={() => onChange({ clearCredentials: true }, forgetPassword)}
          >
            {t('upstreamProxySettings.clearCredentials')}
          </Button>
        )}
      </div>
    </form>
  );
}

/** The host takes the password out again and keeps it apart. */
function proxyUrlWith(address: string, username: string, password: string): string {
  // With both fields blank the address goes out as typed, with no empty credentials added to it.
  if (!username && !password) return address;
  // Matches leading blanks together with the scheme, so that its length is the right place to cut.
  // An address without a scheme yields an empty string and is kept whole.
  const [scheme = ''] = /^\s*[a-z][a-z\d+.-]*:\/\//i.exec(address) ?? [];
  // Credentials belong between scheme and host. Encoding keeps their characters from being read as
  // separators: a password p@ss becomes p%40ss, so the only @ added here is the one before the
  // host.
  return `${scheme}${encodeURIComponent(username)}:${encodeURIComponent(password)}@${address.slice(scheme.length)}`;
}
