// Channels of persona prompts.
import type { CHANNELS } from '../channels.ts';
import type { IpcResult } from '../ipc-result.ts';

/** A role that the agent takes for a message: a name, and what the system prompt says about it. */
export interface PersonaPrompt {
  id: string;
  name: string;
  systemPromptAdd: string;
  /** The installed package that it came with. */
  origin?: string;
}

/** A prompt of a package that is sent as a message of its own. */
export interface PromptTemplate {
  id: string;
  name: string;
  packageName: string;
  description?: string;
  argumentHint?: string;
}

declare module '../channel-map.ts' {
  interface RequestMap {
    [CHANNELS.prompts.list]: { args: []; answer: { prompts: PersonaPrompt[]; templates: PromptTemplate[] } };
    [CHANNELS.prompts.listSummaries]: { args: []; answer: { prompts: Pick<PersonaPrompt, 'id' | 'name'>[] } };
    /** Without an id it is a new one. */
    [CHANNELS.prompts.save]: {
      args: [prompt: Omit<PersonaPrompt, 'id' | 'origin'> & { id?: string }];
      answer: IpcResult<{ prompt: Omit<PersonaPrompt, 'origin'> }>;
    };
    [CHANNELS.prompts.delete]: { args: [id: string]; answer: IpcResult<{ deleted: boolean }> };
  }
  interface EventMap {
    [CHANNELS.prompts.updated]: undefined;
  }
}
