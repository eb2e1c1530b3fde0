import type { ReactNode } from 'react';
import type { EgressGrantRow } from '../../../../contract/types/permissions.ts';
import { CodedError } from '../../../../shared/coded-error.ts';
import { formatIpcError } from '../../format-ipc-error.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Icon } from '../../kit/icon.tsx';
import { Badge } from '../blocks/badge.tsx';
import { ErrorLine } from '../blocks/error-line.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { dateText } from './date-text.ts';
import { egressDenialSourceText, egressGrantScopeText, egressGrantSelector } from './egress-texts.ts';
import { EntryList, EntryRow } from './entry-list.tsx';
import { permissionHost } from './host.ts';
import { errorNotice, useAction } from './use-action.tsx';
import { useHostAnswer } from './use-host-answer.ts';

/** Where commands may connect to without a question, and where they were kept from connecting to. */
export function NetworkSection() {
  const { t } = useI18n();
  return (
    <SettingsSection
      anchor="permissions-network"
      title={t('permissionsTab.networkTitle')}
      description={t('permissionsTab.networkDescription')}
    >
      <EgressGrantsList />
      <EgressDenialsList />
    </SettingsSection>
  );
}

function EgressGrantsList() {
  const { t, locale } = useI18n();
  const { busy, notice, run } = useAction();
  const grants = useHostAnswer(async ({ permission }) => {
    const answer = await permission.egressGrantsList().catch(() => undefined);
    if (answer && !answer.ok) throw new CodedError(answer.error, formatIpcError(answer.error, answer.message));
    if (!Array.isArray(answer?.grants)) throw new Error(t('permissionsTab.networkGrantsLoadFailed'));
    return answer.grants;
  });
  const revoke = (grant: EgressGrantRow) =>
    void run(
      async () => {
        const answer = await permissionHost().permission.egressGrantRevoke(egressGrantSelector(grant));
        if (!answer.ok) return errorNotice(formatIpcError(answer.error, answer.message));
        await grants.reload();
        return undefined;
      },
      () => t('permissionsTab.networkGrantRevokeFailed'),
    );
  const isBusy = busy || grants.loading;
  const message = notice?.text ?? grants.problem;
  return (
    <>
      <ListHeading
        title={t('permissionsTab.networkGrantsHeading')}
        refresh={t('permissionsTab.networkGrantsRefresh')}
        disabled={isBusy}
        onRefresh={() => void grants.reload()}
      />
      {message && <ErrorLine>{t('permissionsTab.networkGrantsError', { message })}</ErrorLine>}
      {!grants.value && !message && <p className="text-muted-foreground">{t('permissionsTab.networkGrantsLoading')}</p>}
      {grants.value && (
        <EntryList label={t('permissionsTab.networkGrantsHeading')} empty={t('permissionsTab.networkGrantsEmpty')}>
          {grants.value.map((grant) => {
            const target = `${grant.host}:${grant.port}`;
            return (
              <EntryRow
                key={JSON.stringify(egressGrantSelector(grant))}
                title={
                  <>
                    <span className="font-mono text-meta">{target}</span>
                    <Badge>{t(`permissionsTab.networkClass.${grant.network ?? 'public'}`)}</Badge>
                  </>
                }
                detail={egressGrantScopeText(grant, t, locale)}
                removeText={t('permissionsTab.networkGrantRevoke')}
                removeLabel={t('permissionsTab.networkGrantRevokeLabel', { target })}
                disabled={isBusy}
                onRemove={() => revoke(grant)}
              />
            );
          })}
        </EntryList>
      )}
    </>
  );
}

function EgressDenialsList() {
  const { t, locale } = useI18n();
  const denials = useHostAnswer(async ({ permission }) => {
    const answer = await permission.egressDenialsRecent();
    if ('ok' in answer) throw new CodedError(answer.error, answer.message ?? answer.error);
    if (!Array.isArray(answer)) throw new Error(t('permissionsTab.networkDenialsLoadFailed'));
    return answer;
  });
  const { value: rows, problem: message, loading } = denials;
  return (
    <>
      <ListHeading
        title={t('permissionsTab.networkDenialsHeading')}
        refresh={t('permissionsTab.networkDenialsRefresh')}
        disabled={loading}
        onRefresh={() => void denials.reload()}
      />
      {message && <ErrorLine>{t('permissionsTab.networkDenialsError', { message })}</ErrorLine>}
      {!message && !rows && <p className="text-muted-foreground">{t('permissionsTab.networkDenialsLoading')}</p>}
      {!message && rows?.length === 0 && (
        <p className="text-muted-foreground">{t('permissionsTab.networkDenialsEmpty')}</p>
      )}
      {!message && rows && rows.length > 0 && (
        <ul
          tabIndex={0}
          aria-label={t('permissionsTab.networkDenialsHeading')}
          className="focus-inside max-h-80 divide-y divide-border-subtle overflow-y-auto rounded-card border border-border"
        >
          {rows.map(({ timestamp, target, source, deny }, index) => (
            <li key={index} className="px-3 py-1.5">
              <div className="flex flex-wrap items-baseline gap-x-3">
                <span className="min-w-0 flex-1 font-mono text-meta wrap-anywhere">{target}</span>
                <time dateTime={timestamp} className="text-meta text-muted-foreground">
                  {dateText(timestamp, locale)}
                </time>
              </div>
              <p className="text-meta text-muted-foreground wrap-anywhere">
                {t('permissionsTab.networkDenialRowDetail', {
                  source: egressDenialSourceText(source, t),
                  reason: deny.reason,
                })}
              </p>
            </li>
          ))}
        </ul>
      )}
    </>
  );
}

interface ListHeadingProps {
  title: ReactNode;
  refresh: string;
  disabled: boolean;
  onRefresh: () => void;
}

const ListHeading = ({ title, refresh, disabled, onRefresh }: ListHeadingProps) => (
  <div className="flex min-h-8 items-center justify-between gap-2">
    <h4 className="font-medium">{title}</h4>
    <Button
      variant="ghost"
      className="size-8! px-0!"
      aria-label={refresh}
      title={refresh}
      disabled={disabled}
      onClick={onRefresh}
    >
      <Icon name="refresh" />
    </Button>
  </div>
);
