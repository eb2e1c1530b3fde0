/*
 * Lets a page read and clear a conversation's tasks, and read, pause, resume or clear its goal.
 * Calls name the session they mean, while changes to tasks and goals arrive on two separate event
 * channels.
 */
import type { PayloadOf } from '../contract/channel-map.ts';
import { CHANNELS } from '../contract/app-contract.ts';
import type { Channels } from './channels.ts';

const { sessionGoal: goal, sessionTasks: tasks } = CHANNELS;

/** What the agent of a conversation works towards, and the list it keeps of its steps. */
export const sessionWorkSurface = ({ invoke, subscribe }: Channels) => ({
  listSessionTasks: (sessionId: string) => invoke(tasks.list, sessionId),
  clearSessionTasks: (sessionId: string) => invoke(tasks.clear, sessionId),
  // No session is given when subscribing and nothing is filtered here, so a handler must itself
  // pick out the changes that concern it.
  onSessionTasksChanged: (handler: (change: PayloadOf<typeof tasks.changed>) => void) =>
    subscribe(tasks.changed, handler),
  getSessionGoal: (sessionId: string) => invoke(goal.get, sessionId),
  pauseSessionGoal: (sessionId: string) => invoke(goal.pause, sessionId),
  resumeSessionGoal: (sessionId: string) => invoke(goal.resume, sessionId),
  clearSessionGoal: (sessionId: string) => invoke(goal.clear, sessionId),
  onSessionGoalChanged: (handler: (change: PayloadOf<typeof goal.changed>) => void) => subscribe(goal.changed, handler),
});
