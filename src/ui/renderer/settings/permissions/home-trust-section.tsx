/*
 * Shows the items that wait for the user's trust and sends each decision to the permission host. A
 * review is loaded with a snapshot id and its rows; trusting and removing both go through decide,
 * which sends the request, notes that a decision was made and loads the review again. Each request
 * carries the id of the review on screen, so it refers to the list that the user saw. The section
 * renders nothing while there is neither an item, a problem nor an earlier decision.
 */
import { type ReactNode, useState } from 'react';
import type { IpcResult } from '../../../../contract/ipc-result.ts';
import type { HomeTrustReview, HomeTrustRow } from '../../../../contract/types/permissions.ts';
import { CodedError } from '../../../../shared/coded-error.ts';
import { formatIpcError } from '../../format-ipc-error.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Badge } from '../blocks/badge.tsx';
import { ErrorLine } from '../blocks/error-line.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { EntryList } from './entry-list.tsx';
import { permissionHost } from './host.ts';
import { errorNotice, NoticeLine, useAction } from './use-action.tsx';
import { useHostAnswer } from './use-host-answer.ts';

/** What others put into Qor's folder counts for nothing until the user has decided. There is no section without it. */
export function HomeTrustSection() {
  const { t } = useI18n();
  const { busy, notice, run } = useAction();
  // Set by the first answer and never reset, so the section stays in place once its last row is
  // gone.
  const [hasDecided, setHasDecided] = useState(false);
  // Wording for two error codes, shared by loading and deciding.
  const codeMap = { stale: t('homeTrust.stale'), 'home-trust-failed': t('homeTrust.fileFailed') };
  const review = useHostAnswer(async ({ permission }) => {
    const answer = await permission.homeTrustReview();
    // Thrown, so that a refusal takes the same way as a call that fails, and ends up in
    // review.problem.
    if (!answer.ok) throw new CodedError(answer.error, formatIpcError(answer.error, answer.message, { codeMap }));
    return answer;
  });
  // The failed callback serves twice: for an answer that is a refusal, and, handed to run, for a
  // request that throws.
  const decide = (request: () => Promise<IpcResult>, failed: (message: string) => string) =>
    void run(async () => {
      const answer = await request();
      // A refusal counts as well. Were this set after the reload, an empty list could make the
      // section vanish for a moment, and the focus with it.
      setHasDecided(true);
      await review.reload(); // after a refusal too: then the list is not what was shown
      return answer.ok ? undefined : errorNotice(failed(formatIpcError(answer.error, answer.message, { codeMap })));
    }, failed);
  // A row passes its own key; "trust all" passes none and leaves the choice to the snapshot.
  const trust = (snapshotId: string, keys?: readonly string[]) =>
    decide(
      () => permissionHost().permission.homeTrustApprove(snapshotId, keys),
      (message) => t('homeTrust.trustFailed', { message }),
    );

  const { value, problem } = review;
  // A folder that is unavailable counts as waiting even without rows, because the user has to
  // learn of it. Before the first answer value is undefined, so nothing flashes up while loading.
  const isWaiting = value !== undefined && (value.rows.length > 0 || value.unavailable !== undefined);
  // Once the last item is settled the section says so, and the keyboard stays where it was.
  if (!isWaiting && !problem && !hasDecided) return null;
  // Offered only if the host allows it and it would cover the whole list: with three rows, one of
  // them not approvable, there is no such button. For a single row its own button is enough.
  const canTrustAll = value?.approveAllOffered && value.rows.length > 1 && value.rows.every((row) => row.approvable);
  return (
    <SettingsSection
      anchor="permissions-home-trust"
      title={t('homeTrust.title')}
      actions={
        canTrustAll && (
          <Button size="sm" variant="outline" disabled={busy} onClick={() => trust(value.snapshotId)}>
            {t('homeTrust.trustAll')}
          </Button>
        )
      }
    >
      {problem && <ErrorLine>{t('homeTrust.loadFailed', { message: problem })}</ErrorLine>}
      {value?.unavailable && <p className="text-pretty wrap-anywhere">{unavailableText(value, t)}</p>}
      {value && !value.unavailable && (
        <>
          {isWaiting && <p className="text-muted-foreground text-pretty">{t('homeTrust.explanation')}</p>}
          <EntryList label={t('homeTrust.title')} empty={t('homeTrust.done')}>
            {value.rows.map((row) => (
              <WaitingItem
                key={row.key}
                row={row}
                disabled={busy}
                onTrust={() => trust(value.snapshotId, [row.key])}
                onRemove={() =>
                  decide(
                    () => permissionHost().permission.homeTrustRemove(value.snapshotId, row.key),
                    (message) => t('homeTrust.removeFailed', { message }),
                  )
                }
              />
            ))}
          </EntryList>
        </>
      )}
      <NoticeLine notice={notice} />
    </SettingsSection>
  );
}

