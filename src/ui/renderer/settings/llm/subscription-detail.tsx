/*
 * Renders the sign-in side of a subscription plan: the choice between two ways to sign in, a note
 * that the way not chosen is signed in too, and the next steps for one provider. The components
 * hold no provider state of their own; they draw it from the props and hand clicks to callbacks or
 * to the providers object. What SubscriptionDetail offers follows from the runtime and connection
 * of the status, so a button appears or goes when a refreshed status arrives. Only the last
 * failure and the copied mark live here.
 */
import { useId, useState } from 'react';
import { formatIpcError } from '../../format-ipc-error.ts';
import { useCopyToClipboard } from '../../hooks/use-copy-to-clipboard.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Icon } from '../../kit/icon.tsx';
import type { SignInMethod } from './connection-status.ts';
import type { LlmConnection } from './connections.ts';
import type { SubscriptionAction, SubscriptionProviders } from './subscription-providers.ts';
import type { SubscriptionProvider } from './subscription-status.ts';

interface SignInMethodChoiceProps {
  planName: string;
  value: SignInMethod | undefined;
  onChange: (method: SignInMethod) => void;
  disabled: boolean;
}

/** One plan, two ways to sign in to it. */
export function SignInMethodChoice({ planName: plan, value, onChange, disabled }: SignInMethodChoiceProps) {
  const { t } = useI18n();
  // Radio buttons with the same name form one group in the page, so each instance needs a name of
  // its own.
  const name = useId();
  // The first item of each pair is the value handed to onChange, the second its label. With value
  // undefined neither button is checked.
  const methods = [
    ['subscription', t('subscriptionProvidersSection.methodSubscription', { plan })],
    ['plan', t('subscriptionProvidersSection.methodChatgptPlan', { plan })],
  ] as const;
  return (
    <fieldset disabled={disabled} className="flex flex-col gap-2 disabled:opacity-50">
      <legend className="pb-1.5 font-medium">{t('subscriptionProvidersSection.methodQuestion')}</legend>
      {methods.map(([method, label]) => (
        <label key={method} className="flex items-baseline gap-2">
          <input
            type="radio"
            className="accent-primary"
            name={name}
            checked={value === method}
            onChange={() => onChange(method)}
          />
          <span>
            {label}
            <span className="block text-meta text-muted-foreground">{t('modelBilling.subscription', { plan })}</span>
          </span>
        </label>
      ))}
    </fieldset>
  );
}

interface OtherSubscriptionNoteProps {
  connection: LlmConnection;
  method: SignInMethod | undefined;
  onSignOut: (provider: SubscriptionProvider) => void;
}

/** The way that is not used is signed in as well: the user may have forgotten it. */
export function OtherSubscriptionNote({ connection, method, onSignOut }: OtherSubscriptionNoteProps) {
  const { t } = useI18n();
  // Picks the way that is not in use: for the method 'subscription' that is planSubscription, for
  // 'plan' it is subscription. With no method chosen the result is undefined, and the next line
  // renders nothing.
  const other = method === 'subscription' ? connection.planSubscription : method && connection.subscription;
  // The note needs a connection that has both ways. Without planSubscription there is no second
  // way to mention, even if subscription itself is connected.
  if (!connection.planSubscription || other?.status?.connection !== 'connected') return null;
  // The button below waits while an action runs or the status is read again, so a sign-out is not
  // started on a status about to be replaced. It is left out where the descriptor says that the
  // program has no managed logout.
  const { descriptor, busyAction, refreshPending } = other;
  return (
    <p className="flex flex-wrap items-center gap-2 text-meta text-muted-foreground">
      {t('subscriptionProvidersSection.otherSubscriptionSignedIn', { plan: descriptor.planName })}
      {descriptor.supportsManagedLogout && (
        <Button
          size="sm"
          variant="outline"
          disabled={Boolean(busyAction) || refreshPending}
          onClick={() => onSignOut(other)}
        >
          {t('subscriptionProvidersSection.signOut')}
        </Button>
      )}
    </p>
  );
}

interface SubscriptionDetailProps {
  provider: SubscriptionProvider;
  providers: Pick<SubscriptionProviders, 'act' | 'refresh'>;
  openUrl: (url: string) => void;
}

