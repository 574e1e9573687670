import { isDeepStrictEqual } from 'node:util';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type {
  CapabilitySettings,
  EnterpriseBootstrap,
  EnterpriseCategoryList,
  EnterpriseContentType,
  EnterpriseMarketItem,
  EnterpriseMarketList,
  EnterpriseMarketQuery,
  MarketUnavailableReason,
} from '#shared/skills/enterprise-market.ts';
import { DEFAULT_CAPABILITY_SETTINGS, normalizeCapabilitySettings } from './capability-settings.ts';
import { type EnterpriseConnectors, toConnectorMarketsResult } from './enterprise-connectors.ts';
import { MarketplaceApiHttpError } from './marketplace-api-error.ts';
import type { MarketplaceApiClient } from './marketplace-api-client.ts';
import type { PremiumMarket } from './premium-market.ts';
import {
  apiTypeNames,
  type DownloadInfo,
  normalizeCategory,
  normalizeMarkets,
  normalizePage,
  readDownloadInfo,
  readText,
} from './records.ts';

export interface EnterpriseAccount {
  organizationId: string | undefined;
  isEnterprise: boolean;
}

interface Deps {
  account: () => EnterpriseAccount;
  /** Returns a function that throws once the identity has changed. */
  captureGuard: () => () => void;
  api: MarketplaceApiClient;
  /** Serves the settings of connectors; often the same service as `api`. */
  connectorApi: MarketplaceApiClient;
  connectors: EnterpriseConnectors;
  /** Returns the premium edition's market if the account uses it. */
  premium: () => PremiumMarket | undefined;
  /** Returns whether the premium edition is all there is, without the organisation's service behind it. */
  isLegacyMarketFallbackBlocked: () => boolean;
  client: string;
  /** Keeps the last settings that were read, so that an outage lifts no restriction. */
  lastSettings: {
    read: (organizationId: string) => CapabilitySettings | undefined;
    write: (organizationId: string, settings: CapabilitySettings) => void;
  };
  log: CategoryLogger;
}

const organizationPath = '/api/v1/organizations/current';
const categoriesPath = '/tovu/api/v1/organizations/current/plugins/category/effective';
const settingsPath = `${organizationPath}/capability-settings`;
const defaultPageSize = 50;
const authorizePageSize = 100;
/** Ends the search in a market that never runs out of pages. */
const maxPages = 500;

/** Reads the skills, plugins and connectors that an organisation offers to its members. */
export class EnterpriseMarketplaceService {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get connectors(): EnterpriseConnectors {
    return this.#deps.connectors;
  }

  async getBootstrap(contentType: EnterpriseContentType): Promise<EnterpriseBootstrap> {
    const { organizationId, isEnterprise } = this.#deps.account();
    if (!isEnterprise || !organizationId) return { eligible: false };
    try {
      await this.listMarkets({ contentType, pageSize: 1 });
      return { eligible: true, organizationId };
    } catch (error) {
      const unavailableReason = this.toUnavailableReason(error);
      return { eligible: false, organizationId, unavailableReason };
    }
  }

  async listMarkets(query: EnterpriseMarketQuery): Promise<EnterpriseMarketList> {
    const { contentType, keyword, page = 1, pageSize = defaultPageSize } = query;
    const { account, api, captureGuard, connectors } = this.#deps;
    const { organizationId, isEnterprise } = account();
    if (!isEnterprise || !organizationId) return { contentType, markets: [] };
    const assertCurrent = captureGuard();
    const premium = await this.premiumEnterpriseListResult(contentType, keyword, page, pageSize);
    assertCurrent();
    if (premium) return premium;
    if (contentType === 'connectors') {
      const request = { page, pageSize, keyword };
      const flags = { allowSupersededConnectorResult: true };
      return toConnectorMarketsResult(
        await connectors.listConnectorMarketServers(request, organizationId, flags),
      );
    }
    const response = await api.get(
      `${organizationPath}/${contentType}`,
      {
        keyword: readText(keyword),
        'pagination.current_page': String(page),
        'pagination.page_size': String(pageSize),
      },
      assertCurrent,
    );
    return toListResult(response, contentType);
  }

