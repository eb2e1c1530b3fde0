/**
 * Accepts an endpoint only if it is an HTTPS URL whose host is a well-formed subdomain of one of
 * two Azure domains, and otherwise throws an error for the first rule that fails.
 */
const DOMAIN_SUFFIXES = ['.services.ai.azure.com', '.openai.azure.com'];
const EXAMPLE = 'https://my-project.services.ai.azure.com/openai/v1';
const DNS_LABELS = /^(?:[a-z0-9](?:[a-z0-9-]*[a-z0-9])?\.)*[a-z0-9](?:[a-z0-9-]*[a-z0-9])?$/i;

/** Azure keys go to whatever address the settings name, so only Azure's own may be named. */
export function validateFoundryEndpoint(endpoint: string): void {
  // Answers null for text that is no URL, where the constructor would throw its own error.
  const url = URL.parse(endpoint);
  if (!url) throw new Error(`Azure AI Foundry endpoint is not a valid URL: ${endpoint}`);
  if (url.protocol !== 'https:') {
    throw new Error(`Azure AI Foundry endpoint must use HTTPS (got ${url.protocol}): ${endpoint}`);
  }
  // The host's end is compared, leading dot included, so "openai.azure.com.example.org" does not
  // match.
  const suffix = DOMAIN_SUFFIXES.find((candidate) => url.hostname.endsWith(candidate));
  if (!suffix) {
    throw new Error(
      `Azure AI Foundry endpoint must end with ${DOMAIN_SUFFIXES.join(' or ')} (got ${url.hostname}). ` +
        `Use the full Foundry project endpoint, for example ${EXAMPLE}.`,
    );
  }
  // "a.b.openai.azure.com" leaves "a.b"; ".openai.azure.com" leaves an empty string, which the
  // pattern refuses.
  const subdomain = url.hostname.slice(0, -suffix.length);
  if (!DNS_LABELS.test(subdomain)) {
    throw new Error(
      `Azure AI Foundry endpoint: invalid subdomain '${subdomain}' in endpoint '${endpoint}'. ` +
        'Subdomain must consist of valid DNS labels (alphanumeric + hyphens, no leading/trailing hyphens).',
    );
  }
}
