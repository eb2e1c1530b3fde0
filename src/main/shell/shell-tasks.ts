import type { ShellTask } from '../../contract/types/chat.ts';
import { backgroundShellManager } from './background-shells.ts';
import { foregroundTasks } from './bash-run.ts';
import { sessionFolders } from './session-folders.ts';

// The commands of a conversation, as its window lists and steers them.

export const listShellTasks = (sessionId: string): ShellTask[] => [
  ...ofSession(sessionId).map(([, task]) => task.snapshot()),
  ...backgroundShellManager.list(sessionId),
];

type Controlled = { ok: true; shellId: string } | { ok: false; error: string };

export function controlShellTask(sessionId: string, action: 'background' | 'stop', shellId?: string): Controlled {
  const unknown = { ok: false, error: 'shell-not-found' } as const;
  if (action === 'background') {
    const tasks = ofSession(sessionId);
    const task = shellId === undefined ? tasks.at(-1) : tasks.find(([id]) => id === shellId);
    return task?.[1].background() ?? unknown;
  }
  if (shellId === undefined || !backgroundShellManager.stop(sessionId, shellId)) return unknown;
  return { ok: true, shellId };
}

const ofSession = (sessionId: string) => [...foregroundTasks].filter(([, task]) => task.sessionId === sessionId);

/** Nothing that an ended conversation started goes on, and no folder of it is remembered. */
export async function endShellSessions(isEnded: (sessionId: string) => boolean): Promise<void> {
  sessionFolders.forget(isEnded);
  await backgroundShellManager.endSessions(isEnded);
}
