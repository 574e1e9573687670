import {
  type MarketFrame,
  marketFrameKeys,
  type MarketFrames,
} from '#shared/skills/enterprise-market.ts';
import type { MarketResourceType } from '../../organization/marketplace-settings.ts';
import type { MarketplaceConfig } from '../../organization/organization-api-client.ts';

/** Maps each kind of resource to the screen that shows its market. */
export const RESOURCE_TYPE_TO_KEY = {
  skill: 'skill',
  plugin: 'plugin',
  connector: 'connector',
  expert_kit: 'expertKit',
} as const satisfies Record<MarketResourceType, keyof MarketFrames>;

export const ALL_KEYS = marketFrameKeys;

/**
 * Returns the web pages of the organisation's markets by screen. If it has private markets, only they are shown;
 * otherwise every screen shows the same market.
 */
export function resolvePrivateMarketIframes({
  privateMarkets,
  enterprise,
}: MarketplaceConfig): MarketFrames {
  if (privateMarkets.length > 0) {
    return Object.fromEntries(
      privateMarkets.flatMap(({ resourceType, url, allowedOrigins }) => {
        const frame = createFrame(url, allowedOrigins);
        return frame ? [[RESOURCE_TYPE_TO_KEY[resourceType], frame]] : [];
      }),
    );
  }
  const frame = createFrame(enterprise.webUrl ?? '', enterprise.allowedOrigins);
  return frame ? Object.fromEntries(ALL_KEYS.map((key) => [key, frame])) : {};
}

/** Returns undefined for an address that is not safe to embed. Its own origin is allowed by default. */
function createFrame(address: string, origins: readonly string[]): MarketFrame | undefined {
  const url = readSafeUrl(address);
  if (!url) return undefined;
  const allowed = origins.flatMap((origin) => readSafeUrl(origin)?.origin ?? []);
  const allowedOrigins = allowed.length > 0 ? Array.from(new Set(allowed)) : [url.origin];
  return { url: url.href, allowedOrigins };
}

function readSafeUrl(address: string): URL | undefined {
  if (!URL.canParse(address)) return undefined;
  const url = new URL(address);
  if (url.username || url.password) return undefined;
  const isLocal =
    url.protocol === 'http:' && /^(?:127\.0\.0\.1|(?:.+\.)?localhost)$/.test(url.hostname);
  return url.protocol === 'https:' || isLocal ? url : undefined;
}
