import * as z from 'zod';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { createServiceClient } from '#main/auth/api/service-client.ts';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { isTorvaneOrganization } from '#main/auth/staff-organization.ts';
import { getPluginApiBaseUrl } from '#main/lib/config/endpoints/service-urls.ts';
import { getPluginMarket } from '#main/lib/extensions/plugin-market/plugin-market.ts';
import type { PluginApiClientImpl } from '#main/lib/extensions/plugin-market/plugin-api-client.ts';
import {
  capturePublicConnectorMarketContext,
  type PublicConnectorMarketContext,
  resolvePublicMarketIndustry,
} from '#main/lib/extensions/skill-hub/market-context.ts';
import {
  type FeaturedAudience,
  type FeaturedViewer,
  matchesAudience,
  withAbortSignals,
} from '#main/lib/extensions/skill-market/featured/audience.ts';
import {
  featuredCard,
  featuredKinds,
  featuredListPath,
} from '#main/lib/extensions/skill-market/featured/featured-lists.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getProfileOverrideService } from '#main/lib/remote-config/profile-override/profile-override.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { FeaturedMarketIds } from '#shared/extension-market/plugin-records.ts';
import type { FeaturedItem } from '#shared/home/content.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { defineContentEntry } from './content-entry.ts';

const log = createCategoryLogger('OperationalContent');

const clientId = 'desktop';
const maxItems = 6;
const namePageSize = 100;

/** Names the market's lists for the home page. Without it, nothing is asked for. */
export const featuredListsEntry = defineContentEntry({
  key: 'component:HomepageFeaturedItems',
  schema: z.object({
    basePath: z.string().regex(/^(?:\/[\w.~-]+)+$/),
    kinds: z.array(z.enum(featuredKinds)).default(['expertKit', 'skill']),
  }),
  messages: {
    cleared: 'Homepage featured items cleared',
    invalid: 'Invalid homepage featured items, dropping',
    updated: 'Homepage featured items updated',
  },
  describe: ({ basePath, kinds }) => ({ basePath, kinds }),
});

/** Returns what a downloaded resource of the home page belongs to. Any change of the account or mode gives another token. */
export function getScope() {
  const snapshot = getProfileOverrideService().getCurrentPayload().snapshot;
  const { identityKey, activationId } = requireChatIdentityScope();
  const { identityEpoch, industrySelectionRevision } = snapshot;
  const { appModeId } = AppProfile;
  const code = resolvePublicMarketIndustry(snapshot);
  return {
    scopeKey: `${identityKey}:${appModeId}`,
    token: JSON.stringify([
      identityKey,
      appModeId,
      identityEpoch,
      industrySelectionRevision,
      activationId,
    ]),
    ...(code && { industry: { code } }),
  };
}

/** Returns a check that throws once the account or the app mode has changed. */
function guardScope(): () => void {
  const { token } = getScope();
  return () => {
    if (getScope().token !== token) throw resourceError('HOMEPAGE_SOURCE_CHANGED');
  };
}

/** Returns the items that the market features for this user. A failed list is left out. */
export async function listFeaturedItems(
  language: string,
  signal?: AbortSignal,
): Promise<FeaturedItem[]> {
  const lists = featuredListsEntry.get();
  if (!lists) return [];
  const assertCurrent = guardScope();
  const client = createServiceClient({ baseUrl: getPluginApiBaseUrl });
  const viewer = describeViewer();
  const end = getProfileOverrideService().getIndustryEditionActivation();
  const read = async (kind: (typeof featuredKinds)[number]): Promise<FeaturedItem[]> => {
    const { path } = featuredListPath(lists.basePath, clientId, language, { kind });
    const cards = await withAbortSignals([signal, end], (either) =>
      client.call({ method: 'GET', path, signal: either, assertCurrent }, listSchema),
    );
    return cards.items
      .filter((card) => matchesAudience(card as FeaturedAudience, viewer))
      .map((card) => toItem(featuredCard(kind, language)(card), card.externalRef));
  };
  const results = await Promise.allSettled(lists.kinds.map(read));
  assertCurrent();
  return results
    .flatMap((result) => {
      if (result.status === 'fulfilled') return result.value;
      log.warn('Failed to fetch a featured list', { error: errorMessage(result.reason) });
      return [];
    })
    .slice(0, maxItems);
}

const listSchema = z.object({
  items: z.array(z.looseObject({ externalRef: z.string().nullish() })).max(200),
});

function toItem(
  { id, kind, name, description }: Omit<FeaturedItem, 'marketId'>,
  externalRef: string | null | undefined,
): FeaturedItem {
  return { id, kind, name, description, marketId: externalRef || id };
}

