/*
 * Estimates how many tokens a user message takes, without calling a tokenizer. The text goes
 * through one fixed JSON form into the shared text estimate, and messages made of parts add a flat
 * charge for each image and file. Malformed sizes and absent data fall back to fixed values, so
 * they do not throw.
 */
import type { UserContentPart, UserMessage } from './chat-message.ts';
import { estimateTokens } from './models/token-estimate.ts';

// What a message of the user costs, without a tokenizer: its text by one fixed JSON form, images and files by a flat
// charge. Windows count a draft as the main process counts the message.
const IMAGE_TILE = 512;
const IMAGE_SIDE_DEFAULT = 1_024;
const IMAGE_SIDE_CAP = 8_192;

export function estimateUserMessageTokens(content: UserMessage['content']): number {
  const text = estimateTokens(serializeUserContentForEstimation(content));
  return typeof content === 'string' ? text : text + estimateMultimodalTokenOverhead(content);
}

/**
 * Parts are joined with newlines, and an image or file leaves only a short mark such as
 * [image:image/png]. Its data never enters the text, as its cost is added separately.
 */
export function serializeUserContentForEstimation(content: UserMessage['content']): string {
  const text = typeof content === 'string' ? content : content.map(placeholder).join('\n');
  return JSON.stringify({ role: 'user', content: text });
}

function placeholder(part: UserContentPart): string {
  if (part.type === 'text') return part.text ?? '';
  return `[${part.type}:${part.mimeType || 'image'}]`;
}

export function estimateMultimodalTokenOverhead(parts: readonly UserContentPart[]): number {
  let tokens = 0;
  for (const part of parts) {
    if (part.type === 'image') tokens += estimateImageTokens(part);
    else if (part.type === 'file') tokens += estimateDataTokens(part.data);
  }
  return tokens;
}

export function estimateImageTokens(image: { width?: number; height?: number }): number {
  const width = normalizeMultimodalTokenEstimateDimension(image.width) ?? IMAGE_SIDE_DEFAULT;
  const height = normalizeMultimodalTokenEstimateDimension(image.height) ?? IMAGE_SIDE_DEFAULT;
  // Started tiles count as whole ones: a 1000 by 600 image covers 2 by 2 tiles and costs 85 + 170
  // * 4 = 765.
  return 85 + 170 * Math.max(1, Math.ceil(width / IMAGE_TILE) * Math.ceil(height / IMAGE_TILE));
}

export function estimateDataTokens(data: string | undefined): number {
  return data ? Math.ceil(data.length / 4) + 1 : 0;
}

/**
 * Undefined means the size is unusable and lets the caller's default step in.
 */
export function normalizeMultimodalTokenEstimateDimension(value: unknown): number | undefined {
  if (typeof value !== 'number' || !Number.isFinite(value) || value <= 0) return undefined;
  return Math.min(Math.ceil(value), IMAGE_SIDE_CAP);
}
