import { isRecord } from '../json.ts';
import { BUSINESS_FELTO, BUSINESS_VELKRA, type StandardWebRegistration } from './manifest.ts';
import { isDnsName } from './origin.ts';

const businesses = ['tamblo', 'felto'] as const;

type Business = (typeof businesses)[number];

/** The domains whose links open as pages of a business app. */
export interface BusinessLinkRule {
  readonly business: Business;
  readonly domains: readonly string[];
}

const maxWildcardDomainLength = 253;

const builtInEntries: readonly StandardWebRegistration[] = [BUSINESS_VELKRA, BUSINESS_FELTO].map(
  (appId) => ({
    manifest: { appId, allowedOrigins: [], urlPatterns: [], open: { type: 'guest' } },
  }),
);

/** Checks the document that the server publishes. Returns one rule for each known business. */
export function validateStandardWebLinkRules(document: unknown): readonly BusinessLinkRule[] {
  if (!isRecord(document) || !Array.isArray(document.rules)) {
    throw new Error('Invalid business link rules');
  }
  const domainsOf = new Map<Business, readonly string[]>();
  for (const rule of document.rules as unknown[]) {
    if (!isRecord(rule) || typeof rule.business !== 'string' || !rule.business.trim()) {
      throw new Error('Invalid business link rule');
    }
    const business = businesses.find((known) => known === rule.business);
    if (!business) continue;
    if (domainsOf.has(business) || !Array.isArray(rule.domains)) {
      throw new Error('Duplicate or invalid business link rule');
    }
    domainsOf.set(business, [...new Set(rule.domains.map(normalizeDomain))]);
  }
  return Object.freeze(
    businesses.map((business) =>
      Object.freeze({ business, domains: Object.freeze(domainsOf.get(business) ?? []) }),
    ),
  );
}

function normalizeDomain(value: unknown): string {
  if (typeof value === 'string' && value !== '' && value === value.trim()) {
    const domain = value.toLowerCase();
    const isShort = domain.length <= maxWildcardDomainLength;
    if (isShort && isDnsName(domain.replace(/^\*\./, ''))) return domain;
  }
  throw new Error('Invalid business domain');
}

/** Returns the built-in apps that the rules give domains to. */
export function createStandardWebAppCatalog(
  linkRules: readonly BusinessLinkRule[],
): StandardWebRegistration[] {
  return builtInEntries.flatMap((entry) => {
    const isTamblo = entry.manifest.appId === BUSINESS_VELKRA;
    const business = isTamblo ? 'tamblo' : 'felto';
    const domains = linkRules.find((rule) => rule.business === business)?.domains ?? [];
    if (domains.length === 0) return [];
    const allowedOrigins = domains.map((domain) => `https://${domain}`);
    const path = isTamblo ? '/i/nodes/:id' : '/**';
    const urlPatterns = allowedOrigins.map((origin) => origin + path);
    return [{ ...entry, manifest: { ...entry.manifest, allowedOrigins, urlPatterns } }];
  });
}
