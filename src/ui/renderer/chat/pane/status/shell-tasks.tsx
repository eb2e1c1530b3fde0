/*
 * Offers the running shell commands of a session in a popover, with buttons to send one to the
 * background or to stop it. A ShellTaskList holds the state, and the component draws its
 * snapshots, tells it which session to follow and passes it the popover's open flag. A keyboard
 * shortcut in the composer reaches the same list without the popover being open first.
 */
import { useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react';
import type { ChatGroupSurface } from '../../../../../bridge/globals.ts';
import type { ShellTask } from '../../../../../contract/types/chat.ts';
import { matchesShortcut, useShortcutLabel } from '../../../hooks/shortcut-store.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { Button } from '../../../kit/button.tsx';
import { Icon } from '../../../kit/icon.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../../../kit/popover.tsx';
import type { ComposerHandle } from '../../composer/composer-draft.ts';
import { ShellTaskList } from './shell-task-list.ts';

interface ShellTasksProps {
  api: Pick<ChatGroupSurface, 'chatListShellTasks' | 'chatControlShellTask'>;
  sessionId: string;
  composer: Pick<ComposerHandle, 'textarea'>;
}

/** The commands that the agent has running. One that it waits for can be sent to the background. */
export function ShellTasks({ api, sessionId, composer }: ShellTasksProps) {
  const { t } = useI18n();
  const shortcut = useShortcutLabel('composer.backgroundCommand') ?? '';
  // One list for the life of the component. A change of session goes through follow instead of a
  // new list, so the subscription below stays valid.
  const [list] = useState(() => new ShellTaskList(api));
  // On a change of session React runs the old cleanup first, which closes and empties the list,
  // and then follows the new session. The other order would reset the state of the session just
  // taken up.
  useEffect(() => list.follow(sessionId), [list, sessionId]);
  const { tasks, unavailable, isActing, isOpen } = useSyncExternalStore(list.subscribe, list.getSnapshot);
  // An effect event reads the current composer at the time of the key press, so the window
  // listener below can be added once and need not be renewed on each render.
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    // A held key would otherwise send the request again and again, and a key press during input
    // method composition belongs to the text being composed.
    if (event.defaultPrevented || event.repeat || event.isComposing) return;
    // The listener sits on the window and hears keys from everywhere, so the target has to be the
    // text area of this very composer. The shortcut does nothing while the focus is in another
    // field.
    if (event.target !== composer.textarea() || !matchesShortcut('composer.backgroundCommand', event)) return;
    event.preventDefault();
    // Sends no shell id, unlike the buttons in the rows, which name their command. The list opens
    // as part of the action, so the user sees the result.
    void list.act('background');
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => onKeyDown(event);
    window.addEventListener('keydown', listen);
    return () => window.removeEventListener('keydown', listen);
  }, []);
  // Both texts that mention the shortcut get the same label, which is empty when the shortcut has
  // none.
  const hints = { shortcut };
  return (
    <Popover open={isOpen} onOpenChange={list.setOpen}>
      <PopoverTrigger
        data-testid="shell-tasks-trigger"
        aria-label={t('shellTasks.title')}
        title={t('shellTasks.shortcut', hints)}
        className="flex size-6 shrink-0 items-center justify-center rounded-control hover:bg-accent/60"
      >
        <Icon name="terminal" className="size-3.5!" />
      </PopoverTrigger>
      <PopoverContent side="top" align="start" className="flex max-h-96 w-96! flex-col gap-2 p-3!">
        <h3 className="font-medium">{t('shellTasks.title')}</h3>
        <p className="text-meta text-muted-foreground text-pretty">
          {t('shellTasks.shortcut', hints)} {t('shellTasks.limits', hints)}
        </p>
        {unavailable && <p role="alert">{t('shellTasks.unavailable')}</p>}
        {tasks.length === 0 && !unavailable && <p className="text-muted-foreground">{t('shellTasks.empty')}</p>}
        <ul className="flex min-h-0 flex-col gap-2 overflow-y-auto">
          {tasks.map((task) => (
            <TaskRow
              key={task.shellId}
              task={task}
              disabled={isActing}
              onAct={(...action) => void list.act(...action)}
            />
          ))}
        </ul>
      </PopoverContent>
    </Popover>
  );
}

interface TaskRowProps {
  task: ShellTask;
  /**
   * Set for all rows at once while an action is pending, because the list ignores a second action
   * until the first is answered.
   */
  disabled: boolean;
  onAct: (action: 'background' | 'stop', shellId: string) => void;
}

/**
 * Draws what the task itself permits. With canBackground false and canStop true there is just the
 * stop button, and with both false the row of buttons is left out. Output is folded away and
 * missing altogether when empty; the note on truncated output sits inside the fold, so it needs
 * some output to appear.
 */
function TaskRow({ task, disabled, onAct }: TaskRowProps) {
  const { t } = useI18n();
  const { shellId, command, status, backgrounded, canBackground, canStop, output, outputTruncated } = task;
  return (
    <li className="flex flex-col gap-1.5 rounded-control border border-border-subtle p-2">
      <code className="font-mono text-meta wrap-anywhere">{command}</code>
      <span className="text-meta text-muted-foreground">
        {`${t(`shellTasks.${status}`)} · ${t(backgrounded ? 'shellTasks.background' : 'shellTasks.foreground')}`}
      </span>
      {(canBackground || canStop) && (
        <span className="flex flex-wrap gap-2">
          {canBackground && (
            <Button size="sm" variant="outline" disabled={disabled} onClick={() => onAct('background', shellId)}>
              {t('shellTasks.moveBackground')}
            </Button>
          )}
          {canStop && (
            <Button size="sm" variant="outline" disabled={disabled} onClick={() => onAct('stop', shellId)}>
              {t('shellTasks.stop')}
            </Button>
          )}
        </span>
      )}
      {output && (
        <details>
          <summary className="text-meta">{t('shellTasks.output')}</summary>
          <pre className="mt-1 max-h-40 overflow-auto rounded-code bg-code-bg p-2 font-mono text-meta">{output}</pre>
          {outputTruncated && <p className="text-meta text-muted-foreground">{t('shellTasks.outputPreview')}</p>}
        </details>
      )}
    </li>
  );
}
