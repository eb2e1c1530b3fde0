/*
 * Answers a model's request for one more piece of an earlier tool result. The input is checked
 * first, then the context's reader fetches the stored result, and then it must prove readable
 * before offset and query are judged against its text. The window that follows is cut again until
 * its JSON form fits the byte limit. What cannot be served is thrown as a ChunkRefusal, which
 * execute turns into an error answer, while other errors pass through. Text from browser tools
 * leaves inside a fence, the rest as plain JSON.
 */
import type { OutputCaptureMeta } from '../../../shared/chat-message.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { containsUnpairedSurrogate, isUnicodeBoundary, readBoundedTextWindow } from '../../../shared/text-window.ts';
import { isValidToolUseId } from '../../../shared/tool-use-id.ts';
import { isBrowserToolName } from '../../browser/tabs/tool-names.ts';
import { fenceBrowserContent } from '../../browser/tools/fence.ts';
import { countLines } from '../../conversation/history/token-estimate.ts';
import type { ToolResultForChunk } from '../../conversation/tool-ports.ts';
import { isHostStubText, parseToolResultTruncation } from '../tool-result-meta.ts';

// A model that was shown only the beginning of a long result reads the rest with this tool, in pieces that it can hold.
const MIN_CHARS = 500;
/**
 * The tool's description below spells out 500, 5000 and 3000 as text, so a change of these limits
 * has to be made there too.
 */
const MAX_CHARS = 5_000;
const DEFAULT_CHARS = 3_000;
const MAX_QUERY_CHARS = 500;
/** Room for the longest piece of Korean text; what consists of escapes becomes several times as long and is cut. */
const PAYLOAD_BYTE_LIMIT = 20_000;

/**
 * At most 128 characters. A stored name that does not fit is answered as null instead of being
 * repeated to the model.
 */
const TOOL_NAME = /^[A-Za-z_][A-Za-z0-9_]{0,127}$/;
const HAS_MORE_MEANING = 'content remaining in the retained range, not source completeness';

/**
 * Besides being shown to the model, its property names are the list by which parseInput refuses
 * unknown arguments. The ranges are checked again in code, so a call that ignored the schema is
 * still refused.
 */
const inputSchema = {
  type: 'object',
  additionalProperties: false,
  required: ['toolUseId'],
  properties: {
    toolUseId: {
      type: 'string',
      minLength: 1,
      maxLength: 256,
      description: 'The toolUseId shown in the host-truncated tool_result stub, up to 256 UTF-8 bytes.',
    },
    offset: {
      type: 'integer',
      minimum: 0,
      default: 0,
      description: 'Absolute UTF-16 offset. Default 0. Must not split a Unicode surrogate pair.',
    },
    maxChars: {
      type: 'integer',
      minimum: MIN_CHARS,
      maximum: MAX_CHARS,
      default: DEFAULT_CHARS,
      description: `Maximum characters to return. Default ${DEFAULT_CHARS}.`,
    },
    query: {
      type: 'string',
      minLength: 1,
      maxLength: MAX_QUERY_CHARS,
      description: 'Optional literal text to find at or after offset. Regular expressions are not supported.',
    },
  },
} as const;

/**
 * The reader is optional, and a context without one gets a refusal, not a crash.
 */
export interface ChunkReaderContext {
  metadata?: { toolResultChunkReader?: (toolUseId: string) => Promise<ToolResultForChunk | null> };
}

export const readToolResultChunkTool = {
  name: 'read_tool_result_chunk',
  description:
    'Reads bounded text from a previous oversized tool_result or captured shell output in the current chat session. ' +
    'Pass its toolUseId and an absolute offset, or add a literal query to find the first match at or after that offset. ' +
    'Continue from nextOffset when it is not null. maxChars defaults to 3000 and accepts 500..5000. This works for ' +
    'builtin, plugin, and MCP tool results across LLM providers.',
  source: 'builtin',
  category: 'read',
  version: '1.0.0',
  toJsonSchema: () => inputSchema,
  isReadOnly: () => true,
  async execute(input: unknown, context: ChunkReaderContext): Promise<{ output: string; isError: boolean }> {
    try {
      const answer = await readChunk(input, context);
      return { output: outputOf(answer), isError: false };
    } catch (error) {
      // Only refusals are meant for the model. A failing reader or a programming error goes on to
      // the caller.
      if (!(error instanceof ChunkRefusal)) throw error;
      return { output: JSON.stringify({ error: error.message, ...error.facts }), isError: true };
    }
  },
} as const;

