// How many tokens a text may take, without a tokenizer: four characters to a token, and Korean
// text, which tokenizers cut finer, weighs more. It runs many times for each request.

export function countHangul(text: string): number {
  let count = 0;
  for (let index = 0; index < text.length; index++) {
    const code = text.charCodeAt(index);
    if (code >= 0xac00 && code <= 0xd7a3) count++;
  }
  return count;
}

export function estimateTokens(text: string): number {
  if (text === '') return 1;
  const weight = countHangul(text) / text.length >= 0.5 ? 1.3 : 1;
  return Math.ceil((text.length * weight) / 4) + 1;
}
