import type { AuthManager } from '#main/auth/auth-manager.ts';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { guardCurrentIdentity } from '#main/auth/identity/scope.ts';
import { readAppMarketplaceApiBaseUrl } from '#main/lib/config/endpoints/service-urls.ts';
import { CHANNEL, getApplicationVersion } from '#main/lib/config/release.ts';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import type { MarketContext } from '#shared/apps/market.ts';
import { NUVIKWORK_RUNTIME_VERSION } from '#shared/apps/versions.ts';
import { buildValues } from '#shared/build-values.ts';
import { errorMessage } from '#shared/errors.ts';
import type { ApplicationLanguage } from '#shared/locale/languages.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { PRODUCT } from '#shared/profile/product-identity.ts';
import type {
  AppCatalogSource,
  AppPackageDownloader,
  AppReleaseSource,
  MarketRequestContext,
} from './market-ports.ts';
import { HttpAppMarketplaceSource, HttpAppMarketplaceSourceError } from './marketplace-source.ts';

export interface MarketSources {
  catalog: AppCatalogSource;
  release: AppReleaseSource;
  package: AppPackageDownloader;
}

/** The source of updates for the applications that are part of the product. */
export interface OfficialAppUpdateSource {
  source: AppReleaseSource;
  downloader: AppPackageDownloader;
  sourceId: string;
  /** Changes with everything that decides which releases the source offers. */
  scopeId: string;
}

interface ContextDeps {
  accounts: Pick<AuthManager, 'ensureFreshAccessToken' | 'getUser'>;
  getLanguage: () => ApplicationLanguage;
  /** Returns a check that throws once another identity is active. */
  captureIdentity?: () => () => void;
}

interface MarketDeps extends ContextDeps {
  accounts: ContextDeps['accounts'] &
    Pick<AuthManager, 'recoverAccessTokenFromUnauthorized' | 'getIdentityScopeStatus'>;
  fetch: NetworkFetch;
  readBaseUrl: () => string | undefined;
  readOfficialBaseUrl: () => string | undefined;
  allowInsecureHttp: boolean;
  log: Pick<CategoryLogger, 'warn'>;
}

const locales: Partial<Record<ApplicationLanguage, MarketContext['client']['locale']>> = {
  zh: 'zh-CN',
  'zh-TW': 'zh-TW',
  'zh-HK': 'zh-TW',
};

/** Describes the signed-in account and this build to the marketplace. The token is never that of a later identity. */
export async function createHttpContext({
  accounts,
  captureIdentity = guardCurrentIdentity,
  ...deps
}: ContextDeps): Promise<MarketRequestContext> {
  const assertIdentity = captureIdentity();
  const accessToken = await accounts.ensureFreshAccessToken({});
  assertIdentity();
  if (!accessToken) throw new HttpAppMarketplaceSourceError('apps-auth-required');
  const { id, orgId } = accounts.getUser() ?? {};
  return {
    accessToken,
    ...(id && { uid: id }),
    orgIds: orgId ? [orgId] : [],
    client: {
      product: PRODUCT,
      clientVersion: getApplicationVersion(),
      channel: CHANNEL,
      platform: process.platform,
      arch: process.arch,
      locale: locales[deps.getLanguage()] ?? 'en-US',
      runtimeVersion: NUVIKWORK_RUNTIME_VERSION,
      manifestVersions: [3, 4],
      packageTargetVersion: 1,
    },
  };
}

/** Creates the clients of the configured marketplaces, and new ones when an address changes. */
export class AppMarkets {
  readonly #deps: MarketDeps;
  #market: { baseUrl: string | undefined; sources: MarketSources } | undefined;
  #official: { baseUrl: string; client: HttpAppMarketplaceSource } | undefined;

  constructor(deps: MarketDeps) {
    this.#deps = deps;
  }

  /** Without a marketplace, the sources are empty. */
  getMarketSources(): MarketSources {
    const baseUrl = this.#deps.readBaseUrl();
    if (this.#market?.baseUrl !== baseUrl || !this.#market) {
      this.#market = { baseUrl, sources: this.#createSources(baseUrl) };
    }
    return this.#market.sources;
  }

  readOfficialAppUpdateSource(): OfficialAppUpdateSource | undefined {
    const baseUrl = this.#deps.readOfficialBaseUrl()?.trim();
    if (!baseUrl) return undefined;
    if (this.#official?.baseUrl !== baseUrl) {
      this.#official = { baseUrl, client: this.#createClient(baseUrl) };
    }
    const { client } = this.#official;
    const { id, appModeId } = AppProfile;
    const scope = [PRODUCT, id, appModeId, process.platform, process.arch, baseUrl];
    return {
      source: client,
      downloader: client,
      sourceId: baseUrl,
      scopeId: JSON.stringify(scope),
    };
  }

  #createSources(baseUrl: string | undefined): MarketSources {
    if (!baseUrl) return createEmptySources();
    try {
      const client = this.#createClient(baseUrl);
      return { catalog: client, release: client, package: client };
    } catch (error) {
      const message = 'Invalid NKAPP marketplace API source; marketplace is unavailable';
      this.#deps.log.warn(message, { error: errorMessage(error) });
      return createEmptySources();
    }
  }

  #createClient(baseUrl: string): HttpAppMarketplaceSource {
    const { fetch, accounts, allowInsecureHttp } = this.#deps;
    return new HttpAppMarketplaceSource({
      baseUrl,
      context: () => createHttpContext(this.#deps),
      fetcher: fetch,
      tokens: accounts,
      allowInsecureHttp,
    });
  }
}

function createEmptySources(): MarketSources {
  const offerNothing = async (apps: readonly { appId: string }[]) =>
    apps.map(({ appId }) => ({
      appId,
      status: 'unavailable',
      reason: 'source-unavailable' as const,
    }));
  const release = {
    queryMetadata: offerNothing,
    query: offerNothing,
    async download(): Promise<never> {
      throw new HttpAppMarketplaceSourceError('source-unavailable');
    },
  };
  return {
    catalog: { list: async () => ({ categories: [], items: [] }), get: async () => null },
    release,
    package: release,
  };
}

let markets: AppMarkets | undefined;

export function getAppMarkets(): AppMarkets {
  return (markets ??= new AppMarkets({
    accounts: getAuthManagerV2(),
    getLanguage,
    fetch: (input, init) => getNetworkRuntime().getFetch()(input, init),
    readBaseUrl: readAppMarketplaceApiBaseUrl,
    readOfficialBaseUrl: () => AppProfile.bizSource('nkapps', 'officialUpdateBaseUrl'),
    allowInsecureHttp: !buildValues.isPackaged,
    log: createCategoryLogger('AppMarket'),
  }));
}
