import { parseJson } from '#shared/json.ts';
import type { AuthData } from '../credential/credential.ts';

/** Who signs in where, as far as it decides who owns local data. */
export interface LocalIdentityDescriptor {
  /** The origin of the API that the credential belongs to. */
  authority: string;
  authRealm: 'standard' | 'premiumIam';
  kind: 'personal' | 'organization';
  userId: string;
  orgId: string | null;
}

export function createLocalIdentityDescriptor({
  authRealm,
  endpoints,
  user,
}: Pick<AuthData, 'authRealm' | 'endpoints' | 'user'>): LocalIdentityDescriptor {
  const { id: userId, isBiz, orgId } = user;
  const kind = isBiz ? 'organization' : 'personal';
  return { authority: endpoints.apiOrigin, authRealm, kind, userId, orgId };
}

/** The part of the packaged profile that says which origins are one authority. */
export interface LocalIdentityAuthorities {
  localIdentityAuthorities: readonly { id: string; origins: readonly string[] }[];
  /** Realms whose organisations each run an origin of their own, which then is the authority. */
  localIdentityAuthorityStrategies: Partial<Record<string, 'premiumOriginV1'>>;
}

const keyPrefix = 'v2:';
const PREMIUM_ORIGIN_AUTHORITY_PREFIX = 'premium-origin:';

/** The owner of local data as it stands in every `identity_key` column, or null when it is unknown. */
export function deriveLocalIdentityKey(
  descriptor: LocalIdentityDescriptor,
  authorities: LocalIdentityAuthorities,
): string | null {
  const { kind, userId, orgId } = descriptor;
  const isOrganization = kind === 'organization';
  if (!userId.trim() || (isOrganization && !orgId?.trim())) return null;
  const realm = isOrganization ? descriptor.authRealm : undefined;
  const authority = resolveLocalIdentityAuthority(descriptor.authority, realm, authorities);
  if (!authority) return null;
  return keyPrefix + JSON.stringify([authority, kind, userId, isOrganization ? orgId : null]);
}

/** Keys are compared as text, so only the one canonical form counts. */
export function isLocalIdentityKey(value: string): boolean {
  if (!value.startsWith(keyPrefix)) return false;
  const parsed = parseJson(value.slice(keyPrefix.length));
  if (!Array.isArray(parsed) || parsed.length !== 4) return false;
  const [authority, kind, userId, orgId] = parsed as unknown[];
  const isOwner = kind === 'personal' ? orgId === null : kind === 'organization' && isFilled(orgId);
  return (
    isOwner &&
    isFilled(authority) &&
    isFilled(userId) &&
    value === keyPrefix + JSON.stringify(parsed)
  );
}

export function resolveLocalIdentityAuthority(
  address: string,
  realm: LocalIdentityDescriptor['authRealm'] | undefined,
  authorities: LocalIdentityAuthorities,
): string | null {
  const origin = normalizeAuthorityOrigin(address);
  if (!origin) return null;
  if (realm && authorities.localIdentityAuthorityStrategies[realm] === 'premiumOriginV1') {
    return derivePremiumOriginAuthority(origin);
  }
  const ids = authorities.localIdentityAuthorities
    .filter(({ origins }) => origins.some((listed) => normalizeAuthorityOrigin(listed) === origin))
    .map(({ id }) => id);
  const [id] = ids;
  // An origin that two authorities claim belongs to neither.
  if (!id || ids.some((other) => other !== id)) return null;
  const isPremium = id.startsWith(PREMIUM_ORIGIN_AUTHORITY_PREFIX);
  return isPremium && id !== derivePremiumOriginAuthority(origin) ? null : id;
}

/** The authority of an organisation that runs an origin of its own. */
function derivePremiumOriginAuthority(origin: string): string {
  return PREMIUM_ORIGIN_AUTHORITY_PREFIX + origin;
}

/** The plain origin of an address that holds nothing else, or null. */
export function normalizeAuthorityOrigin(address: string): string | null {
  // The URL parser forgives blanks, control characters and backslashes; an authority may not have any.
  if (!/^https?:\/\/[^/?#\\\s\p{Cc}]+\/?$/iu.test(address) || !URL.canParse(address)) return null;
  const url = new URL(address);
  return url.username || url.password ? null : url.origin;
}

function isFilled(value: unknown): boolean {
  return typeof value === 'string' && value.trim() !== '';
}
