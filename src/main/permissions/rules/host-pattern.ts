/*
 * Parses the host part of a rule into a pattern, writes it back as text, and tests a host and port
 * against it. Parsing demands lower case, while matching lowers the host it is given, so both
 * sides meet in one form. For example, *.example.com:443 becomes host example.com with subdomains
 * true and port 443.
 */
import { RuleSpecifierError } from './rule-specifier-error.ts';

/** One host, or with `subdomains` all hosts below it but not itself. */
export interface HostPattern {
  readonly host: string;
  readonly subdomains: boolean;
  readonly port?: number;
}

/**
 * A label has 1 to 63 characters, 1 + 61 + 1 at the longest, and neither starts nor ends with a
 * hyphen.
 */
const LABEL = /^[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?$/;
/**
 * Limits the digits only: 70000 passes here and is refused by isPort.
 */
const PORT = /^[1-9]\d{0,4}$/;
const MAX_HOST = 253;

export const isPort = (port: unknown): port is number =>
  Number.isInteger(port) && Number(port) >= 1 && Number(port) <= 65_535;

export function parseHostPattern(rule: string, body: string): HostPattern {
  const refuse = (reason: string) => new RuleSpecifierError(rule, reason);
  const colon = body.indexOf(':');
  const portText = colon < 0 ? undefined : body.slice(colon + 1);
  if (portText !== undefined && !(PORT.test(portText) && isPort(Number(portText)))) throw refuse('invalid port');
  const name = colon < 0 ? body : body.slice(0, colon);
  const subdomains = name.startsWith('*.');
  const host = subdomains ? name.slice(2) : name;
  if (host !== host.toLowerCase()) throw refuse('host must be lower case');
  const labels = host.split('.');
  if (host.length > MAX_HOST || !labels.every((label) => LABEL.test(label))) {
    throw refuse('invalid host (only a leading *. wildcard is supported)');
  }
  if (subdomains && labels.length < 2) {
    throw refuse('a *. wildcard needs at least two labels after *. (*.example.com)');
  }
  return { host, subdomains, ...(portText !== undefined && { port: Number(portText) }) };
}

export const formatHostPattern = ({ host, subdomains, port }: HostPattern): string =>
  `${subdomains ? '*.' : ''}${host}${port === undefined ? '' : `:${port}`}`;

/** Of addresses of the web and of connections alike. */
export function matchesWebFetchHost(rule: HostPattern, host: string, port: number): boolean {
  const name = host.toLowerCase().replace(/\.$/, '');
  if (rule.port !== undefined && rule.port !== port) return false;
  if (!name.split('.').every((label) => LABEL.test(label))) return false;
  // The added dot keeps *.a.test from matching ba.test, and a.test itself.
  return rule.subdomains ? name.endsWith(`.${rule.host}`) : name === rule.host;
}
