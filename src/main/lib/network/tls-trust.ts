import { X509Certificate } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { createSecureContext, rootCertificates, type SecureContext } from 'node:tls';
import { parseCaCertBlocks } from '#main/lib/config/device-environment/certificates.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { readSystemAuthorities } from './system-authorities.ts';
import { enforceTlsVerification, recordTlsBaseline } from './tls-environment.ts';

/** The authorities that this thread trusts in addition to the runtime's built-in ones. */
let additional: { extra: string[]; system: string[] } | undefined;
let secureContext: SecureContext | undefined;
/** The latest context of `getContextTrustingAlso`. */
let withOwn: { pem: string; base: SecureContext; context: SecureContext } | undefined;
let hasApplied = false;
const log = createCategoryLogger('TlsTrust');

/** Enforces certificate verification. Must run first in the process and in each worker thread. */
export function applyTlsStrictVerification(
  environment = process.env,
  platform: string = process.platform,
): void {
  // On HarmonyOS the state of the first call stays in force.
  if (platform === 'openharmony' && hasApplied) return;
  hasApplied = true;
  recordTlsBaseline(environment);
  enforceTlsVerification(environment);
  // Only a required file can fail the start, so otherwise loading waits for the first connection.
  const isRequired = environment.NUVIKWORK_TLS_EXTRA_CA_REQUIRED === '1';
  if (isRequired) initializeTlsTrust(environment.NODE_EXTRA_CA_CERTS, isRequired);
}

/** Always returns true: no setting turns certificate verification off. */
export function isTlsStrictVerificationEnabled(): boolean {
  return true;
}

/** Loads the system's authorities and those in the extra file. Throws only if the extra file is required. */
export function initializeTlsTrust(extraCaPath?: string, extraCaRequired = false): void {
  if (extraCaRequired && !extraCaPath) throw new Error('TLS required extra CA path is missing');
  if (!canExtendTrust()) {
    if (extraCaRequired)
      throw new Error('TLS extra CA cannot be installed: runtime CA API unavailable');
    log.warn('System CA API unavailable; retaining strict default verification');
    additional = { extra: [], system: [] };
    return;
  }
  const system = tryReadSystemAuthorities();
  const known = new Set([...rootCertificates, ...system].map(signatureEnd));
  const extra = extraCaPath ? readExtraAuthorities(extraCaPath, extraCaRequired, known) : [];
  additional = { extra, system };
  secureContext = undefined;
  // Otherwise the context is built at the first connection, which keeps it out of the start-up time.
  if (extraCaRequired) secureContext = installTrust(additional, true);
  const counts = `default=${rootCertificates.length} system=${system.length} extra=${extra.length}`;
  log.info(`Trust initialized: ${counts}`);
}

/**
 * Returns the context that every TLS connection must use. Node 20 cannot replace its default list of
 * authorities, so a connection without this context trusts only the built-in ones.
 */
export function getTrustedContext(): SecureContext {
  if (!additional) initializeTlsTrust(process.env.NODE_EXTRA_CA_CERTS);
  secureContext ??= installTrust(additional!, false);
  return secureContext;
}

/** Returns the usual authorities with those of a PEM text, for one host's connections. */
export function getContextTrustingAlso(pem: string): SecureContext {
  if (withOwn?.pem === pem && withOwn.base === getTrustedContext()) return withOwn.context;
  const base = getTrustedContext();
  const { extra, system } = additional!;
  const context = installTrust({ extra: [...extra, ...parseCaCertBlocks(pem)], system }, false);
  withOwn = { pem, base, context };
  return context;
}

/** The method that adds authorities is not a public API of Node, so a later version may lack it. */
function canExtendTrust(): boolean {
  return typeof createSecureContext({ ca: [] }).context.addCACert === 'function';
}

/** Builds the largest trust set that the runtime accepts: with the system's authorities, or without them. */
function installTrust(
  { extra, system }: NonNullable<typeof additional>,
  isRequired: boolean,
): SecureContext {
  try {
    return createTrustedContext([...extra, ...system]);
  } catch {
    log.warn('System CA installation failed; retaining strict verification');
  }
  try {
    return createTrustedContext(extra);
  } catch (cause) {
    if (isRequired) throw new Error('TLS extra CA installation failed', { cause });
    log.warn('Optional extra CA installation failed; retaining strict default verification');
    return createSecureContext();
  }
}

function createTrustedContext(authorities: readonly string[]): SecureContext {
  const missing = new Map(authorities.map((authority) => [signatureEnd(authority), authority]));
  for (const authority of rootCertificates) missing.delete(signatureEnd(authority));
  const context = createSecureContext();
  // The `ca` option would replace the built-in list, and passing that list again takes 40 ms.
  if (missing.size > 0) context.context.addCACert(Array.from(missing.values()).join('\n'));
  return context;
}

/** Returns a key that identifies a certificate regardless of its line breaks, without parsing it. */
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
    // The file is often the system's own bundle, and parsing that would delay start-up.
    const unknown = blocks.filter((block) => !known.has(signatureEnd(block)));
    unknown.forEach((block) => new X509Certificate(block));
    return blocks;
  } catch (cause) {
    if (isRequired) throw new Error('TLS extra CA file is unreadable or invalid', { cause });
    log.warn('Optional extra CA file is unreadable or invalid; retaining strict verification');
    return [];
  }
}

function tryReadSystemAuthorities(): string[] {
  try {
    return readSystemAuthorities();
  } catch {
    log.warn('System CA read failed; retaining default and extra CA');
    return [];
  }
}