/** A piece from the middle of a web page needs a fence of its own. */
function outputOf(answer: Chunk): string {
  // The text is taken out of the facts, so that it appears inside the fence and not a second time
  // beside it. The byte limit was measured before this step, on the JSON form.
  if (!isBrowserToolName(answer.toolName ?? '')) return JSON.stringify(answer);
  const { chunk, ...facts } = answer;
  return fenceBrowserContent(facts, chunk);
}

/**
 * An expected "no" with a message the model can act on; the facts become further fields next to
 * the error.
 */
class ChunkRefusal extends Error {
  readonly facts: object;

  constructor(message: string, facts: object = {}) {
    super(message);
    this.facts = facts;
  }
}

/**
 * outputOf relies on these two fields; the others are passed on as they come.
 */
interface Chunk extends Record<string, unknown> {
  readonly toolName: string | null;
  readonly chunk: string;
}

async function readChunk(input: unknown, context: ChunkReaderContext): Promise<Chunk> {
  const { toolUseId, offset, maxChars, query } = parseInput(input);
  const read = context.metadata?.toolResultChunkReader;
  if (!read) throw new ChunkRefusal('tool result chunk reader is not available in this execution context');
  const result = await read(toolUseId);
  if (!result) throw new ChunkRefusal('toolUseId was not found in the current in-memory session');

  const { content, outputArtifact: capture } = result;
  const captureFields = describeCapture(capture);
  // This comes before the offset checks, because a range such as 0..1200 means nothing for text
  // that is a mere stub.
  requireReadable(result, toolUseId, captureFields);
  // The end itself is a valid offset: with 1,200 units, 1200 is accepted and 1201 refused.
  if (offset > content.length) throw new ChunkRefusal(`offset out of range; expected 0..${content.length}`);
  // An emoji that fills units 4 and 5 can be read from 4, and reading can go on from 6, but 5
  // would yield half a character.
  if (!isUnicodeBoundary(content, offset)) throw new ChunkRefusal('offset must not split a Unicode surrogate pair');
  // parseInput hands the query on unchecked, so this is the first place where its type is certain.
  if (query !== undefined && !isQuery(query)) {
    throw new ChunkRefusal(`query must be a non-empty Unicode string of at most ${MAX_QUERY_CHARS} characters`);
  }

  const toolName = result.toolName && TOOL_NAME.test(result.toolName) ? result.toolName : null;
  const totalChars = content.length;
  // The search starts at the offset itself: for "abc" in "abcabc", offset 0 finds 0 and offset 1
  // finds 3.
  const matchOffset = query === undefined ? offset : content.indexOf(query, offset);
  // No match is a normal answer, not an error. The null nextOffset and false hasMore tell the
  // model that there is nothing to continue with.
  if (matchOffset === -1) {
    return {
      toolUseId,
      toolName,
      query,
      found: false,
      offset,
      matchOffset: null,
      startOffset: null,
      endOffset: null,
      nextOffset: null,
      nextOffsetMeaning: 'no literal match at or after offset',
      hasMore: false,
      hasMoreMeaning: 'matching content remaining in the retained range, not source completeness',
      ...captureFields,
      totalChars,
      chunk: '',
    };
  }

  // Builds the whole answer for a given number of characters, so that the loop below can measure
  // it as it will be sent. offset and requestedMaxChars stay what the caller asked for, however
  // small the piece becomes.
  const payload = (chars: number, payloadLimited: boolean) => {
    const { text: chunk, ...window } = readBoundedTextWindow(content, matchOffset, chars);
    return {
      toolUseId,
      toolName,
      ...(query !== undefined && { query, found: true, matchOffset }),
      offset,
      requestedMaxChars: maxChars,
      startOffset: window.startOffset,
      endOffset: window.endOffset,
      nextOffset: window.nextOffset,
      nextOffsetMeaning: 'continue after the returned context',
      hasMore: window.hasMore,
      hasMoreMeaning: HAS_MORE_MEANING,
      ...captureFields,
      totalChars,
      ...(!capture && originalSize(result)),
      payloadLimited,
      chunk,
    };
  };
  let answer = payload(maxChars, false);
  // Measured in UTF-8 bytes after escaping. 5,000 Korean syllables take 15,000 bytes and pass, but
  // 5,000 control characters written as six-byte escapes take 30,000; 4,000 of them still take
  // 24,000, so 3,200 are tried next. The step starts from the length actually returned, since a
  // short last piece would not shrink if maxChars were reduced instead.
  while (Buffer.byteLength(JSON.stringify(answer)) > PAYLOAD_BYTE_LIMIT && answer.chunk.length > 2) {
    answer = payload(Math.max(2, Math.floor(answer.chunk.length * 0.8)), true); // two units hold any character
  }
  return answer;
}

