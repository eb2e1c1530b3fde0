import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import { errorMessageOf } from '../../shared/error-message.ts';
import { writeUtf8FileAtomic } from '../files/atomic-write.ts';
import { sha256Hex } from '../files/digest.ts';
import { qorHome } from '../home/qor-home.ts';
import { createLogger } from '../logging/logger.ts';
import { type CorporateCaOptions, corporateCaOptions } from './corporate-ca-options.ts';
import { certificatesOf, isUsableRoot, lookupTrustStoreCertificates, type TrustStoreLookups } from './trust-store.ts';

// Some networks read all encrypted traffic and sign it again with a certificate of their organisation, which the system
// trusts and Node does not. It joins what this process and the Node programs that it starts trust.
const log = createLogger('corporate-ca');

const NOT_FOUND =
  'corporate CA not found — keeping default TLS verification. If model calls fail with a certificate error on this ' +
  "network, set the certificate name in Settings to the CN of your organization's root CA.";

/** When the start is over: to look into the store takes a moment in which nothing else runs. */
const RENEWAL_MS = 60_000;

export interface CorporateCaResult {
  pem: string | null;
  path: string;
  source: 'none' | 'cache' | 'extracted';
  certCount: number;
}

const folder = () => join(qorHome(), 'certificates');
const cachePath = (commonName: string) => join(folder(), `${sha256Hex(commonName).slice(0, 16)}.pem`);

export async function acquireCorporateCa(
  options: CorporateCaOptions = corporateCaOptions(),
  lookups?: TrustStoreLookups,
): Promise<CorporateCaResult> {
  const path = cachePath(options.commonName);
  const nothing = { pem: null, path, source: 'none', certCount: 0 } as const;
  if (!options.enabled) {
    if (options.debugLog) log.info('corporate CA acquisition is turned off in settings');
    return nothing;
  }
  const cached = await readFile(path, 'utf8').catch(() => '');
  const known = certificatesOf(cached);
  // One that has run out, or is not what it should be, is looked up again.
  if (known.length > 0 && known.every((pem) => isUsableRoot(pem, options.commonName))) {
    log.info('cache hit: %s (%d cert(s))', path, known.length);
    return { pem: cached, path, source: 'cache', certCount: known.length };
  }
  const pem = lookupTrustStoreCertificates(options, process.platform, lookups);
  if (pem === null) return nothing;
  const certCount = certificatesOf(pem).length;
  try {
    await writeUtf8FileAtomic(path, pem);
    log.info('extracted + cached: %s (%d cert(s))', path, certCount);
  } catch (error) {
    log.warn('cache write failed (non-fatal): %s', errorMessageOf(error));
  }
  return { pem, path, source: 'extracted', certCount };
}

/** Before the first request. Whatever fails, the host goes on with what Node trusts by itself. */
export async function injectCorporateCa(
  options: CorporateCaOptions = corporateCaOptions(),
  lookups?: TrustStoreLookups,
): Promise<void> {
  try {
    const { pem, path, source, certCount } = await acquireCorporateCa(options, lookups);
    await writeSubprocessTrustBundle(pem).catch((error: unknown) =>
      log.warn('subprocess trust bundle write failed (non-fatal): %s', errorMessageOf(error)),
    );
    if (pem === null) {
      if (options.enabled) log.warn(NOT_FOUND);
      return;
    }
    setDefaultCACertificates([...new Set([...getCACertificates('default'), ...certificatesOf(pem)])]);
    log.info('corporate CA injected: source=%s certs=%d path=%s', source, certCount, path);
    if (source === 'cache') setTimeout(() => void renewCorporateCaCache(options, lookups), RENEWAL_MS).unref();
  } catch (error) {
    log.error('corporate CA injection failed (non-fatal): %s', errorMessageOf(error));
  }
}

/** The organisation may have replaced its certificate, or taken it back: the next start is to know. */
export async function renewCorporateCaCache(options: CorporateCaOptions, lookups?: TrustStoreLookups): Promise<void> {
  const path = cachePath(options.commonName);
  try {
    const pem = lookupTrustStoreCertificates(options, process.platform, lookups);
    if (pem === null) await rm(path, { force: true });
    else if (pem !== (await readFile(path, 'utf8').catch(() => ''))) await writeUtf8FileAtomic(path, pem);
  } catch (error) {
    log.warn('the cached certificate could not be renewed: %s', errorMessageOf(error));
  }
}

/**
 * Node programs add these certificates to their own, so what the user gave them already stays among them. Others trust
 * what the system does.
 */
async function writeSubprocessTrustBundle(pem: string | null): Promise<void> {
  const path = join(folder(), 'child-processes.pem');
  if (pem === null) return rm(path, { force: true });
  const certificates = new Set([...getCACertificates('extra'), ...certificatesOf(pem)].map((each) => each.trim()));
  await writeUtf8FileAtomic(path, `${[...certificates].join('\n')}\n`);
  process.env.NODE_EXTRA_CA_CERTS = path;
}
