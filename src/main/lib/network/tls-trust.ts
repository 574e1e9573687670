import { X509Certificate } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { createSecureContext, rootCertificates, type SecureContext } from 'node:tls';
import { parseCaCertBlocks } from '#main/lib/config/device-environment/certificates.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { enforceTlsVerification } from './tls-environment.ts';

/** Where distributions keep what their system trusts. */
const systemBundles = [
  '/etc/ssl/certs/ca-certificates.crt',
  '/etc/pki/tls/certs/ca-bundle.crt',
  '/etc/ssl/ca-bundle.pem',
  '/etc/ssl/cert.pem',
];

/** What this thread trusts beside the authorities that are built into the runtime. */
let additional: string[] | undefined;
let secureContext: SecureContext | undefined;
const log = createCategoryLogger('TlsTrust');

/** Turns verification on for this process. The very first step of a start, or of a worker thread. */
export function applyTlsStrictVerification(environment = process.env): void {
  enforceTlsVerification(environment);
  // Only a required file may end the start; what is trusted beside it can wait for the first connection.
  const isRequired = environment.NUVIKWORK_TLS_EXTRA_CA_REQUIRED === '1';
  if (isRequired) initializeTlsTrust(environment.NODE_EXTRA_CA_CERTS, isRequired);
}

/** Reads the authorities of the system and those of the user's file. Throws only if that is required. */
export function initializeTlsTrust(extraCaPath?: string, extraCaRequired = false): void {
  if (extraCaRequired && !extraCaPath) throw new Error('TLS required extra CA path is missing');
  const system = readSystemAuthorities();
  const known = new Set([...rootCertificates, ...system].map(signatureEnd));
  const extra = extraCaPath ? readExtraAuthorities(extraCaPath, extraCaRequired, known) : [];
  additional = [...extra, ...system];
  secureContext = undefined;
  const counts = `default=${rootCertificates.length} system=${system.length} extra=${extra.length}`;
  log.info(`Trust initialized: ${counts}`);
}

/**
 * For every TLS connection that we open ourselves. This runtime cannot replace the list that all others
 * go by, so nobody should open one without it.
 */
export function getTrustedContext(): SecureContext {
  if (!additional) initializeTlsTrust(process.env.NODE_EXTRA_CA_CERTS);
  secureContext ??= createTrustedContext(additional ?? []);
  return secureContext;
}

function createTrustedContext(authorities: readonly string[]): SecureContext {
  const missing = new Map(authorities.map((authority) => [signatureEnd(authority), authority]));
  for (const authority of rootCertificates) missing.delete(signatureEnd(authority));
  const context = createSecureContext();
  // The option `ca` would take the place of the built-in list, and to pass that along takes 40 ms.
  if (missing.size > 0) context.context.addCACert(Array.from(missing.values()).join('\n'));
  return context;
}

/** Tells certificates apart, however their lines are broken, without reading all of them. */
function signatureEnd(certificate: string): string {
  return certificate.slice(-160).replace(/\s/g, '').slice(-120);
}

function readExtraAuthorities(
  file: string,
  isRequired: boolean,
  known: ReadonlySet<string>,
): string[] {
  try {
    const blocks = parseCaCertBlocks(readFileSync(file, 'utf8'));
    // Often the file is the system's own bundle, and to parse that would hold up the start.
    const unknown = blocks.filter((block) => !known.has(signatureEnd(block)));
    unknown.forEach((block) => new X509Certificate(block));
    return blocks;
  } catch (cause) {
    if (isRequired) throw new Error('TLS extra CA file is unreadable or invalid', { cause });
    log.warn('Optional extra CA file is unreadable or invalid; retaining strict verification');
    return [];
  }
}

function readSystemAuthorities(): string[] {
  try {
    const bundle = systemBundles.find((file) => existsSync(file));
    if (!bundle) throw new Error('No certificate bundle');
    return parseCaCertBlocks(readFileSync(bundle, 'utf8'));
  } catch {
    log.warn('System CA read failed; retaining default and extra CA');
    return [];
  }
}
