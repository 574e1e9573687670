import type {
  CapabilitySettings,
  EnterpriseContentType,
} from '#shared/skills/enterprise-market.ts';
import { isRecord } from '#shared/json.ts';
import { buildCapabilitySettingsFromResourceSettings } from './capability-settings.ts';
import type { MarketplaceApiClient } from './marketplace-api-client.ts';
import {
  buildEnterpriseConnectorsPayload,
  buildEnterprisePluginsPayload,
  buildEnterpriseSkillsPayload,
} from './premium-payloads.ts';
import { type MarketListPayload, readText } from './records.ts';

export interface PremiumListQuery {
  keyword?: string;
  page: number;
  pageSize: number;
}

/** Reports that a member has installed something from the organisation's market. */
export interface MarketInstallReport {
  channel: 'enterprise';
  extensionType: 'skill' | 'plugin' | 'connector';
  extensionId: string;
  version?: string;
}

/** The market of the premium edition, which runs on an organisation's own servers. */
export interface PremiumMarket {
  /** Returns null if the answer holds no list. */
  list(type: EnterpriseContentType, query: PremiumListQuery): Promise<MarketListPayload | null>;
  /** Returns the record of one resource. */
  readDetail(
    type: EnterpriseContentType,
    id: string,
    assertCurrent?: () => void,
  ): Promise<Record<string, unknown>>;
  /** Returns null if the market has no settings. */
  readCapabilitySettings(): Promise<CapabilitySettings | null>;
  reportInstall(report: MarketInstallReport, assertCurrent?: () => void): Promise<void>;
}

const marketPath = '/api/v1/enterprise-market';

const payloads = {
  skills: buildEnterpriseSkillsPayload,
  plugins: buildEnterprisePluginsPayload,
  connectors: buildEnterpriseConnectorsPayload,
};

/** Reads the premium market over its API. */
export class PremiumMarketClient implements PremiumMarket {
  readonly #api: Pick<MarketplaceApiClient, 'get' | 'post'>;

  constructor(api: Pick<MarketplaceApiClient, 'get' | 'post'>) {
    this.#api = api;
  }

  async list(
    type: EnterpriseContentType,
    { keyword, page, pageSize }: PremiumListQuery,
  ): Promise<MarketListPayload | null> {
    const query = { keyword: readText(keyword), page, page_size: pageSize };
    return payloads[type](await this.#api.get(`${marketPath}/${type}`, query));
  }

  async readDetail(
    type: EnterpriseContentType,
    id: string,
    assertCurrent?: () => void,
  ): Promise<Record<string, unknown>> {
    const path = `${marketPath}/${type}/${encodeURIComponent(id)}`;
    const detail = await this.#api.get(path, undefined, assertCurrent);
    return isRecord(detail) ? detail : {};
  }

  async readCapabilitySettings(): Promise<CapabilitySettings | null> {
    const response = await this.#api.get(`${marketPath}/resource-settings`);
    const settings = isRecord(response) ? response.resource_settings : undefined;
    return Array.isArray(settings) ? buildCapabilitySettingsFromResourceSettings(settings) : null;
  }

  async reportInstall(report: MarketInstallReport, assertCurrent?: () => void): Promise<void> {
    const { channel, extensionType, extensionId, version } = report;
    const body = { channel, extension_type: extensionType, extension_id: extensionId, version };
    await this.#api.post(`${marketPath}/installs`, body, assertCurrent);
  }
}
