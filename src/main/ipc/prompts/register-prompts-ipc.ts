/*
 * Lets windows list, save and delete the roles that a PersonaPromptStore keeps. A draft from a
 * page passes parseDraft before it reaches the store, and an id passes isPersonaPromptId. After a
 * save, or a delete that removed something, every app window is sent an update without content, so
 * a window has to ask for the list again.
 */
import { CHANNELS } from '../../../contract/channels.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { hasControlChars } from '../../../shared/display-safe-text.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { isRecord } from '../../../shared/is-record.ts';
import {
  isPersonaPromptId,
  MAX_PERSONA_PROMPT_BYTES,
  type PersonaPromptDraft,
  type PersonaPromptStore,
} from '../../prompts/persona-prompt-store.ts';
import { emit, type Ipc } from '../handle.ts';
import type { MessageWindow } from '../messages.ts';

interface PromptsNeeds extends Pick<Ipc, 'handle'> {
  readonly getAppWindows: () => readonly MessageWindow[];
  readonly personaPromptStore?: PersonaPromptStore;
}

/**
 * Counted in UTF-16 units after the name is trimmed.
 */
const MAX_NAME_CHARS = 80;
/** Leaves room for the front matter. */
const MAX_TEXT_BYTES = MAX_PERSONA_PROMPT_BYTES - 1024;

export function registerPromptsIpc(context: PromptsNeeds): void {
  const { handle, personaPromptStore: store } = context;
  const { prompts } = CHANNELS;
  const announce = () => emit(context.getAppWindows(), prompts.updated, undefined);

  // Without a store both lists are empty and the request still succeeds; saving and deleting fail
  // instead.
  handle(prompts.list, {}, async () => ({
    prompts: ((await store?.list()) ?? []).map(({ id, name, systemPromptAdd, origin }) =>
      definedFields({ id, name, systemPromptAdd, origin }),
    ),
    templates: store?.listTemplates() ?? [],
  }));
  handle(prompts.listSummaries, {}, async () => ({
    prompts: ((await store?.list()) ?? []).map(({ id, name }) => ({ id, name })),
  }));

  handle(prompts.save, {}, async (_sender, prompt) => {
    const draft = parseDraft(prompt);
    if (!draft || !store) return { ok: false, error: 'invalid-persona-prompt' };
    try {
      const { id, name, systemPromptAdd } = await store.save(draft);
      announce();
      // Answers with what the store returned, not with the draft: a new role gets its id there.
      return { ok: true, prompt: { id, name, systemPromptAdd } };
    } catch (error) {
      return { ok: false, error: errorMessageOf(error) };
    }
  });

  handle(prompts.delete, {}, async (_sender, id) => {
    if (!isPersonaPromptId(id) || !store) return { ok: false, error: 'invalid-persona-prompt-id' };
    try {
      const deleted = await store.delete(id);
      // When nothing was deleted the request still succeeds, but windows are not told.
      if (deleted) announce();
      return { ok: true, deleted };
    } catch (error) {
      return { ok: false, error: errorMessageOf(error) };
    }
  });
}

/**
 * Gives undefined for anything that is not a complete draft. The name is trimmed, the text is
 * passed on as written. A missing id means a new role, whereas a bad id refuses the whole draft
 * instead of saving it as new.
 */
function parseDraft(value: unknown): PersonaPromptDraft | undefined {
  if (!isRecord(value) || typeof value.name !== 'string' || typeof value.systemPromptAdd !== 'string') return undefined;
  const { id, systemPromptAdd } = value;
  const name = value.name.trim();
  const isName = name !== '' && name.length <= MAX_NAME_CHARS && !hasControlChars(name);
  // The limit is in bytes, not characters: 1,000 Korean syllables count as 3,000 in UTF-8.
  const isText = systemPromptAdd.trim() !== '' && Buffer.byteLength(systemPromptAdd) <= MAX_TEXT_BYTES;
  if (!isName || !isText) return undefined;
  if (id === undefined) return { name, systemPromptAdd };
  return isPersonaPromptId(id) ? { id, name, systemPromptAdd } : undefined;
}
