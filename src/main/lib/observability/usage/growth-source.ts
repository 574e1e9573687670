import { isRecord } from '#shared/json.ts';

/** Says under which campaign this installation was distributed. */
export interface GrowthSource {
  attributionId: string;
  trackingParams: Readonly<Record<string, string>>;
}

/** The parameters that campaigns use, with their greatest lengths. */
const TRACKING_LIMITS: Readonly<Record<string, number>> = {
  utm_source: 128,
  utm_medium: 128,
  utm_campaign: 256,
  utm_content: 256,
  utm_term: 256,
  pid: 128,
  rid: 128,
  bd_vid: 512,
  gclid: 512,
  msclkid: 512,
};
/** Advertisers add these to a link by themselves, so they may be there already. */
const mediaAuxiliaryKeys: ReadonlySet<string> = new Set(['bd_vid', 'gclid', 'msclkid']);
const targetPaths = ['/subscribe', '/pricing'];
const maxSourceTypeLength = 64;

export function isDesktopGrowthTrackingParameter(name: string): boolean {
  return Object.hasOwn(TRACKING_LIMITS, name.toLowerCase());
}

/** Returns the source with its known parameters, or undefined if any of them is malformed. */
export function normalizeDesktopGrowthSource(input: unknown): GrowthSource | undefined {
  if (!isRecord(input)) return undefined;
  const { attributionId, trackingParams } = input;
  if (typeof attributionId !== 'string' || !attributionId.trim()) return undefined;
  const given = isRecord(trackingParams) ? trackingParams : {};
  const kept: Record<string, string> = {};
  for (const [key, limit] of Object.entries(TRACKING_LIMITS)) {
    const value = given[key];
    if (value === undefined) continue;
    if (typeof value !== 'string' || value.length > limit) return undefined;
    if (value.trim()) kept[key] = value;
  }
  return { attributionId, trackingParams: kept };
}

/** Returns whether a link leads to a page that counts campaigns, and names none yet. */
export function canAppendDesktopGrowthSource(url: URL, allowedOrigins: readonly string[]): boolean {
  const isTarget =
    url.protocol === 'https:' &&
    allowedOrigins.includes(url.origin) &&
    !url.username &&
    !url.password &&
    targetPaths.includes(url.pathname.replace(/\/$/, ''));
  const names = [...url.searchParams.keys()];
  return (
    isTarget &&
    names.every((name) => {
      if (name === 'attribution_id' || name === 'origin_client_type') return false;
      return !isDesktopGrowthTrackingParameter(name) || mediaAuxiliaryKeys.has(name.toLowerCase());
    })
  );
}

/** Adds the source to the link if the link may carry it, and returns whether it did. */
export function appendDesktopGrowthSource(
  url: URL,
  allowedOrigins: readonly string[],
  source: GrowthSource,
): boolean {
  const valid = normalizeDesktopGrowthSource(source);
  if (!valid || !canAppendDesktopGrowthSource(url, allowedOrigins)) return false;
  const { attributionId, trackingParams } = valid;
  const present = new Set(Array.from(url.searchParams.keys(), (name) => name.toLowerCase()));
  if (Object.keys(trackingParams).some((name) => present.has(name.toLowerCase()))) return false;
  url.searchParams.set('attribution_id', attributionId);
  url.searchParams.set('origin_client_type', 'pc');
  for (const [name, value] of Object.entries(trackingParams)) url.searchParams.set(name, value);
  return true;
}

/** Reads the growth service's answer about a source, or returns undefined if it is about another one. */
export function readGrowthAnswer(answer: unknown, attributionId: string): GrowthSource | undefined {
  if (!isRecord(answer) || answer.attribution_id !== attributionId) return undefined;
  const { source_type: type, tracking_params: trackingParams } = answer;
  const isKnownType = typeof type === 'string' && type.length <= maxSourceTypeLength;
  if (!isKnownType || !isRecord(trackingParams)) return undefined;
  return normalizeDesktopGrowthSource({ attributionId, trackingParams });
}
