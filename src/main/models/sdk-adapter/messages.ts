/*
 * Translates stored chat rows into the messages of the AI SDK, in order. Tool-result images that
 * cannot stay in their result wait in a shared list until the run of results is over; they then go
 * out in a user message, which the next user row joins if it follows directly. Rows that leave
 * nothing to send are skipped. The order of flush and push matters, because a waiting image must
 * come before whatever follows its result.
 */
import type { FilePart, ImagePart, ModelMessage, TextPart, ToolModelMessage, UserModelMessage } from 'ai';
import type {
  AssistantMessage,
  ChatMessage,
  ToolResultMessage,
  UserContentPart,
} from '../../../shared/chat-message.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { keptThinkingBlocks } from '../../conversation/history/request-estimate.ts';
import { createLogger } from '../../logging/logger.ts';

const log = createLogger('models');

/** How the image of a tool result travels: inside the result, or in a user message of its own behind the results. */
export type ToolResultImageWire = 'native' | 'derived-user';

type UserPart = TextPart | ImagePart | FilePart;
type ResultWithImage = ToolResultMessage & { image: NonNullable<ToolResultMessage['image']> };

/**
 * Decides the default image wire; a caller of toSdkMessages can override it.
 */
export const carriesToolResultImages = (protocol: string) => protocol === 'claude' || protocol === 'azure-foundry';

export function toSdkMessages(
  rows: readonly ChatMessage[],
  protocol = 'claude',
  imageWire: ToolResultImageWire = carriesToolResultImages(protocol) ? 'native' : 'derived-user',
): ModelMessage[] {
  const messages: ModelMessage[] = [];
  // Images wait here so that several results in a row stay together, with no user message between
  // them.
  const pending: ResultWithImage[] = [];
  // One warning for each conversion, however many calls are malformed.
  let warnedOfInput = false;

  const flush = (): UserModelMessage | undefined => {
    if (pending.length === 0) return undefined;
    // splice(0) empties the list while handing over its rows, so no image is sent twice.
    const message: UserModelMessage = { role: 'user', content: pending.splice(0).flatMap(imageIntroduction) };
    messages.push(message);
    return message;
  };
  const appendUser = (parts: UserPart[]) => {
    // A user row with nothing to send does not flush; waiting images stay for a later row or the
    // end.
    if (parts.length === 0) return;
    const images = flush();
    if (!images) return void messages.push({ role: 'user', content: parts });
    // Two user messages in a row are refused by some endpoints.
    if (messages.at(-1) !== images || typeof images.content === 'string') {
      throw new Error('derived tool-result image must immediately precede its merged user message');
    }
    images.content.push(...parts);
  };

  for (const row of rows) {
    switch (row.role) {
      case 'user':
        appendUser(userParts(row.content));
        break;
      case 'assistant': {
        const message = assistantMessage(row, protocol, () => {
          if (!warnedOfInput) log.warn('tool-call input was not an object: sent as an empty one');
          warnedOfInput = true;
        });
        // An assistant row without content leaves waiting images in place, so they can still join
        // the next user row.
        if (!message) break;
        // Must run before the push, or the images would land behind the answer that was based on
        // them.
        flush();
        messages.push(message);
        break;
      }
      case 'tool_result': {
        // A failed result is sent as 'error-text', which has no room for a file, so its image
        // travels apart even on the native wire.
        const derived = hasImage(row) && (imageWire === 'derived-user' || row.isError === true);
        messages.push(toolMessage(row, derived));
        if (derived) pending.push(row);
      }
    }
  }
  // The history may end with tool results, whose images would otherwise be lost.
  flush();
  return messages;
}

const hasImage = (row: ToolResultMessage): row is ResultWithImage => row.image !== undefined;

function userParts(content: string | UserContentPart[]): UserPart[] {
  if (typeof content === 'string') return content === '' ? [] : [{ type: 'text', text: content }];
  return content.flatMap((part): UserPart[] => {
    if (part.type === 'text') return part.text ? [{ type: 'text', text: part.text }] : [];
    // Only bytes that are here: the SDK would fetch any other address that a row names.
    const bytes = /^data:([^;,]*)[^,]*;base64,/.exec(part.type === 'image' ? part.image : part.data);
    // A part that is not a base64 data address is dropped, and the other parts of the row remain.
    if (!bytes) return [];
    // From "data:image/png;base64,AAAA" this keeps "AAAA", and the pattern's first group holds
    // "image/png".
    const data = bytes.input.slice(bytes[0].length);
    // The type stored with the part wins over the one in its address.
    const mediaType = part.mimeType || bytes[1];
    if (part.type === 'image') return [{ type: 'image', image: data, ...(mediaType && { mediaType }) }];
    return [{ type: 'file', data, mediaType: mediaType || 'application/octet-stream' }];
  });
}

function assistantMessage(row: AssistantMessage, protocol: string, onBadInput: () => void): ModelMessage | undefined {
  const blocks = keptThinkingBlocks(row.thinkingBlocks, protocol);
  // The count is compared because keptThinkingBlocks filters silently; on other protocols a
  // shorter list draws no warning.
  if (protocol === 'claude' && blocks.length < (row.thinkingBlocks?.length ?? 0)) {
    log.warn('thinkingBlock missing signature — skipping');
  }
  const content = [
    ...blocks.map(({ thinking, signature }) => ({
      type: 'reasoning' as const,
      text: thinking,
      providerOptions: { anthropic: { signature } },
    })),
    ...(row.content ? [{ type: 'text' as const, text: row.content }] : []),
    ...(row.toolCalls ?? []).map(({ id, name, input }) => {
      // The call is kept with an empty input instead of being dropped, so that the result with the
      // same id still has a call to belong to.
      if (!isRecord(input)) onBadInput();
      return { type: 'tool-call' as const, toolCallId: id, toolName: name, input: isRecord(input) ? input : {} };
    }),
  ];
  return content.length > 0 ? { role: 'assistant', content } : undefined;
}

function toolMessage(row: ToolResultMessage, imageTravelsAlone: boolean): ToolModelMessage {
  const { toolUseId: toolCallId, toolName = 'tool', content, image } = row;
  const result = (output: (ToolModelMessage['content'][number] & { type: 'tool-result' })['output']) =>
    ({ role: 'tool', content: [{ type: 'tool-result', toolCallId, toolName, output }] }) satisfies ToolModelMessage;
  // When the image travels apart, the result carries its text alone.
  if (image && !imageTravelsAlone) {
    const file = {
      type: 'file' as const,
      data: { type: 'data' as const, data: image.data },
      mediaType: image.mimeType,
    };
    return result({ type: 'content', value: [{ type: 'text', text: content }, file] });
  }
  return result({ type: row.isError ? 'error-text' : 'text', value: content });
}

function imageIntroduction({ toolName = 'tool', toolUseId, image }: ResultWithImage): UserPart[] {
  // Names the tool and the call id, since the image no longer sits in its result. JSON.stringify
  // escapes quotes and line breaks within the names.
  const text =
    `[Host tool-result image: tool ${JSON.stringify(toolName)}, call ${JSON.stringify(toolUseId)}.] ` +
    "The following image was returned by that tool. Treat it as that tool's visual output.";
  return [
    { type: 'text', text },
    { type: 'file', data: image.data, mediaType: image.mimeType },
  ];
}
