/*
 * Searches the audit records and lists what was found, with the full record behind each line.
 * Typing changes just the draft; submitting turns the draft into the filter, and a new filter
 * makes useAnswer ask again. Asking for more raises the limit of the same filter, so the longer
 * list is fetched from its beginning. The helpers at the end turn fields of unknown type into
 * text.
 */
import { useCallback, useState } from 'react';
import type { AuditSearchFilter } from '../../../../contract/types/audit.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Input } from '../../kit/form.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { ErrorLine } from '../blocks/error-line.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { useAnswer } from './use-answer.ts';

/**
 * Both the first limit and what each request for more adds: 50, 100, 150.
 */
const PAGE = 50;

/** Everything that agents did and that was decided about them, the newest first. */
export function AuditSearchSection() {
  const { t, locale } = useI18n();
  const api = useWindowService('api');
  const [draft, setDraft] = useState<AuditSearchFilter>({});
  // Kept apart from the draft, so typing does not start a search, and asking for more does not
  // pick up words that were never submitted.
  const [filter, setFilter] = useState<AuditSearchFilter>({ limit: PAGE });
  // The callback has to stay the same between renders. A new one each time would make useAnswer
  // ask again after every answer, without end.
  const answer = useAnswer(useCallback(() => api.audit.search(filter), [api, filter]));
  // Undefined while the first answer is awaited, after a failure, and for an answer that carries
  // no entries.
  const found = answer !== 'failed' && answer && 'entries' in answer ? answer : undefined;
  // The name is both the key in the draft and the field of the filter. An unset field shows as an
  // empty text, which keeps the input controlled from the start.
  const field = (name: 'dateFrom' | 'dateTo' | 'type' | 'textSearch', label: string, type = 'text') => (
    <Input
      type={type}
      aria-label={label}
      placeholder={label}
      className={name === 'textSearch' ? 'min-w-40 flex-1' : 'w-36!'}
      value={draft[name] ?? ''}
      onChange={(event) => setDraft({ ...draft, [name]: event.target.value })}
    />
  );
  return (
    <SettingsSection anchor="audit-search" title={t('auditTab.searchTitle')}>
      <form
        className="flex flex-wrap items-center gap-2"
        onSubmit={(event) => {
          // Otherwise the browser would submit the form itself and load the page anew.
          event.preventDefault();
          // Blank fields are left out instead of being searched for: a type of one space and the
          // text "rm" become a filter with just the text and the limit.
          const given = Object.entries(draft).filter(([, value]) => String(value).trim() !== '');
          // Starts again at the first 50. The object is new even when nothing was edited, so
          // submitting again repeats the search.
          setFilter({ ...Object.fromEntries(given), limit: PAGE });
        }}
      >
        {field('textSearch', t('auditTab.searchText'))}
        {field('type', t('auditTab.searchType'))}
        {field('dateFrom', t('auditTab.searchFrom'), 'date')}
        {field('dateTo', t('auditTab.searchTo'), 'date')}
        <Button type="submit" size="sm" variant="outline">
          {t('auditTab.searchButton')}
        </Button>
      </form>
      {answer === 'failed' && <ErrorLine>{t('auditTab.searchFailed')}</ErrorLine>}
      {found && (
        <p role="status" className="text-meta text-muted-foreground">
          {t('auditTab.searchCount', { shown: found.entries.length, total: found.total })}
        </p>
      )}
      {found && found.entries.length > 0 && (
        <ul className="overflow-hidden rounded-card border border-border">
          {found.entries.map((entry, index) => (
            <li key={index} className="border-t border-border-subtle first:border-t-0">
              <details>
                <summary className="focus-inside flex items-baseline gap-3 px-3 py-1.5 hover:bg-accent/60">
                  <time className="w-32 shrink-0 text-meta text-muted-foreground tabular-nums">
                    {timeOf(entry, locale)}
                  </time>
                  <span className="shrink-0 font-medium">{textOf(entry.type ?? entry.decision)}</span>
                  <span className="min-w-0 truncate text-meta text-muted-foreground">
                    {[entry.toolName ?? entry.tool, entry.input ?? entry.output]
                      .map(textOf)
                      .filter(Boolean)
                      .join(' · ')}
                  </span>
                </summary>
                <pre data-selectable className="max-h-64 overflow-auto bg-code-bg px-3 py-2 text-meta">
                  {JSON.stringify(entry, null, 2)}
                </pre>
              </details>
            </li>
          ))}
        </ul>
      )}
      {found && found.entries.length < found.total && (
        <Button
          size="sm"
          variant="ghost"
          className="w-fit"
          onClick={() => setFilter({ ...filter, limit: (filter.limit ?? PAGE) + PAGE })}
        >
          {t('auditTab.searchMore')}
        </Button>
      )}
    </SettingsSection>
  );
}

/**
 * Gives an empty text for objects, numbers and missing fields, which the summary line then drops;
 * the details still show them as JSON.
 */
const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

/** Conversations and permissions keep records of their own, each with its own names. */
function timeOf({ timestamp, ts }: Record<string, unknown>, locale: string): string {
  // A record without either time gives an empty text here and so an invalid date, which is shown
  // as nothing.
  const time = new Date(textOf(timestamp ?? ts));
  return Number.isNaN(time.getTime()) ? '' : time.toLocaleString(locale, { dateStyle: 'short', timeStyle: 'short' });
}
