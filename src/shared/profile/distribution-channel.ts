import { buildValues } from '../build-values.ts';

/** The channel of downloads from the product's own website, and the fallback for a malformed one. */
const WEBSITE_CHANNEL = 'website';

interface DistributionChannelConfig {
  distributionChannel: string;
  /** Added to sign-in links, so that a new account is attributed to the channel. */
  loginAttributionQueryParams: Readonly<Record<string, string>>;
}

export function resolveDistributionChannelConfig(rawChannel: string): DistributionChannelConfig {
  const channel = normalizeDistributionChannel(rawChannel);
  return {
    distributionChannel: channel,
    loginAttributionQueryParams:
      channel === WEBSITE_CHANNEL ? {} : buildLoginAttributionQueryParams(channel),
  };
}

function normalizeDistributionChannel(rawChannel: string): string {
  const words = rawChannel.toLowerCase().match(/[a-z0-9]+/g);
  return words?.join('_') ?? WEBSITE_CHANNEL;
}

function buildLoginAttributionQueryParams(channel: string): Record<string, string> {
  return { utm_source: 'affiliate', utm_medium: channel, utm_campaign: 'online' };
}

const config = resolveDistributionChannelConfig(buildValues.distributionChannel);

export const DISTRIBUTION_CHANNEL = config.distributionChannel;
export const LOGIN_ATTRIBUTION_QUERY_PARAMS = config.loginAttributionQueryParams;
