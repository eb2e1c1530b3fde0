// Text from outside enters a prompt between fence tags. These functions keep it from closing its fence, opening another
// one, or leaving the attribute that names it. Tags are plain names of our own, never outside text.
export function neutralizeFenceClose(text: string, tag: string): string {
  return text.replace(new RegExp(`<(?=\\s*/\\s*${tag}(?!\\w))`, 'gi'), '<\\');
}

export function neutralizeFenceOpen(text: string, tag: string): string {
  return text.replace(new RegExp(`<(?=\\s*${tag}(?!\\w))`, 'gi'), '<\\');
}

export function fenceAttrValue(text: string, max: number): string {
  return text.slice(0, max).replace(/["<>]/g, '').replace(/\s+/g, ' ').trim();
}

// A message that begins with a slash is a command: text that the user did not type must not become one.
export function stripLeadingSlash(text: string): string {
  return text.replace(/^(\s*)\/[/\s]*/, '$1');
}
