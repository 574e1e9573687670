import { parseJson } from '#shared/json.ts';

/** The facts about an account from which its identity key is derived. */
export interface LocalIdentityDescriptor {
  /** The origin of the API that the credential belongs to. */
  authority: string;
  authRealm: 'standard' | 'premiumIam';
  kind: 'personal' | 'organization';
  userId: string;
  orgId: string | null;
}

interface CredentialOwner {
  authRealm: LocalIdentityDescriptor['authRealm'];
  endpoints: { apiOrigin: string };
  user: { id: string; isBiz: boolean; orgId: string | null };
}

export function createLocalIdentityDescriptor({
  authRealm,
  endpoints,
  user,
}: CredentialOwner): LocalIdentityDescriptor {
  const { id: userId, isBiz, orgId } = user;
  const kind = isBiz ? 'organization' : 'personal';
  return { authority: endpoints.apiOrigin, authRealm, kind, userId, orgId };
}

/** The section of the packaged profile that groups origins into authorities. */
export interface LocalIdentityAuthorities {
  localIdentityAuthorities: readonly { id: string; origins: readonly string[] }[];
  /** Lists the realms in which each organisation's own origin is its authority. */
  localIdentityAuthorityStrategies: Partial<Record<string, 'premiumOriginV1'>>;
}

const keyPrefix = 'v2:';
const PREMIUM_ORIGIN_AUTHORITY_PREFIX = 'premium-origin:';

/** Returns the value of the `identity_key` columns for the account, or null if it cannot be derived. */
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

/** Returns whether the value is a key in canonical form. Keys are compared as text, so no other form is valid. */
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

/** Returns whether the key is that of a personal account, and not of an organisation's member. */
export function isPersonalIdentityKey(value: string): boolean {
  if (!isLocalIdentityKey(value)) return false;
  const [, kind] = JSON.parse(value.slice(keyPrefix.length)) as unknown[];
  return kind === 'personal';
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
  return authorityByOrigin(authorities.localIdentityAuthorities).get(origin) ?? null;
}

type AuthorityList = LocalIdentityAuthorities['localIdentityAuthorities'];
const authorityMaps = new WeakMap<AuthorityList, Map<string, string | null>>();

/** Maps each listed origin to its authority, or to null if the list is inconsistent about it. */
function authorityByOrigin(list: AuthorityList): ReadonlyMap<string, string | null> {
  const cached = authorityMaps.get(list);
  if (cached) return cached;
  const map = new Map<string, string | null>();
  for (const { id, origins } of list.filter((entry) => entry.id && entry.id === entry.id.trim())) {
    for (const origin of origins.flatMap((listed) => normalizeAuthorityOrigin(listed) ?? [])) {
      const isAmbiguous = map.has(origin) && map.get(origin) !== id;
      const isMisnamed =
        id.startsWith(PREMIUM_ORIGIN_AUTHORITY_PREFIX) &&
        id !== derivePremiumOriginAuthority(origin);
      map.set(origin, isAmbiguous || isMisnamed ? null : id);
    }
  }
  authorityMaps.set(list, map);
  return map;
}

/** Returns the authority of an organisation that has its own origin. */
function derivePremiumOriginAuthority(origin: string): string {
  return PREMIUM_ORIGIN_AUTHORITY_PREFIX + origin;
}

/** Returns the normalised origin, or null if the address is anything more than an origin. */
export function normalizeAuthorityOrigin(address: string): string | null {
  // The URL parser tolerates whitespace, control characters and backslashes, which an authority must not
  // contain.
  if (!/^https?:\/\/[^/?#\\\s\p{Cc}]+\/?$/iu.test(address) || !URL.canParse(address)) return null;
  const url = new URL(address);
  return url.username || url.password ? null : url.origin;
}

function isFilled(value: unknown): boolean {
  return typeof value === 'string' && value.trim() !== '';
}
