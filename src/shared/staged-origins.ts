/*
 * Wraps text from plugins, apps and prompts in a tagged envelope and reads such envelopes back.
 * Each kind of origin is one frozen row that holds its tag, its texts and the patterns built from
 * the form of its source; all lookups, parsing and stripping run over those rows. Writing checks
 * the source and neutralizes closing tags in the body, which is what lets reading rely on the last
 * closing tag. Titles and cards are both derived from the parsed payload.
 */
import { neutralizeFenceClose, stripLeadingSlash } from './fence-text.ts';

// Text that the user accepted into the chat but did not type travels in an envelope: a fence that names its source, so
// that the model, the permission decisions and the chat view can tell it from the user's own words.
export type StagedInputOrigin = 'plugin-emitted' | 'app-emitted' | 'mcp-prompt-emitted' | 'plugin-prompt-emitted';

export interface StagedOriginKind {
  readonly inputOrigin: StagedInputOrigin;
  readonly labelKey: string;
  readonly fenceTag: string;
  /**
   * Matches a source as a whole, from its first to its last character.
   */
  readonly sourcePattern: RegExp;
  readonly guidance: { readonly tag: string; readonly lineKeys: readonly string[] };
  readonly missingEnvelopeError: string;
  /**
   * Matches the opening tag alone, so it also works on a message that is still arriving; the full
   * pattern below needs the closing tag too.
   */
  readonly envelopePrefixPattern: RegExp;
  readonly envelopeFullPattern: RegExp;
}

export interface StagedEnvelope {
  kind: StagedOriginKind;
  source: string;
}

export interface StagedCard extends StagedEnvelope {
  prompt: string;
  summary: string;
}

export const STAGED_CARD_SUMMARY_CAP = 2000;

/**
 * Derives the three patterns from one description of the source, so that writing and reading
 * accept the same sources.
 */
function stagedKind(
  row: Omit<StagedOriginKind, 'sourcePattern' | 'envelopePrefixPattern' | 'envelopeFullPattern'>,
  sourceBody: string,
): StagedOriginKind {
  // The source is group 1 and the body becomes group 2 in the full pattern. A sourceBody must
  // therefore use non-capturing groups, as the one for plugin prompts does, or the body would move
  // to another number.
  const prefix = `^<${row.fenceTag}\\s+source="(${sourceBody})"\\s*>`;
  // The patterns are shared by all callers and have no g flag, so test and exec keep no position
  // between calls. The body group is greedy and runs up to the last closing tag in the text.
  return Object.freeze({
    ...row,
    sourcePattern: new RegExp(`^(?:${sourceBody})$`),
    envelopePrefixPattern: new RegExp(prefix),
    envelopeFullPattern: new RegExp(`${prefix}([\\s\\S]*)</${row.fenceTag}>\\s*$`),
  });
}

/**
 * A new row needs a source prefix and a tag of its own, since the lookups return the first row
 * that fits. The source forms allow no quotes, spaces or angle brackets, so a source can't break
 * out of its attribute.
 */
