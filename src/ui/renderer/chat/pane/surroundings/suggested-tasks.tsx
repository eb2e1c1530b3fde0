/*
 * Offers tasks to start a conversation with, taken from a provider that the window supplies as a
 * service. useTasks asks the provider again whenever the provider, the language or the attempt
 * count changes, and gives back a listing that is loading, failed or ready. The component draws
 * placeholders, a retry button or the tasks accordingly, and hands the chosen task to onChoose.
 */
import { useEffect, useMemo, useState } from 'react';
import type { Locale } from '../../../../../i18n/locale.ts';
import type { Translate } from '../../../../../i18n/runtime.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { Button } from '../../../kit/button.tsx';
import { Icon, type IconName, icons } from '../../../kit/icon.tsx';
import { useWindowService } from '../../../shell/window-services.ts';

export interface SuggestedTask {
  id: string;
  source: string;
  title: string;
  prompt: string;
  icon?: string;
}

/**
 * A provider receives the signal so that it can stop work nobody waits for; the caller ignores
 * late answers whether or not it does.
 */
export interface SuggestedTaskProvider {
  id: string;
  list: (context: { locale: Locale; t: Translate; signal: AbortSignal }) => Promise<readonly SuggestedTask[]>;
}

/**
 * Adds the key to the shared interface, so that useWindowService('suggestedTasks') is typed.
 */
declare module '../../../shell/window-services.ts' {
  interface WindowServices {
    suggestedTasks: SuggestedTaskProvider;
  }
}

/**
 * Each id is also part of two translation keys: 'explain' needs suggestedTasks.explainTitle and
 * suggestedTasks.explainPrompt. The loading state draws one placeholder per row of this list,
 * whichever provider is in use.
 */
const DEFAULT_TASKS: readonly [id: string, icon: IconName][] = [
  ['explain', 'folderOpen'],
  ['research', 'globe'],
  ['fix', 'tool'],
  ['plan', 'tasks'],
];

export const defaultSuggestedTasks: SuggestedTaskProvider = {
  id: 'default',
  list: async ({ t }) =>
    DEFAULT_TASKS.map(([id, icon]) => ({
      id,
      source: 'default',
      icon,
      title: t(`suggestedTasks.${id}Title`),
      prompt: t(`suggestedTasks.${id}Prompt`),
    })),
};

type Listing = { state: 'loading' | 'error' } | { state: 'ready'; tasks: readonly SuggestedTask[] };

/** Ways to begin, for a conversation in which nothing was said yet. */
export function SuggestedTasks({ onChoose }: { onChoose: (task: SuggestedTask) => void }) {
  const { t } = useI18n();
  const { listing, retry } = useTasks();
  const tasks = listing.state === 'ready' ? listing.tasks : [];
  // A provider with no tasks hides the whole section, heading included; loading and failure keep
  // it on screen.
  if (listing.state === 'ready' && tasks.length === 0) return null;
  return (
    <section
      data-testid="suggested-tasks"
      data-state={listing.state}
      aria-busy={listing.state === 'loading'}
      className="flex flex-col gap-2"
    >
      <h3 className="text-meta font-medium text-muted-foreground">{t('suggestedTasks.heading')}</h3>
      {listing.state === 'error' && (
        <p className="flex items-center gap-2 text-ui">
          {t('suggestedTasks.error')}
          <Button size="sm" variant="outline" data-testid="suggested-tasks-retry" onClick={retry}>
            {t('suggestedTasks.retry')}
          </Button>
        </p>
      )}
      <div className="grid gap-2 @min-[560px]:grid-cols-2">
        {listing.state === 'loading' && (
          <>
            <span className="sr-only">{t('suggestedTasks.loading')}</span>
            {DEFAULT_TASKS.map(([id]) => (
              <span key={id} aria-hidden="true" className="h-12 rounded-card bg-muted" />
            ))}
          </>
        )}
        {tasks.map((task) => (
          <button
            key={task.id}
            type="button"
            data-testid="suggested-task"
            data-task-id={task.id}
            title={task.prompt}
            onClick={() => onChoose(task)}
            className="flex min-h-12 items-center gap-2.5 rounded-card border border-border-subtle bg-card px-3 text-left text-ui hover:bg-accent/60"
          >
            <Icon name={iconOf(task)} className="text-muted-foreground" />
            <span className="min-w-0">{task.title}</span>
          </button>
        ))}
      </div>
    </section>
  );
}

/**
 * The icon is a free string from the provider. Object.hasOwn keeps inherited names such as
 * 'toString' from passing as icons; those and unknown names become 'sparkles'.
 */
const iconOf = ({ icon = '' }: SuggestedTask): IconName =>
  Object.hasOwn(icons, icon) ? (icon as IconName) : 'sparkles';

function useTasks() {
  const { locale, t } = useI18n();
  const provider = useWindowService('suggestedTasks');
  const [attempt, setAttempt] = useState(0);
  // The identity of this object stands for one request. attempt is in it only so that a retry,
  // with all else equal, makes a new object and runs the effect again.
  const request = useMemo(() => ({ provider, locale, t, attempt }), [provider, locale, t, attempt]);
  const [answer, setAnswer] = useState<{ request: object; listing: Listing }>();
  useEffect(() => {
    const loading = new AbortController();
    const { signal } = loading;
    // After the cleanup has aborted a request, neither its answer nor its failure may replace that
    // of a newer one.
    const settle = (listing: Listing) => !signal.aborted && setAnswer({ request, listing });
    request.provider.list({ locale: request.locale, t: request.t, signal }).then(
      (tasks) => settle({ state: 'ready', tasks }),
      (error: unknown) => {
        // A rejection caused by the abort itself is expected and stays out of the log.
        if (!signal.aborted) console.warn(`[suggested-tasks] provider "${request.provider.id}" failed`, error);
        settle({ state: 'error' });
      },
    );
    return () => loading.abort();
  }, [request]);
  // An answer to an earlier request counts as loading already in the render that makes the new
  // one, without a state update to reset it.
  const listing: Listing = answer?.request === request ? answer.listing : { state: 'loading' };
  return { listing, retry: () => setAttempt(attempt + 1) };
}
