import { definedFields } from '../../../shared/defined-fields.ts';
import { type PersonaPrompt, type PersonaPromptStorePort, type Refusal, refusal } from './contracts.ts';

/** The persona that a message was sent to, for the system prompt of its turn. */
export async function lookupPersonaPrompt(
  store: PersonaPromptStorePort | undefined,
  personaPromptId?: string,
): Promise<{ ok: true; rolePrompt?: PersonaPrompt } | Refusal> {
  if (personaPromptId === undefined) return { ok: true };
  try {
    const prompt = await store?.get(personaPromptId);
    if (!prompt) return refusal('persona-prompt-not-found');
    const { id, name, systemPromptAdd, origin } = prompt;
    return { ok: true, rolePrompt: definedFields({ id, name, systemPromptAdd, origin }) };
  } catch {
    return refusal('invalid-persona-prompt-id');
  }
}
