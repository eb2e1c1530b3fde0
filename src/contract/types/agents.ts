// Channels of agents and skills: what a running agent tells the window, and what it asks the user.
import type { AgentSpawnFrame, SkillLoadedNotice } from '../../shared/agent-spawn-frame.ts';
import type { AskUserQuestionRequest } from '../../shared/ask-user-question.ts';
import type { CHANNELS } from '../channels.ts';
import type { IpcResult } from '../ipc-result.ts';

export interface AskUserQuestionResponse {
  requestId: string;
  /** One for each question, in order. */
  answers?: readonly { choice?: string; choices?: readonly string[]; freeText?: string }[];
  dismissed?: boolean;
}

declare module '../channel-map.ts' {
  interface RequestMap {
    [CHANNELS.skills.list]: { args: []; answer: { skills: { name: string; description: string }[] } };
    [CHANNELS.askUserQuestion.pending]: { args: []; answer: AskUserQuestionRequest[] };
    [CHANNELS.askUserQuestion.respond]: { args: [response: AskUserQuestionResponse]; answer: IpcResult };
  }
  interface EventMap {
    [CHANNELS.askUserQuestion.request]: AskUserQuestionRequest;
    /** The request has ended, however it did. */
    [CHANNELS.askUserQuestion.timeout]: { requestId: string };
    [CHANNELS.agentSpawn.event]: AgentSpawnFrame;
    [CHANNELS.skillLoad.event]: SkillLoadedNotice;
  }
}