type Translate = ReturnType<typeof useI18n>['t'];

/**
 * Any reason other than 'recovery' gets the general text, which does not name the folder.
 */
const unavailableText = ({ unavailable, configurationFolder = '' }: HomeTrustReview, t: Translate): string =>
  unavailable === 'recovery'
    ? t('homePrivacy.configurationRecovery', { folder: configurationFolder })
    : t('homePrivacy.contentRefused');

/**
 * One row of the review, with the two decisions already bound to its key and snapshot.
 */
interface WaitingItemProps {
  /**
   * Its key is at once the name shown, the React key and the argument of the requests.
   */
  row: HomeTrustRow;
  disabled: boolean;
  onTrust: () => void;
  onRemove: () => void;
}

/**
 * Trusting takes one press, removing two: the first only opens the question inside the row, and
 * onRemove is reached from there. A row that is not approvable says why and offers removal alone.
 */
function WaitingItem({ row, disabled, onTrust, onRemove }: WaitingItemProps) {
  const { t } = useI18n();
  // Kept per row, so an open question in one does not touch the others.
  const [isAsking, setAsking] = useState(false);
  const { key: name, reason, approvable, summary } = row;
  // Called as a function on purpose: a component defined in here would be a new type on every
  // render, and React would replace the button and lose its focus.
  const button = (text: string, label: string, onClick: () => void): ReactNode => (
    <Button size="sm" variant="ghost" aria-label={label} disabled={disabled} onClick={onClick}>
      {text}
    </Button>
  );
  return (
    <li className="flex flex-wrap items-center justify-end gap-x-3 gap-y-1 py-1.5 pr-1.5 pl-3">
      <div className="min-w-0 flex-[1_1_16rem]">
        <div className="flex flex-wrap items-center gap-x-2 wrap-anywhere">
          <span className="font-medium">{name}</span>
          {(reason === 'new' || reason === 'changed') && <Badge>{t(`homeTrust.${reason}`)}</Badge>}
        </div>
        <p className="text-meta text-muted-foreground text-pretty">{t(`homeTrust.purpose.${purposeOf(name)}`)}</p>
        {summary && (
          <p data-selectable className="font-mono text-meta text-muted-foreground wrap-anywhere">
            {summary}
          </p>
        )}
        {!approvable && <p className="text-meta text-pretty">{t(`homeTrust.cannotTrust.${reason}`)}</p>}
        {isAsking && (
          <p role="status" className="text-meta">
            {t('homeTrust.removeQuestion')}
          </p>
        )}
      </div>
      {/* The last button changes its meaning and keeps the focus: pressed twice, it deletes nothing. */}
      <div className="flex shrink-0 items-center">
        {isAsking
          ? button(t('homeTrust.delete'), t('homeTrust.deleteLabel', { name }), onRemove)
          : approvable && button(t('homeTrust.trust'), t('homeTrust.trustLabel', { name }), onTrust)}
        {isAsking
          ? button(t('homeTrust.keep'), t('homeTrust.keepLabel', { name }), () => setAsking(false))
          : button(t('homeTrust.remove'), t('homeTrust.removeLabel', { name }), () => setAsking(true))}
      </div>
    </li>
  );
}

/**
 * Each value is the end of a translation key under homeTrust.purpose, so a new one needs its text
 * as well.
 */
type Purpose = 'skills' | 'agents' | 'permissions' | 'mcp' | 'plugins';

/** What an item is for follows from its place. */
function purposeOf(key: string): Purpose {
  // Only the part before the first slash counts, in lower case: "Skills/notes/a.md" gives
  // 'skills'. A key without a slash is taken whole, which is how 'permissions.json' matches below.
  const folder = key.split('/')[0]!.toLowerCase();
  switch (folder) {
    case 'skills':
    case 'agents':
    case 'mcp':
      return folder;
    case 'governance':
      return 'mcp';
    case 'permissions':
    case 'permissions.json':
      return 'permissions';
    // Every other place is described as belonging to plugins, unknown ones included.
    default:
      return 'plugins';
  }
}
