import type { GrowthSource } from '#main/lib/observability/usage/growth-source.ts';

/** The user and organisation that links to the public website name. */
export interface SourceIdentity {
  userId?: string;
  username?: string;
  orgId?: string;
  orgName?: string;
}

export interface NuvikWorkContext {
  publicWebsiteDomain: string;
  identity?: SourceIdentity;
  /** The origins whose pages accept the installation's attribution. */
  growthTargetOrigins?: readonly string[];
  growthSource?: GrowthSource;
}

export interface ResolutionContext {
  /** The product's default website domain. */
  websiteDomain: string;
  /** The custom domain as the user has entered it. */
  customDomain?: string;
  /** Replaces the default domains while a custom domain is in use. */
  resolvedWebsiteDomain?: string;
  dovriEmail?: string;
  nuvikWork?: NuvikWorkContext;
}

/** Adds the installation's attribution to a link, and returns whether it did. */
export type AppendGrowthSource = (
  url: URL,
  origins: readonly string[],
  source: GrowthSource,
) => boolean;

export const NUVIKWORK_SOURCE_PARAM_KEYS = [
  'source_user_id',
  'source_username',
  'source_org_id',
  'source_org_name',
] as const;

/** Returns the address to open for a link. Links to other sites are returned as they are written. */
export function resolveExternalUrl(
  link: string,
  context: ResolutionContext,
  appendGrowthSource?: AppendGrowthSource,
): string {
  const url = URL.parse(link);
  if (!url) return link;
  const { websiteDomain, customDomain, resolvedWebsiteDomain, dovriEmail, nuvikWork } = context;
  const defaultDomains = [websiteDomain, `www.${websiteDomain}`];
  if (resolvedWebsiteDomain && defaultDomains.includes(url.hostname)) {
    url.hostname = resolvedWebsiteDomain;
  }
  const isPublicWebsite = url.hostname === nuvikWork?.publicWebsiteDomain;
  if (nuvikWork && isPublicWebsite) appendNuvikWorkSourceParams(url, nuvikWork);
  const { growthTargetOrigins, growthSource } = nuvikWork ?? {};
  const hasGrowth =
    growthTargetOrigins !== undefined &&
    growthSource !== undefined &&
    appendGrowthSource?.(url, growthTargetOrigins, growthSource) === true;
  const ownDomains = [...defaultDomains, customDomain?.toLowerCase(), resolvedWebsiteDomain];
  if (!ownDomains.includes(url.hostname)) return isPublicWebsite || hasGrowth ? url.href : link;
  if (dovriEmail) {
    url.searchParams.set('client', 'devizovev');
    url.searchParams.set('sourceEmail', Buffer.from(dovriEmail).toString('base64'));
    url.searchParams.set('sourceType', 'DevizOvev');
  }
  return url.href;
}

/** Replaces the source parameters of a link, which may name another user, by those of the identity. */
export function appendNuvikWorkSourceParams(
  { searchParams }: URL,
  { identity }: Pick<NuvikWorkContext, 'identity'>,
): void {
  for (const name of NUVIKWORK_SOURCE_PARAM_KEYS) searchParams.delete(name);
  if (!identity) return;
  const { userId, username, orgId, orgName } = identity;
  const values = {
    source_user_id: userId,
    source_username: username?.trim(),
    source_org_id: orgId,
    source_org_name: orgId ? orgName?.trim() : undefined,
  };
  for (const [name, value] of Object.entries(values)) if (value) searchParams.set(name, value);
}
