/** By what consent and approvals are compared: always with the port. Nothing for what is not on the web. */
export function browserOrigin(address: string): string | null {
  const url = URL.parse(address);
  if (!url?.hostname || (url.protocol !== 'http:' && url.protocol !== 'https:')) return null;
  const port = url.port || (url.protocol === 'https:' ? '443' : '80');
  return `${url.protocol}//${url.hostname.toLowerCase()}:${port}`;
}
