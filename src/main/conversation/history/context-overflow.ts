const PHRASES = ['prompt is too long', 'maximum context length', 'input token count', 'context window'];

// A request that was too long can be sent again after a compaction; any other refusal cannot. Vendors say it in
// words more often than in a code.
export function isContextOverflowError(value: unknown): boolean {
  const message = messageOf(value)?.toLowerCase();
  if (message === undefined) return false;
  if (value instanceof Error && (value as { code?: unknown }).code === 'context_length_exceeded') return true;
  return (
    PHRASES.some((phrase) => message.includes(phrase)) ||
    (message.includes('exceeds the maximum') && message.includes('token'))
  );
}

function messageOf(value: unknown): string | undefined {
  if (typeof value === 'string') return value;
  if (value instanceof Error) return value.message;
  if (typeof value !== 'object' || value === null) return undefined;
  const { message, error } = value as { message?: unknown; error?: unknown };
  return [message, error].find((text) => typeof text === 'string') ?? '';
}
