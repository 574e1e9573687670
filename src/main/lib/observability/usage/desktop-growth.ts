import { withDeadline } from '#shared/async/deadline.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { parseJson } from '#shared/json.ts';
import { DISTRIBUTION_CHANNEL } from '#shared/profile/distribution-channel.ts';
import {
  appendDesktopGrowthSource,
  canAppendDesktopGrowthSource,
  type GrowthSource,
  normalizeDesktopGrowthSource,
  readGrowthAnswer,
} from './growth-source.ts';

const queryTimeoutMs = 3000;
const websiteChannel = 'website';

/** How this installation was distributed, as far as its updater configuration could be read. */
interface DistributionChannels {
  effective: string;
  cfgUnavailable: boolean;
}

interface GrowthRead {
  source?: GrowthSource;
  /** True if the source may be known later. */
  cfgUnavailable?: boolean;
}

interface GrowthQuery {
  source?: GrowthSource;
  /** The value of the Retry-After header of a service that is overloaded. */
  retryAfter?: string;
}

type GrowthFetch = (
  url: URL,
  init: { credentials: 'omit'; cache: 'no-store'; redirect: 'error'; signal: AbortSignal },
) => Promise<Pick<Response, 'ok' | 'status' | 'headers' | 'text'>>;

/** Without a connected installation, only the channel of the build is known. */
let readInstalledChannels = (): DistributionChannels => ({
  effective: DISTRIBUTION_CHANNEL,
  cfgUnavailable: process.platform === 'win32',
});

/** Has the campaign read from what the installer has written. */
export function provideDistributionChannels(read: () => DistributionChannels): void {
  readInstalledChannels = read;
}

/** Returns the campaign under which this installation was distributed. Only Windows installers carry one. */
export function readDesktopGrowthSource({
  platform = process.platform as string,
  readChannels = readInstalledChannels,
} = {}): GrowthRead {
  if (platform !== 'win32') return {};
  try {
    const { effective, cfgUnavailable } = readChannels();
    const source =
      effective === websiteChannel
        ? undefined
        : normalizeDesktopGrowthSource({ attributionId: effective });
    return { source, cfgUnavailable };
  } catch {
    return {};
  }
}

/** Asks the growth service for the parameters of a campaign. Never rejects. */
export async function fetchSource(
  endpoint: URL | string,
  attributionId: string,
  fetch: GrowthFetch,
  timeoutMs = queryTimeoutMs,
): Promise<GrowthQuery> {
  try {
    return await withDeadline(timeoutMs, async (signal) => {
      const url = new URL(endpoint);
      url.searchParams.set('attribution_id', attributionId);
      const response = await fetch(url, {
        credentials: 'omit',
        cache: 'no-store',
        redirect: 'error',
        signal,
      });
      if (response.ok) {
        const source = readGrowthAnswer(parseJson(await response.text()), attributionId);
        return source ? { source } : {};
      }
      const retryAfter = response.headers.get('retry-after');
      const isBusy = response.status === 429 || response.status === 503;
      return isBusy && retryAfter !== null ? { retryAfter } : {};
    });
  } catch {
    return {};
  }
}

/** The growth service, which is asked only while somebody names its address. */
let service: { getEndpoint: () => URL | undefined; fetch: GrowthFetch } | undefined;
let known: GrowthSource | undefined;

/** Connects the growth service and asks it for this installation's campaign, until disposed. */
export function prefetchTallyoGrowthSource(
  source: GrowthSource | undefined,
  connection: NonNullable<typeof service>,
): Dispose {
  service = connection;
  if (source) void queryDesktopGrowthSource(source);
  return () => {
    if (service === connection) service = undefined;
  };
}

/** Returns this installation's campaign, with the parameters that the growth service has told. */
export function getDesktopGrowthSource(): GrowthSource | undefined {
  const { source } = readDesktopGrowthSource();
  return source && known?.attributionId === source.attributionId ? known : source;
}

/** Completes the source with what the growth service knows about it. */
export async function queryDesktopGrowthSource(
  source: GrowthSource,
): Promise<GrowthSource | undefined> {
  const endpoint = service?.getEndpoint();
  if (!service || !endpoint) return source;
  const answer = await fetchSource(endpoint, source.attributionId, service.fetch);
  known = answer.source ?? known;
  return answer.source ?? source;
}

/** Attributes visits of the website's pricing pages. */
export const desktopGrowth = {
  getGrowthTargetOrigins: (publicWebsiteUrl: string): readonly string[] => [
    new URL(publicWebsiteUrl).origin,
  ],
  getDesktopGrowthSource,
  queryDesktopGrowthSource,
  canAppendDesktopGrowthSource,
  appendDesktopGrowthSource,
};