  /** Returns null if the premium market is not used or cannot answer, so that the caller reads the other service. */
  async premiumEnterpriseListResult(
    contentType: EnterpriseContentType,
    keyword: string | undefined,
    page: number,
    pageSize: number,
  ): Promise<EnterpriseMarketList | null> {
    try {
      const query = { keyword, page, pageSize };
      const payload = await this.#deps.premium()?.list(contentType, query);
      return payload ? toListResult(payload, contentType) : null;
    } catch (error) {
      const message = 'Premium enterprise channel failed, falling back to legacy';
      this.#deps.log.warn(message, { contentType, error: errorMessage(error) });
      return null;
    }
  }

  /**
   * Returns an item as the market lists it now, with a fresh download address. Throws `IDENTITY_ACCESS_DENIED` if the
   * market does not list it for this account.
   */
  async authorizeItem(
    contentType: EnterpriseContentType,
    id: string,
  ): Promise<EnterpriseMarketItem & DownloadInfo> {
    const assertCurrent = this.#deps.captureGuard();
    const item = await this.findItem(contentType, id);
    if (!item) throw new LocalIdentityError('IDENTITY_ACCESS_DENIED');
    const info = await this.resolveAuthorizeDownloadInfo(contentType, id, assertCurrent);
    assertCurrent();
    return { ...item, ...info };
  }

  /** Returns undefined if the market does not list the item for this account. */
  async findItem(
    contentType: EnterpriseContentType,
    id: string,
  ): Promise<EnterpriseMarketItem | undefined> {
    const assertCurrent = this.#deps.captureGuard();
    const { organizationId, isEnterprise } = this.#deps.account();
    if (!isEnterprise || !organizationId) return undefined;
    for (let page = 1; page <= maxPages; page += 1) {
      const list = await this.listMarkets({ contentType, page, pageSize: authorizePageSize });
      assertCurrent();
      const item = list.markets.flatMap(({ items }) => items).find((each) => each.id === id);
      if (item || page >= (list.page?.lastPage ?? 1)) return item;
    }
    return undefined;
  }

  async resolveAuthorizeDownloadInfo(
    contentType: EnterpriseContentType,
    id: string,
    assertCurrent: () => void,
  ): Promise<DownloadInfo> {
    const { premium, isLegacyMarketFallbackBlocked, log } = this.#deps;
    const market = premium();
    if (!market || !isLegacyMarketFallbackBlocked()) return this.fetchDownloadInfo(contentType, id);
    const type = contentType === 'skills' ? 'skills' : 'plugins';
    const detail = await market.readDetail(type, id, assertCurrent);
    assertCurrent();
    const info = readDownloadInfo(detail);
    if (!info) {
      const message = 'Premium enterprise detail missing download url during install authorize';
      log.warn(message, { contentType, itemId: id });
      throw new CodedError('ENTERPRISE_MARKET_DOWNLOAD_URL_MISSING');
    }
    const version = readText(detail.version);
    return { ...info, ...(version && { version }) };
  }

