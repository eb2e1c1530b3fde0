/*
 * Gives a page its side of the talk with agents: events come in through subscribe, requests go out
 * through invoke. A question can reach the page as an event or through the list of pending ones,
 * its answer leaves as a request of its own, and a timeout is announced separately.
 */
import type { PayloadOf } from '../contract/channel-map.ts';
import { CHANNELS } from '../contract/app-contract.ts';
import type { AskUserQuestionResponse } from '../contract/types/agents.ts';
import type { Channels } from './channels.ts';

const { askUserQuestion, agentSpawn, skillLoad } = CHANNELS;
/**
 * Derives the payload from the channel constant, so a changed contract shows up as a type error in
 * the handlers.
 */
type Handler<C> = (payload: PayloadOf<C>) => void;

/** What running agents tell the window, and what they ask the user. Each window hears of all conversations. */
export const agentEventsSurface = ({ invoke, subscribe }: Channels) => ({
  onAskUserQuestion: (handler: Handler<typeof askUserQuestion.request>) => subscribe(askUserQuestion.request, handler),
  respondAskUserQuestion: (response: AskUserQuestionResponse) => invoke(askUserQuestion.respond, response),
  listPendingAskUserQuestions: () => invoke(askUserQuestion.pending),
  onAskUserQuestionTimeout: (handler: Handler<typeof askUserQuestion.timeout>) =>
    subscribe(askUserQuestion.timeout, handler),
  onAgentSpawnEvent: (handler: Handler<typeof agentSpawn.event>) => subscribe(agentSpawn.event, handler),
  onSkillLoaded: (handler: Handler<typeof skillLoad.event>) => subscribe(skillLoad.event, handler),
});