export const STAGED_ORIGINS: Readonly<Record<StagedInputOrigin, StagedOriginKind>> = Object.freeze({
  'plugin-emitted': stagedKind(
    {
      inputOrigin: 'plugin-emitted',
      labelKey: 'trustOriginLabel.pluginEmitted',
      fenceTag: 'imported-from-proactive',
      missingEnvelopeError: 'missing-plugin-envelope',
      guidance: {
        tag: 'overlay-trigger-origin-guidance',
        lineKeys: [
          'be_systemPromptBuilder.overlayTriggerOriginNotDirectInput',
          'be_systemPromptBuilder.overlayTriggerOriginPluginSuggestion',
          'be_systemPromptBuilder.overlayTriggerOriginValidateFirst',
          'be_systemPromptBuilder.overlayTriggerOriginCheckTimeliness',
          'be_systemPromptBuilder.overlayTriggerOriginCheckContextConflict',
          'be_systemPromptBuilder.overlayTriggerOriginCheckHallucination',
          'be_systemPromptBuilder.overlayTriggerOriginPassIfInvalid',
          'be_systemPromptBuilder.overlayTriggerOriginProceedIfValid',
        ],
      },
    },
    'overlay:[a-z][a-z0-9-]*',
  ),
  'app-emitted': stagedKind(
    {
      inputOrigin: 'app-emitted',
      labelKey: 'trustOriginLabel.appEmitted',
      fenceTag: 'app-message',
      missingEnvelopeError: 'missing-app-envelope',
      guidance: {
        tag: 'app-message-origin-guidance',
        lineKeys: [
          'be_systemPromptBuilder.appMessageOriginNotDirectInput',
          'be_systemPromptBuilder.appMessageOriginUntrusted',
          'be_systemPromptBuilder.appMessageOriginConfirmBeforeAction',
        ],
      },
    },
    'app:[A-Za-z0-9][A-Za-z0-9._-]{0,127}',
  ),
  'mcp-prompt-emitted': stagedKind(
    {
      inputOrigin: 'mcp-prompt-emitted',
      labelKey: 'trustOriginLabel.mcpPromptEmitted',
      fenceTag: 'mcp-prompt',
      missingEnvelopeError: 'missing-mcp-prompt-envelope',
      guidance: {
        tag: 'mcp-prompt-origin-guidance',
        lineKeys: [
          'be_systemPromptBuilder.mcpPromptOriginNotDirectInput',
          'be_systemPromptBuilder.mcpPromptOriginServerAuthored',
          'be_systemPromptBuilder.mcpPromptOriginConfirmBeforeAction',
        ],
      },
    },
    'mcp-prompt:[A-Za-z0-9][A-Za-z0-9._-]{0,127}',
  ),
  'plugin-prompt-emitted': stagedKind(
    {
      inputOrigin: 'plugin-prompt-emitted',
      labelKey: 'trustOriginLabel.pluginPromptEmitted',
      fenceTag: 'plugin-prompt',
      missingEnvelopeError: 'missing-plugin-prompt-envelope',
      guidance: {
        tag: 'plugin-prompt-origin-guidance',
        lineKeys: [
          'pluginPromptOrigin.notDirectInput',
          'pluginPromptOrigin.packageAuthored',
          'pluginPromptOrigin.confirmBeforeAction',
        ],
      },
    },
    'plugin-prompt:(?:extension:)?[a-z][a-z0-9-]{0,62}:[a-z][a-z0-9-]{0,62}',
  ),
});

export const STAGED_ORIGIN_KINDS: readonly StagedOriginKind[] = Object.freeze(Object.values(STAGED_ORIGINS));

/**
 * Takes any value and compares it strictly, so unknown or missing origins give undefined and do
 * not throw.
 */
export function stagedOriginFor(inputOrigin: unknown): StagedOriginKind | undefined {
  return STAGED_ORIGIN_KINDS.find((kind) => kind.inputOrigin === inputOrigin);
}

export const stagedOriginForInput = stagedOriginFor;

export function isStagedSendOrigin(value: unknown): value is StagedInputOrigin {
  return stagedOriginFor(value) !== undefined;
}

export function stagedOriginForSource(source: unknown): StagedOriginKind | undefined {
  // A pattern test converts its argument to text, so without this check an object could pass as a
  // source.
  if (typeof source !== 'string') return undefined;
  return STAGED_ORIGIN_KINDS.find((kind) => kind.sourcePattern.test(source));
}

export function isStagedTurnSource(source: unknown): source is string {
  return stagedOriginForSource(source) !== undefined;
}

/**
 * The whole value must equal one of the error codes; a longer message that contains a code does
 * not count.
 */
export function isMissingStagedEnvelopeErrorMessage(value: unknown): boolean {
  return STAGED_ORIGIN_KINDS.some((kind) => kind.missingEnvelopeError === value);
}

