/*
 * Asks the platform's trust store for its certificates and keeps the unexpired authorities that
 * carry the configured name, joined into one PEM text. An unsupported platform and a search
 * without a match both give null. certificatesOf goes the other way and splits such a text into
 * its blocks.
 */
import { X509Certificate } from 'node:crypto';
import { getCACertificates } from 'node:tls';
import { createLogger } from '../logging/logger.ts';
import type { CorporateCaOptions } from './corporate-ca-options.ts';

// Finds the certificate of an organisation among those that the system trusts.
const log = createLogger('corporate-ca');

export type TrustStoreLookups = { readonly [P in NodeJS.Platform]?: (options: CorporateCaOptions) => string[] };

const systemStore = () => [...new Set(getCACertificates('system'))]; // a store may list one certificate twice

const trustStoreLookups: TrustStoreLookups = { linux: systemStore, darwin: systemStore, win32: systemStore };

export function lookupTrustStoreCertificates(
  options: CorporateCaOptions,
  platform: NodeJS.Platform = process.platform,
  lookups: TrustStoreLookups = trustStoreLookups,
): string | null {
  const lookup = lookups[platform];
  if (!lookup) {
    log.warn('unsupported platform %s — skipping the certificate lookup', platform);
    return null;
  }
  const matches = lookup(options).filter((pem) => isUsableRoot(pem, options.commonName));
  if (options.debugLog) {
    if (matches.length === 0) log.info('%s: no certificate in the trust store matched the configured name', platform);
    else log.info('%s: %d certificate(s) matched', platform, matches.length);
  }
  return matches.length > 0 ? matches.map((pem) => `${pem.trim()}\n`).join('') : null;
}

/**
 * The lazy match stops at the nearest end marker, so two blocks in a row give two entries; a text
 * without any gives an empty list.
 */
export const certificatesOf = (pem: string): string[] =>
  pem.match(/-----BEGIN CERTIFICATE-----.+?-----END CERTIFICATE-----/gs) ?? [];

/** A store also holds certificates of people and servers, and what has run out. */
export function isUsableRoot(pem: string, commonName: string): boolean {
  try {
    const certificate = new X509Certificate(pem);
    // A subject with several common names yields an array, with one a string; flat() makes a list
    // of either. A missing name becomes [undefined], which matches no text.
    const names = [certificate.toLegacyObject().subject.CN].flat();
    return certificate.ca && names.includes(commonName) && Date.parse(certificate.validTo) > Date.now();
  } catch {
    return false;
  }
}
