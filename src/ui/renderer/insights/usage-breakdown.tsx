/*
 * Draws a month's token counts in two sections, by provider and by model, each with one table for
 * API usage and one for the user's plans. The top component turns the differently named fields of
 * the summary into one row shape, so that sections and tables need not know where a row came from.
 * Loading and error states appear only as a line of text in a section that has no rows.
 */
import type { ReactNode } from 'react';
import type { UsageSummary } from '../../../shared/models/usage-summary.ts';
import { useI18n } from '../i18n-provider.tsx';

/**
 * Any list may be missing, which counts as empty; a caller can pass the plans alone.
 */
type Lists = Partial<Pick<UsageSummary, 'perVendor' | 'perModel'>> & {
  subscription?: Partial<Pick<UsageSummary['subscription'], 'perRuntime' | 'perModel'>>;
};

export interface UsageBreakdownProps {
  summary?: Lists | undefined;
  monthLabel: string;
  loading?: boolean;
  error?: boolean;
}

/**
 * The common shape of all four lists. Provider rows leave the owner out, model rows carry the
 * vendor or plan provider in it.
 */
interface UsageRow {
  /** Stands before the name, muted: whose model it is. */
  owner?: string;
  name: string;
  totalTokens: number;
}

// The tokens of a month by provider and by model. Those of the user's own plans stand apart: they cost nothing more.
export function UsageBreakdown({ summary = {}, monthLabel, loading = false, error = false }: UsageBreakdownProps) {
  const { t } = useI18n();
  // The defaults apply at each level, so a missing summary ends up as four empty lists and not as
  // an exception.
  const { perVendor = [], perModel = [], subscription = {} } = summary;
  const { perRuntime = [], perModel: planModels = [] } = subscription;
  // Chosen once for both sections. Loading wins over an error, and without either flag the text
  // says that there is no data.
  const emptyText = t(`usageDashboard.${loading ? 'loading' : error ? 'loadError' : 'noData'}`);
  const shared = { monthLabel, emptyText };
  return (
    <div data-testid="insights-monthly-usage-breakdown" className="@container">
      <div className="grid gap-8 @min-[40rem]:grid-cols-2">
        <UsageSection
          {...shared}
          name="provider"
          title={t('usageDashboard.perVendor')}
          column={t('usageDashboard.colVendor')}
          api={perVendor.map(({ vendor, totalTokens }) => ({ name: vendor, totalTokens }))}
          plans={perRuntime.map(({ provider, totalTokens }) => ({ name: provider, totalTokens }))}
          planColumn={t('usageDashboard.subscriptionRuntime')}
        />
        <UsageSection
          {...shared}
          name="model"
          title={t('usageDashboard.perModel')}
          column={t('usageDashboard.colModel')}
          api={perModel.map(({ vendor, model, totalTokens }) => ({ owner: vendor, name: model, totalTokens }))}
          plans={planModels.map(({ provider, model, totalTokens }) => ({ owner: provider, name: model, totalTokens }))}
          planColumn={t('usageDashboard.colModel')}
        />
      </div>
    </div>
  );
}

interface UsageSectionProps {
  /**
   * Becomes part of the test ids: 'model' gives insights-model-usage, insights-api-model-usage and
   * insights-subscription-model-usage.
   */
  name: 'provider' | 'model';
  title: string;
  monthLabel: string;
  emptyText: string;
  column: string;
  /**
   * Heads the table of plans, which in the provider section differs from the heading of the API
   * table.
   */
  planColumn: string;
  api: readonly UsageRow[];
  plans: readonly UsageRow[];
}

function UsageSection(props: UsageSectionProps): ReactNode {
  const { name, title, monthLabel, emptyText, column, planColumn, api, plans } = props;
  const { t } = useI18n();
  // A table is left out when its list is empty, and the plans' heading goes with it. The empty
  // text needs both lists to be empty, so rows already at hand stay visible without a loading or
  // error note.
  return (
    <section data-testid={`insights-${name}-usage`} className="flex min-w-0 flex-col gap-3">
      <header>
        <h2 className="text-read font-semibold">{title}</h2>
        <p className="text-meta text-muted-foreground">{monthLabel}</p>
      </header>
      {api.length > 0 && <UsageTable testId={`insights-api-${name}-usage`} label={column} rows={api} />}
      {plans.length > 0 && (
        <>
          <h3 className="pt-2 text-meta font-medium text-muted-foreground">
            {t('usageDashboard.subscriptionUsageTitle')}
          </h3>
          <UsageTable testId={`insights-subscription-${name}-usage`} label={planColumn} rows={plans} />
        </>
      )}
      {api.length + plans.length === 0 && <p className="text-ui text-muted-foreground">{emptyText}</p>}
    </section>
  );
}

interface UsageTableProps {
  testId: string;
  label: string;
  rows: readonly UsageRow[];
}

/**
 * Owner and name together form the row key, so a pair must not occur twice in one table; the same
 * model name under two owners is fine. Counts are grouped by the locale in force: 1234567 reads
 * 1,234,567 in English.
 */
export function UsageTable({ testId, label, rows }: UsageTableProps) {
  const { t, locale } = useI18n();
  return (
    <table data-testid={testId} className="w-full table-fixed text-ui">
      <thead className="text-left text-meta text-muted-foreground">
        <tr className="border-b border-border-subtle">
          <th className="py-1 font-medium">{label}</th>
          <th className="w-32 py-1 text-right font-medium">{t('usageDashboard.colTokens')}</th>
        </tr>
      </thead>
      <tbody>
        {rows.map(({ owner, name, totalTokens }) => (
          <tr key={`${owner}/${name}`} className="border-b border-border-subtle last:border-b-0">
            <td className="truncate py-1.5 pr-2" title={owner ? `${owner}/${name}` : name}>
              {owner && <span className="text-muted-foreground">{owner}/</span>}
              {name}
            </td>
            <td className="py-1.5 text-right tabular-nums">{totalTokens.toLocaleString(locale)}</td>
          </tr>
        ))}
      </tbody>
    </table>
  );
}
