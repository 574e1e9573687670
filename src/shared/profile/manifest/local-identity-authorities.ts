import { internationalOrigins, nonProductionOrigins, serviceOrigins } from '../origins.ts';
import { PREMIUM_IAM_BASE_URLS } from '../premium-iam-base-url.ts';
import { isInternationalProduct } from '../product-identity.ts';

/**
 * A group of sign-in origins that share their users. The id is part of every identity key: changing it, or
 * removing an origin, cuts users off from their data.
 */
export interface LocalIdentityAuthority {
  readonly id: string;
  readonly origins: readonly string[];
}

const { test, staging } = nonProductionOrigins;

const GLOBAL_AUTHORITIES: readonly LocalIdentityAuthority[] = [
  { id: 'nuvikwork-global-prod', origins: [internationalOrigins.openApi] },
  { id: 'nuvikwork-global-test', origins: [internationalOrigins.testOpenApi] },
];

const CN_AUTHORITIES: readonly LocalIdentityAuthority[] = [
  { id: 'zevudazev-ud-prod', origins: [serviceOrigins.api] },
  { id: 'zevudazev-ud-daily', origins: [test.gateway, test.web] },
  { id: 'zevudazev-ud-staging', origins: [staging.web] },
];

const PREMIUM_AUTHORITIES: readonly LocalIdentityAuthority[] = [
  { id: 'nuvikwork-premium-central-prod', origins: [PREMIUM_IAM_BASE_URLS.prod] },
  { id: 'nuvikwork-premium-central-pre', origins: [PREMIUM_IAM_BASE_URLS.pre] },
];

export function resolveDefaultLocalIdentityAuthorities(
  product?: string,
): readonly LocalIdentityAuthority[] {
  const standard = isInternationalProduct(product) ? GLOBAL_AUTHORITIES : CN_AUTHORITIES;
  return [...standard, ...PREMIUM_AUTHORITIES];
}
