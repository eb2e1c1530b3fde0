/*
 * Turns an unknown value from a sender into a typed message, or into a refusal that carries one
 * error code. The checks run one after the other and the first that fails decides the code: shape,
 * text, request id, origin, gesture, envelope, persona. What passes is copied field by field, so
 * other keys do not get through. Attachments are handed on unchecked.
 */
import {
  type InputOrigin,
  isChatSendInputOrigin,
  isChatSendRequestId,
  isUserKeyboardOrigin,
} from '../../../shared/chat-origin.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { parseStagedEnvelope, STAGED_ORIGINS, stagedOriginFor } from '../../../shared/staged-origins.ts';
import { type Refusal, refusal } from './contracts.ts';

export interface ChatSendPayload {
  input: string;
  sendRequestId?: string;
  attachments: unknown;
  inputOrigin: InputOrigin;
  userActivation?: true;
  personaPromptId?: string;
  pluginPromptId?: string;
}

const PERSONA_ID_CHARS = 256;

/** Whose words a message holds is claimed by who sends it. The claim has to fit the text and the gesture behind it. */
export function validateChatSendPayload(value: unknown): { ok: true; payload: ChatSendPayload } | Refusal {
  if (!isRecord(value)) return refusal('invalid-payload');
  const { input, sendRequestId, attachments, inputOrigin, personaPromptId, pluginPromptId } = value;
  if (typeof input !== 'string') return refusal('invalid-input');
  if (sendRequestId !== undefined && !isChatSendRequestId(sendRequestId)) return refusal('invalid-input');
  if (!isChatSendInputOrigin(inputOrigin)) return refusal('missing-input-origin');
  // Only a literal `true` counts as a gesture; `1` or `'true'` becomes undefined.
  const userActivation = value['userActivation'] === true || undefined;
  if (isUserKeyboardOrigin(inputOrigin) && !userActivation) return refusal('user-keyboard-required');

  const staged = stagedOriginFor(inputOrigin);
  // White space before the envelope is allowed here. The next line is the other half of the rule:
  // an origin without an envelope of its own may not carry text that parses as one.
  if (staged && !staged.envelopePrefixPattern.test(input.trimStart())) return refusal(staged.missingEnvelopeError);
  if (!staged && parseStagedEnvelope(input)) return refusal('origin-envelope-mismatch');

  if (personaPromptId !== undefined) {
    if (typeof personaPromptId !== 'string' || personaPromptId === '' || personaPromptId.length > PERSONA_ID_CHARS) {
      return refusal('invalid-persona-prompt-id');
    }
    // A persona speaks in the system prompt: only the user gives a turn one.
    if (!mayChoosePersona(inputOrigin)) return refusal('persona-prompt-origin-restricted');
  }
  // A plugin prompt id that does not fit is left out, not refused: `app-emitted` with the id `a:b`
  // passes, and its payload has no id.
  const payload: ChatSendPayload = definedFields({
    input,
    sendRequestId,
    attachments,
    inputOrigin,
    userActivation,
    personaPromptId,
    pluginPromptId:
      inputOrigin === 'plugin-prompt-emitted' && isPluginPromptId(pluginPromptId) ? pluginPromptId : undefined,
  });
  return { ok: true, payload };
}

const mayChoosePersona = (origin: InputOrigin) => origin === 'user-keyboard' || origin === 'queue-auto';

const isPluginPromptId = (value: unknown): value is string =>
  typeof value === 'string' && STAGED_ORIGINS['plugin-prompt-emitted'].sourcePattern.test(`plugin-prompt:${value}`);
