/** Models wrap a document or an object now and then although they were told not to. A block within a text stays. */
export const withoutCodeFence = (text: string): string =>
  text
    .trim()
    .replace(/^```(?:markdown|md|json)?\r?\n(?=\s*[#{])([^]*)\n```$/i, '$1')
    .trim();