export function formatStagedEnvelope(kind: StagedOriginKind, text: string, source: string): string {
  // The source goes into the tag unescaped, so an invalid one has to stop here.
  if (!kind.sourcePattern.test(source)) throw new Error(`invalid ${kind.fenceTag} source: ${source}`);
  // With the app kind, /summarize this becomes summarize this, so the body does not open with the
  // slash of a command.
  const body = neutralizeFenceClose(stripLeadingSlash(text), kind.fenceTag);
  return `<${kind.fenceTag} source="${source}">\n${body}\n</${kind.fenceTag}>`;
}

/**
 * Looks at the opening tag only: leading white space is ignored, and a missing end does not
 * matter. An envelope further inside a text is not found, because the patterns are tied to the
 * start.
 */
export function parseStagedEnvelope(input: string): StagedEnvelope | null {
  const text = input.trimStart();
  for (const kind of STAGED_ORIGIN_KINDS) {
    const source = kind.envelopePrefixPattern.exec(text)?.[1];
    if (source) return { kind, source };
  }
  return null;
}

export function parseStagedEnvelopePayload(input: string): (StagedEnvelope & { body: string }) | null {
  const text = input.trim();
  const envelope = parseStagedEnvelope(text);
  if (!envelope) return null;
  const { kind } = envelope;
  // The cheap test of the ending comes first, so the greedy pattern is not run over a message that
  // has no closing tag at its end.
  const closed = isClosed(text, kind) ? kind.envelopeFullPattern.exec(text) : null;
  // without its closing tag the message is still on its way
  const body = closed?.[2] ?? text.replace(kind.envelopePrefixPattern, '');
  // Trimming removes the line breaks that formatStagedEnvelope puts around the body. An empty body
  // in a closed envelope stays an empty string, as only null or undefined lead to the fallback
  // above.
  return { ...envelope, body: body.trim() };
}

/**
 * The caller must trim the text first, or a final line break would make a finished envelope look
 * open.
 */
const isClosed = (trimmedText: string, kind: StagedOriginKind) => trimmedText.endsWith(`</${kind.fenceTag}>`);

export function stagedEnvelopeTitle(text: string): { kind: StagedOriginKind; title: string; body: string } | undefined {
  const payload = parseStagedEnvelopePayload(text);
  if (!payload) return undefined;
  const { kind, source, body } = payload;
  // A plugin prompt is named by the last part of its source:
  // plugin-prompt:extension:my-plugin:review gives review. The other kinds use the whole body,
  // uncut.
  const title = kind.inputOrigin === 'plugin-prompt-emitted' ? source.slice(source.lastIndexOf(':') + 1) : body;
  return { kind, title, body };
}

/**
 * An open envelope gives null, so a card does not appear until the message is complete.
 */
export function stagedEnvelopeCard(text: string): StagedCard | null {
  const payload = parseStagedEnvelopePayload(text);
  if (!payload || !isClosed(text.trim(), payload.kind)) return null;
  const { kind, source, body } = payload;
  // The prompt is the input as received, not the trimmed or unwrapped text; the cap applies to the
  // summary alone.
  return { kind, source, prompt: text, summary: body.slice(0, STAGED_CARD_SUMMARY_CAP) };
}

const fenceTags = STAGED_ORIGIN_KINDS.map((kind) => kind.fenceTag).join('|');
/**
 * Matches opening and closing tags of every kind, with or without a source. Any quoted source will
 * do, even one that no kind accepts, so malformed tags are removed as well.
 */
const anyFenceTag = new RegExp(`</?(?:${fenceTags})(?:\\s+source="[^"]*")?\\s*>`, 'g');
const MAX_STRIP_PASSES = 10;

// Removing a tag can join the halves of another one around it, so one pass is not enough.
export function stripStagedEnvelopeTags(text: string): string {
  let stripped = text;
  for (let pass = 0; pass < MAX_STRIP_PASSES; pass += 1) {
    const next = stripped.replace(anyFenceTag, '');
    // Text without any tag is returned as it was, with its outer spaces; trimming happens only
    // after something was removed.
    if (next === stripped) return stripped === text ? text : stripped.trim();
    stripped = next;
  }
  // Reached when all ten passes changed the text. Dropping every opening bracket guarantees that
  // no tag is left, at the price of any ordinary ones in the text.
  return stripped.replaceAll('<', '').trim();
}
