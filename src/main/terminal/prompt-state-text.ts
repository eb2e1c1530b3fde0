import type { PromptState } from './block-tracker.ts';

/** Why nothing is typed for an agent, for each state but the one in which it may. */
export const PROMPT_STATE_TEXT: Readonly<Record<Exclude<PromptState, 'ready'>, string>> = {
  exited: 'its shell has ended',
  'no-shell-integration': 'its shell does not report its prompts',
  'command-running': 'a command is still running',
  'no-bracketed-paste': 'its shell does not take pasted text as one piece',
  'pending-input': 'something is being typed there',
  'vi-editing-mode': 'its line editor is in vi mode',
  'not-found-handler': 'its shell starts a search for unknown commands',
  'between-prompts': 'its shell has not drawn its prompt yet',
  'shell-starting': 'its shell is still starting',
  'no-prompt-end-marker': 'its shell does not tell where its prompt ends',
};