/** What is to do next until the plan answers the chat. */
export function SubscriptionDetail({ provider, providers, openUrl }: SubscriptionDetailProps) {
  const { t } = useI18n();
  const { copied, copy } = useCopyToClipboard();
  const [failure, setFailure] = useState<string>();
  const { descriptor, status, busyAction, refreshPending } = provider;
  const { id, cliName, installGuidance, executable, loginMethods, supportsManagedLogout } = descriptor;
  // A missing status counts as not usable, so no sign-in button is drawn before the runtime is
  // known to be ready.
  const isUsable = status?.runtime === 'ready';
  // The result is a failure code, or undefined after success or a cancel. Storing it either way
  // clears the message of an earlier action; until the new answer is there, the old message stays.
  const act = async (action: SubscriptionAction) => setFailure(await providers.act(id, action));
  // Builds the button of one action. The action doubles as the React key, which the mapped list of
  // login methods needs. While any action of this provider runs, all these buttons are disabled,
  // because act drops a second call without a message.
  const button = (action: SubscriptionAction, label: string, variant: 'default' | 'outline' = 'outline') => (
    <Button key={action} size="sm" variant={variant} disabled={Boolean(busyAction)} onClick={() => void act(action)}>
      {label}
    </Button>
  );
  // Several blocks can show at once, as each tests the status by itself. Installation commands
  // need a runtime that is 'not-configured' and a program that is 'discovered'; a 'user-selected'
  // program gets a button to choose it instead. With runtime 'ready', connection 'signed-out' and
  // two login methods, two sign-in buttons appear, and only the one at index 0 has the default
  // look. While the connection is 'pending', cancel is offered in any case, and the browser button
  // only if the status allows it. The failure is kept as a code and formatted only when drawn.
  return (
    <div className="flex flex-col gap-3">
      {status?.runtime === 'not-configured' && executable === 'discovered' && (
        <>
          <p className="text-pretty">{t('subscriptionProvidersSection.installFirst', { program: cliName })}</p>
          {installGuidance?.commands.map(({ label, command }) => (
            <div key={label} className="flex flex-col gap-1">
              <span className="text-meta text-muted-foreground">{label}</span>
              <span className="flex items-center gap-1 rounded-control border border-code-border bg-code-bg pl-2">
                <code className="min-w-0 flex-1 truncate text-meta" title={command} data-selectable>
                  {command}
                </code>
                <Button
                  variant="ghost"
                  className="size-7! px-0!"
                  aria-label={`${t('subscriptionProvidersSection.copy')}: ${label}`}
                  onClick={() => void copy(command)}
                >
                  <Icon name={copied ? 'check' : 'copy'} />
                </Button>
              </span>
            </div>
          ))}
        </>
      )}
      {status?.pendingDeviceCode && (
        <p className="text-pretty">
          {t('subscriptionProvidersSection.enterCode')}{' '}
          <code className="text-read font-semibold" data-selectable>
            {status.pendingDeviceCode}
          </code>
        </p>
      )}
      {status?.notice !== undefined && <p>{t('subscriptionProvidersSection.noticeWaiting')}</p>}
      <div className="flex flex-wrap gap-2">
        {status?.runtime === 'not-configured' && executable === 'discovered' && (
          <>
            <Button size="sm" disabled={refreshPending} onClick={() => void providers.refresh(id)}>
              {t('subscriptionProvidersSection.checkAgain')}
            </Button>
            {installGuidance && (
              <Button size="sm" variant="outline" onClick={() => openUrl(installGuidance.documentationUrl)}>
                {t('subscriptionProvidersSection.documentation')}
                <Icon name="external" />
              </Button>
            )}
          </>
        )}
        {executable === 'user-selected' &&
          !isUsable &&
          button('choose-program', t('subscriptionProvidersSection.chooseProgram'), 'default')}
        {status?.runtime === 'unverified' && button('verify', t('subscriptionProvidersSection.verify'), 'default')}
        {status?.notice !== undefined && button('acknowledge', t('subscriptionProvidersSection.acknowledge'))}
        {isUsable &&
          status.connection === 'signed-out' &&
          loginMethods.map((method, index) =>
            button(
              method,
              method === 'browser'
                ? t('subscriptionProvidersSection.signInBrowser')
                : t('subscriptionProvidersSection.signInCode'),
              index === 0 ? 'default' : 'outline',
            ),
          )}
        {status?.connection === 'pending' && (
          <>
            {status.canOpenLoginBrowser &&
              button('open-browser', t('subscriptionProvidersSection.openBrowser'), 'default')}
            {button('cancel', t('llmTab.cancel'))}
          </>
        )}
        {status?.connection === 'connected' &&
          supportsManagedLogout &&
          button('logout', t('subscriptionProvidersSection.signOut'))}
        {executable === 'user-selected' &&
          status?.runtime !== 'not-configured' &&
          button('forget-program', t('subscriptionProvidersSection.forgetProgram'))}
      </div>
      {failure && (
        <p role="alert" className="text-destructive">
          {formatIpcError(failure)}
        </p>
      )}
    </div>
  );
}
