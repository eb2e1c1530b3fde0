/*
 * Takes personal data out of the texts of a turn if the privacy setting asks for it, and hands
 * them back untouched if not. Each call gathers its counts in a `Redaction` of its own, which then
 * reports them together, to the window as an event and to the log.
 */
import type { PrivacySettings } from '../../../shared/settings/choices.ts';
import type { TurnEventSink } from '../../../shared/turn-event.ts';
import { createLogger } from '../../logging/logger.ts';
import { redactForLLM } from '../../permissions/dlp/redact-for-llm.ts';
import type { ChatAttachment } from '../contracts.ts';

const log = createLogger('chat-service');

type Settings = { get(section: 'privacy'): PrivacySettings };

/** Personal data stays here when the user wants that. The window is told how much was taken out. */
export function redactOutgoingTurnContent(
  settings: Settings,
  sink: TurnEventSink,
  input: string,
  attachments: ChatAttachment[],
): { input: string; attachments: ChatAttachment[] } {
  if (!settings.get('privacy').piiRedactEnabled) return { input, attachments };
  // Shared by the message and its attachments, so the window hears one total. Attachments other
  // than text pass unchanged.
  const redaction = new Redaction();
  const redacted = {
    input: redaction.apply(input),
    attachments: attachments.map((part) =>
      part.type === 'text' ? { ...part, text: redaction.apply(part.text) } : part,
    ),
  };
  redaction.report(sink);
  return redacted;
}

export function redactOutgoingDisplayText(settings: Settings, sink: TurnEventSink, text: string): string {
  if (!settings.get('privacy').piiRedactEnabled) return text;
  const redaction = new Redaction();
  const redacted = redaction.apply(text);
  redaction.report(sink);
  return redacted;
}

class Redaction {
  readonly #byKind: Record<string, number> = {};
  #count = 0;

  apply(text: string): string {
    const { redacted, counts, totalCount } = redactForLLM(text);
    this.#count += totalCount;
    for (const [kind, count] of Object.entries(counts)) this.#byKind[kind] = (this.#byKind[kind] ?? 0) + count;
    return redacted;
  }

  /**
   * Belongs after the last `apply`, as later finds would be missing from the totals. Nothing found
   * means no event. Event and log line carry counts by kind, not the texts.
   */
  report(sink: TurnEventSink): void {
    if (this.#count === 0) return;
    sink({ kind: 'privacy.redacted', count: this.#count, byKind: this.#byKind });
    log.warn({ byKind: this.#byKind }, `outgoing turn content redacted — count=${this.#count}`);
  }
}