/**
 * Input that is no record is treated as one without arguments. Defaults are filled in here, while
 * whatever depends on the stored text is left to readChunk.
 */
function parseInput(input: unknown) {
  const fields = isRecord(input) ? input : {};
  // Own properties count, so an argument called "constructor" is unknown as well.
  const unknown = Object.keys(fields).find((key) => !Object.hasOwn(inputSchema.properties, key));
  if (unknown !== undefined) throw new ChunkRefusal(`unknown argument: ${unknown}`);
  const { toolUseId, query } = fields;
  if (!isValidToolUseId(toolUseId)) {
    throw new ChunkRefusal(
      'toolUseId must be non-empty, contain no control characters, and use at most 256 UTF-8 bytes',
    );
  }
  // A null offset or maxChars counts as absent and takes its default. A null query does not: it is
  // refused later as not being a string.
  const offset = integer('offset', fields['offset'] ?? 0, 0, Number.MAX_SAFE_INTEGER);
  const maxChars = integer('maxChars', fields['maxChars'] ?? DEFAULT_CHARS, MIN_CHARS, MAX_CHARS);
  return { toolUseId, offset, maxChars, query: query as string | undefined };
}

/**
 * Nothing is converted: "500", 1.5 and NaN are refused. Both ends of the range are allowed.
 */
function integer(name: string, value: unknown, least: number, most: number): number {
  if (Number.isSafeInteger(value) && (value as number) >= least && (value as number) <= most) return value as number;
  throw new ChunkRefusal(`${name} must be an integer from ${least} to ${most}`);
}

/**
 * The length is counted in UTF-16 units, as offsets are.
 */
const isQuery = (value: unknown): value is string =>
  typeof value === 'string' && value !== '' && value.length <= MAX_QUERY_CHARS && !containsUnpairedSurrogate(value);

/**
 * Null means that there was no capture to speak of, which differs from a sourceComplete of false,
 * where a capture exists but does not hold everything.
 */
function describeCapture(capture: OutputCaptureMeta | undefined) {
  return {
    captureStatus: capture?.status ?? null,
    sourceComplete: capture ? capture.status === 'complete' : null,
    capturedBytes: capture?.capturedBytes ?? null,
    observedBytes: capture?.observedBytes ?? null,
    ...(capture?.reason && { captureReason: capture.reason }),
  };
}

/**
 * Returns silently when the content may be served. The order matters: an unavailable capture is
 * refused before the mere presence of a capture is taken as enough.
 */
function requireReadable(result: ToolResultForChunk, toolUseId: string, captureFields: object): void {
  const { content, meta, outputArtifact: capture, artifactReadUnavailable = false } = result;
  if (capture?.status === 'unavailable' || artifactReadUnavailable) {
    const facts = { toolUseId, ...captureFields, artifactReadUnavailable };
    throw new ChunkRefusal('captured tool output is unavailable for recovery', facts);
  }
  // A complete or partial capture can be read whether or not the message carries marks of
  // truncation.
  if (capture) return;
  if (!meta?.truncated && !meta?.compactedAt) {
    throw new ChunkRefusal('tool result is not host-truncated or compacted');
  }
  // The flag and the wording are both required, so a genuine result that merely reads like a stub
  // is not refused.
  if (meta.serializedStub === true && isHostStubText(content)) {
    throw new ChunkRefusal('verbatim tool result is no longer available; the session likely reloaded from disk');
  }
}

/**
 * Used for results without a capture. Sizes recorded at truncation take precedence over what the
 * present content shows.
 */
function originalSize({ content, meta }: ToolResultForChunk) {
  const truncated = parseToolResultTruncation(meta?.truncated);
  return {
    originalBytes: truncated?.originalBytes ?? content.length,
    originalLines: truncated?.originalLines ?? countLines(content),
  };
}