function describeViewer(): FeaturedViewer {
  const account = getAuthManagerV2().getCommittedAuthContextSnapshot();
  const { tier, deployment } = account?.edition ?? {};
  return {
    type: account?.orgId ? 'organization' : 'personal',
    premiumSession: account?.isPremiumEdition ?? false,
    organizationType: account?.orgId ? 'enterprise' : undefined,
    tier,
    deployment,
    torvaneOrganization: isTorvaneOrganization(account?.orgId),
  };
}

type PluginReader = Pick<PluginApiClientImpl, 'getPluginDetail' | 'listPlugins'>;

/** Returns the id of a featured plugin in the market. Throws if the user cannot install it there. */
export async function openFeaturedPlugin(featured: FeaturedMarketIds): Promise<string> {
  const assertCurrent = guardScope();
  const { industry } = getScope();
  const id = featured.externalRef ?? featured.uuid;
  try {
    const { api } = getPluginMarket();
    const context = industry && capturePublicConnectorMarketContext(industry.code);
    const detail = await resolvePluginDetail(id, assertCurrent, context, featured, api);
    return detail.plugin_id;
  } catch (error) {
    const code = homepageResourceHttpNotFound(error, 'detail');
    throw code ? resourceError(code) : error;
  }
}

const detailSchema = z.looseObject({
  plugin_id: z.string(),
  plugin_name: z.string().nullish(),
  status: z.string().nullish(),
  clients: z.array(z.string()).nullish(),
});

/** Returns the market's record of an active plugin for this application. */
export async function resolvePluginDetail(
  pluginId: string,
  assertCurrent: () => void,
  context: PublicConnectorMarketContext | undefined,
  featured: FeaturedMarketIds | undefined,
  api: PluginReader,
): Promise<z.infer<typeof detailSchema>> {
  let detail = detailSchema.parse(
    await api.getPluginDetail(pluginId, context, context && featured),
  );
  assertCurrent();
  const isExpected = [pluginId, featured?.uuid, featured?.externalRef].includes(detail.plugin_id);
  if (!isExpected) throw resourceError('HOMEPAGE_IDENTITY_MISMATCH');
  if (!detail.status) {
    const query = { keyword: detail.plugin_name ?? '', page: 1, pageSize: namePageSize };
    const { plugins } = await api.listPlugins(query, context);
    assertCurrent();
    const listed = plugins
      .flatMap((plugin) => detailSchema.safeParse(plugin).data ?? [])
      .filter((plugin) => plugin.plugin_id === detail.plugin_id);
    if (listed.length !== 1) throw resourceError('HOMEPAGE_MARKET_UNAVAILABLE');
    detail = { ...listed[0], ...detail, status: listed[0]!.status };
  }
  if (detail.status !== 'active') throw resourceError('HOMEPAGE_MARKET_UNAVAILABLE');
  if (detail.clients && !detail.clients.includes(clientId)) {
    throw resourceError('HOMEPAGE_UNSUPPORTED');
  }
  return detail;
}

type ResourceCode =
  | 'HOMEPAGE_SOURCE_CHANGED'
  | 'HOMEPAGE_IDENTITY_MISMATCH'
  | 'HOMEPAGE_MARKET_UNAVAILABLE'
  | 'HOMEPAGE_UNSUPPORTED'
  | 'HOMEPAGE_NOT_FOUND'
  | 'HOMEPAGE_DOWNLOAD_NOT_FOUND';

function resourceError(code: ResourceCode): CodedError {
  return new CodedError(code);
}

/** Returns the code for a resource that the market no longer has, or undefined for any other failure. */
export function homepageResourceHttpNotFound(
  error: unknown,
  kind: 'detail' | 'download',
): 'HOMEPAGE_NOT_FOUND' | 'HOMEPAGE_DOWNLOAD_NOT_FOUND' | undefined {
  let level = error;
  for (let depth = 0; depth < 3 && level; depth += 1) {
    const read = (name: string, owner = level): unknown => Reflect.get(Object(owner), name);
    const status = read('status') ?? read('statusCode') ?? read('status', read('response'));
    if (typeof status === 'number' || typeof status === 'string') {
      if (Number(status) !== 404) return undefined;
      return kind === 'detail' ? 'HOMEPAGE_NOT_FOUND' : 'HOMEPAGE_DOWNLOAD_NOT_FOUND';
    }
    const message = typeof level === 'string' ? level : read('message');
    const [, reported, code] =
      /(?:^|:\s*)(HTTP error|Download failed:) (\d{3})(?=[:\s]|$)/i.exec(String(message)) ?? [];
    if (reported && code !== '404') return undefined;
    if (reported) {
      const isDownload = reported.toLowerCase().startsWith('download');
      return isDownload ? 'HOMEPAGE_DOWNLOAD_NOT_FOUND' : 'HOMEPAGE_NOT_FOUND';
    }
    level = read('cause');
  }
  return undefined;
}
