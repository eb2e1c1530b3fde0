/*
 * Shows the task list of a session as a small trigger with a count and the current step, and opens
 * the full numbered list in a popover. The list comes from a session value source whose parser
 * accepts or rejects it as a whole. Count, current step and the offer to dismiss are computed from
 * that list on each render, so they cannot disagree with the rows. Dismissing asks the host to
 * clear the tasks; the panel goes once the source delivers an empty list.
 */
import { useMemo } from 'react';
import { errorMessageOf } from '../../../../../shared/error-message.ts';
import { isRecord } from '../../../../../shared/is-record.ts';
import type { SessionTask } from '../../../../../shared/session-rows.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { Button } from '../../../kit/button.tsx';
import { cn } from '../../../kit/class-names.ts';
import { Icon, type IconName } from '../../../kit/icon.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../../../kit/popover.tsx';
import type { QorApi } from '../../../qor-api.ts';
import { type SessionValueSource, useSessionValue } from './use-session-value.ts';

/**
 * Other statuses are possible, and TaskRow gives them a muted minus.
 */
const LOOKS: Readonly<Record<string, [icon: IconName, tone: string]>> = {
  completed: ['done', 'text-success'],
  in_progress: ['play', 'text-info'],
};

/**
 * The status may be any string here, so code that reads it needs a fallback for values it does not
 * know.
 */
const isTask = (value: unknown): value is SessionTask =>
  isRecord(value) && [value.id, value.content, value.status].every((field) => typeof field === 'string');

/**
 * One malformed entry rejects the whole list. Dropping just that entry would shift the numbers of
 * the steps after it and falsify the count. An empty list passes.
 */
const tasksOf = (value: unknown): readonly SessionTask[] | undefined =>
  Array.isArray(value) && value.every(isTask) ? value : undefined;

interface SessionTasksPanelProps {
  api: Pick<QorApi, 'listSessionTasks' | 'onSessionTasksChanged' | 'clearSessionTasks'>;
  sessionId: string;
}

/** The steps that the agent has set itself: where it is now, and all of them on a click. */
export function SessionTasksPanel({ api, sessionId }: SessionTasksPanelProps) {
  const { t } = useI18n();
  // Memoized so that the hook gets the same source object on each render for as long as the api
  // stays the same.
  const source = useMemo<SessionValueSource<readonly SessionTask[]>>(
    () => ({
      fetch: api.listSessionTasks,
      onChanged: (handler) => api.onSessionTasksChanged((change) => handler({ ...change, value: change.items })),
      parse: tasksOf,
    }),
    [api],
  );
  // No value yet and an empty list are treated alike: the panel is hidden.
  const tasks = useSessionValue(sessionId, source) ?? [];
  if (tasks.length === 0) return null;
  const completed = tasks.filter(({ status }) => status === 'completed').length;
  const running = tasks.findIndex(({ status }) => status === 'in_progress');
  // The step in progress wins, else the first one not completed. For completed, pending,
  // in_progress the index is 2 and the trigger shows step 3; for completed, pending it is 1 and
  // shows step 2. If all are completed it is -1 and the trigger shows the count alone.
  const current = running === -1 ? tasks.findIndex(({ status }) => status !== 'completed') : running;
  const count = `${completed}/${tasks.length}`;
  // Offered once all tasks are completed. A rejected call is logged and the list stays as it is.
  const dismiss = () =>
    api.clearSessionTasks(sessionId).catch((error: unknown) => {
      console.warn('session-tasks dismiss failed:', errorMessageOf(error));
    });
  return (
    <Popover>
      <PopoverTrigger
        data-testid="session-tasks-panel"
        data-session-id={sessionId}
        title={t('sessionTasksPanel.panelTitle')}
        className="flex h-6 min-w-0 items-center gap-1.5 rounded-control px-1 hover:bg-accent/60"
      >
        <Icon name="tasks" className="size-3.5! text-muted-foreground" />
        <span className="shrink-0 tabular-nums">{count}</span>
        {current !== -1 && (
          <span data-testid="session-tasks-collapsed-active" className="truncate text-muted-foreground">
            {`${current + 1}. ${tasks[current]!.content}`}
          </span>
        )}
      </PopoverTrigger>
      <PopoverContent side="top" align="start" data-testid="session-tasks-list" className="w-88! p-1!">
        <header className="flex min-h-8 items-center gap-2 px-2">
          <h3 className="flex-1 text-meta font-medium text-muted-foreground">{t('sessionTasksPanel.panelTitle')}</h3>
          <span className="text-meta text-muted-foreground tabular-nums">{count}</span>
          {completed === tasks.length && (
            <Button
              size="icon-xs"
              variant="ghost"
              data-testid="session-tasks-dismiss"
              aria-label={t('sessionTasksPanel.dismissTitle')}
              title={t('sessionTasksPanel.dismissTitle')}
              onClick={() => void dismiss()}
            >
              <Icon name="close" />
            </Button>
          )}
        </header>
        <ol className="max-h-80 overflow-y-auto">
          {tasks.map((task, index) => (
            <TaskRow key={task.id} task={task} position={index + 1} />
          ))}
        </ol>
      </PopoverContent>
    </Popover>
  );
}

/**
 * The position counts from 1, like the number in the trigger, so the two agree for the current
 * step.
 */
function TaskRow({ task: { content, status }, position }: { task: SessionTask; position: number }) {
  const { t } = useI18n();
  const [icon, tone] = LOOKS[status] ?? ['minus', 'text-muted-foreground'];
  return (
    <li
      data-testid={status === 'in_progress' ? 'session-tasks-active-row' : 'session-tasks-row'}
      data-status={status}
      data-index={position}
      className="flex gap-2 px-2 py-1.5"
    >
      <span className="w-4 shrink-0 text-right text-muted-foreground tabular-nums">{position}</span>
      <span className="flex h-[1lh] shrink-0 items-center" title={t(`sessionTasksPanel.status.${status}`)}>
        <Icon name={icon} className={tone} />
        <span className="sr-only">{t(`sessionTasksPanel.status.${status}`)}</span>
      </span>
      <span className={cn('min-w-0 wrap-anywhere', status === 'completed' && 'text-muted-foreground line-through')}>
        {content}
      </span>
    </li>
  );
}