  async fetchDownloadInfo(contentType: EnterpriseContentType, id: string): Promise<DownloadInfo> {
    const kind = contentType === 'skills' ? 'skills' : 'plugins';
    const path = `${organizationPath}/${kind}/${encodeURIComponent(id)}/download`;
    const info = readDownloadInfo(await this.#deps.api.get(path));
    if (info) return info;
    const message = 'Enterprise download API returned empty download_url';
    throw new MarketplaceApiHttpError({ status: 502, message });
  }

  async listCategories(
    contentType: EnterpriseContentType,
    organizationId = this.#deps.account().organizationId,
  ): Promise<EnterpriseCategoryList> {
    const { premium, captureGuard, api, client } = this.#deps;
    if (premium() || !organizationId || contentType === 'connectors') {
      return { contentType, categories: [] };
    }
    const query = { client, type: apiTypeNames[contentType] };
    const response = await api.get(categoriesPath, query, captureGuard());
    const entries = isRecord(response) ? response.categories : response;
    const categories = Array.isArray(entries)
      ? entries.flatMap((entry) => normalizeCategory(entry, contentType) ?? [])
      : [];
    return { contentType, categories };
  }

  /** Returns what members may do. Never rejects: while the service cannot answer, the last settings stay in force. */
  async fetchCapabilitySettings(): Promise<CapabilitySettings> {
    try {
      return await this.#refreshSettings((url) => this.fetchCapabilitySettingsUrl(url));
    } catch (error) {
      const message =
        'Enterprise capability-settings source resolution failed, falling back to defaults';
      this.#deps.log.warn(message, { error: errorMessage(error) });
      return this.#lastSettings();
    }
  }

  /** Works like `fetchCapabilitySettings`, but throws if the service cannot answer. */
  readCapabilitySettings(): Promise<CapabilitySettings> {
    return this.#refreshSettings((url) => this.#readSettingsUrl(url));
  }

  async fetchCapabilitySettingsUrl(url: string): Promise<CapabilitySettings> {
    try {
      return await this.#readSettingsUrl(url);
    } catch (error) {
      const message = 'Enterprise capability-settings fetch failed, falling back to defaults';
      this.#deps.log.warn(message, describeFailure(error));
      return this.#lastSettings();
    }
  }

  toUnavailableReason(error: unknown): MarketUnavailableReason {
    const status = error instanceof MarketplaceApiHttpError ? error.status : undefined;
    if (status === 401 || status === 403) return 'unauthorized';
    if (status === 404 || status === 501) return 'not_deployed';
    this.#deps.log.warn('Enterprise marketplace bootstrap failed', describeFailure(error));
    return 'error';
  }

  /** Reads the settings and remembers them for the organisation. */
  async #refreshSettings(
    readUrl: (url: string) => Promise<CapabilitySettings>,
  ): Promise<CapabilitySettings> {
    const { account, captureGuard, lastSettings } = this.#deps;
    const assertCurrent = captureGuard();
    const { organizationId } = account();
    const settings = await this.#readSettings(readUrl);
    assertCurrent();
    if (organizationId && !isDeepStrictEqual(lastSettings.read(organizationId), settings)) {
      lastSettings.write(organizationId, settings);
    }
    return settings;
  }

  async #readSettings(
    readUrl: (url: string) => Promise<CapabilitySettings>,
  ): Promise<CapabilitySettings> {
    const { premium, account, api, connectorApi, log } = this.#deps;
    try {
      const settings = await premium()?.readCapabilitySettings();
      if (settings) return settings;
    } catch (error) {
      const message = 'Premium capability settings channel failed, falling back to org plane';
      log.warn(message, { error: errorMessage(error) });
    }
    if (!account().organizationId) return DEFAULT_CAPABILITY_SETTINGS;
    const url = api.resolveUrl(settingsPath);
    const connectorUrl = connectorApi.resolveUrl(settingsPath);
    if (url === connectorUrl) return readUrl(url);
    const [settings, { connector }] = await Promise.all([readUrl(url), readUrl(connectorUrl)]);
    return { ...settings, connector };
  }

  async #readSettingsUrl(url: string): Promise<CapabilitySettings> {
    return normalizeCapabilitySettings(await this.#deps.api.getUrl(url));
  }

  #lastSettings(): CapabilitySettings {
    const { account, lastSettings } = this.#deps;
    const { organizationId } = account();
    const known = organizationId ? lastSettings.read(organizationId) : undefined;
    return known ?? DEFAULT_CAPABILITY_SETTINGS;
  }
}

function toListResult(response: unknown, contentType: EnterpriseContentType): EnterpriseMarketList {
  const { collections, page } = isRecord(response) ? response : {};
  const normalized = normalizePage(page);
  const markets = normalizeMarkets(collections, contentType);
  return { contentType, markets, ...(normalized && { page: normalized }) };
}

function describeFailure(error: unknown): Record<string, unknown> {
  const requestId = error instanceof MarketplaceApiHttpError ? error.requestId : undefined;
  return { error: errorMessage(error), ...(requestId && { requestId }) };
}
