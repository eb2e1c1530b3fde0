/*
 * Lets a page say which surface it shows, and follow or steer tasks that run with remote agents.
 * Reading targets, status and tasks needs no proof. Sending work or acting on a task adds a
 * keyboard intent, read synchronously during the call.
 */
import { CHANNELS } from '../contract/app-contract.ts';
import type { RemoteTaskAction } from '../contract/types/remote-a2a.ts';
import type { PaneSurface } from '../contract/types/side-chat.ts';
import type { Channels } from './channels.ts';
import { ipcUserKeyboardIntent } from './user-intent.ts';

const { remoteA2a, surface } = CHANNELS;

export const activeSurface = ({ invoke }: Channels) => ({
  // Null is allowed as well as a surface, so a page can also report that none is shown.
  setActiveSurface: (shown: PaneSurface | null) => invoke(surface.setActive, shown),
});

/** Work that agents elsewhere do for the user. What is sent there is sent in the click or key handler itself. */
export const remoteWorkSurface = ({ invoke }: Channels) => ({
  targets: () => invoke(remoteA2a.targets),
  status: () => invoke(remoteA2a.status),
  tasks: () => invoke(remoteA2a.tasks),
  task: (taskHandle: string) => invoke(remoteA2a.task, { taskHandle }),
  send: (targetAgentId: string, userIntent: string) =>
    invoke(remoteA2a.send, { targetAgentId, userIntent, intentToken: ipcUserKeyboardIntent() }),
  // The text is left out of the message only when it is undefined: cancelling 't1' sends action,
  // taskHandle and intentToken. An empty text would still be sent.
  action: (action: RemoteTaskAction, taskHandle: string, userIntent?: string) =>
    invoke(remoteA2a.action, {
      action,
      taskHandle,
      ...(userIntent !== undefined && { userIntent }),
      intentToken: ipcUserKeyboardIntent(),
    }),
});
