import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { EnterpriseEntryModes, EntryMode } from '#shared/skills/enterprise-market.ts';
import {
  marketResourceTypes,
  type MarketResourceType,
  type ResourceSetting,
} from '../../organization/marketplace-settings.ts';
import type { MarketplaceConfig } from '../../organization/organization-api-client.ts';

interface Deps {
  organizationId: () => string | undefined;
  /** Returns a function that throws once the identity has changed. */
  captureGuard: () => () => void;
  fetch: (organizationId: string) => Promise<MarketplaceConfig>;
  /** Returns the identity that the caller works for, or undefined where all accounts share their extensions. */
  captureOwner: () => LocalIdentityScope | undefined;
  log: CategoryLogger;
}

const resourceType = z.enum(marketResourceTypes);

const configSchema = z.object({
  enterprise: z.object({
    enabled: z.boolean(),
    webUrl: z.string().optional(),
    allowedOrigins: z.array(z.string()),
    cli: z.record(z.string(), z.record(z.string(), z.looseObject({}))),
  }),
  privateMarkets: z.array(
    z.object({ resourceType, url: z.string(), allowedOrigins: z.array(z.string()) }),
  ),
  resourceSettings: z.array(
    z.object({
      resourceType,
      customEntryEnabled: z.boolean(),
      customEntryMode: z.enum(['enterprise_market', 'private_market']).optional(),
      customEntryNameI18n: z.record(z.string(), z.string()).optional(),
      customEntryPriorityEnabled: z.boolean().optional(),
    }),
  ),
});

/** Where the configuration was kept before each organisation had its own key. */
export const LEGACY_GLOBAL_KEY = 'marketplaceConfig';

export function marketplaceConfigCacheKey(organizationId: string): string {
  return `internal:marketplaceConfig:${organizationId}`;
}

const cacheOf = (organizationId: string) =>
  defineSetting({
    key: marketplaceConfigCacheKey(organizationId),
    schema: configSchema.nullable(),
    default: null,
    scope: 'identity',
  });

const legacyCache = defineSetting({
  key: LEGACY_GLOBAL_KEY,
  schema: configSchema.nullable(),
  default: null,
  scope: 'device',
});

/** Reads what an organisation has configured for its members, and keeps it for times without a connection. */
export class MarketplaceConfiguration {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Reads the configuration from the service and remembers it. Returns null without an organisation. */
  async fetchMarketplaceConfig(): Promise<MarketplaceConfig | null> {
    const organizationId = this.#deps.organizationId();
    if (!organizationId) return null;
    const assertCurrent = this.#deps.captureGuard();
    const config = await this.#deps.fetch(organizationId);
    assertCurrent();
    this.saveMarketplaceConfigCache(organizationId, config);
    return config;
  }

  /** The definitions of connectors may hold tokens, so they are never stored here. */
  saveMarketplaceConfigCache(organizationId: string, config: unknown): void {
    try {
      setSetting(cacheOf(organizationId), configSchema.parse(config));
    } catch (error) {
      const fields = { orgId: organizationId, error: errorMessage(error) };
      this.#deps.log.warn('Failed to save marketplace config cache', fields);
    }
  }

  loadMarketplaceConfigCache(organizationId: string): MarketplaceConfig | null {
    const { captureOwner, log } = this.#deps;
    try {
      const own = getSetting(cacheOf(organizationId), { throwOnError: true });
      // The global value may be that of another identity.
      if (own || captureOwner()) return own;
      const legacy = getSetting(legacyCache, { throwOnError: true });
      if (legacy) {
        const message = 'Loaded marketplace config cache from legacy global key';
        log.info(message, { orgId: organizationId });
      }
      return legacy;
    } catch (error) {
      const fields = { orgId: organizationId, error: errorMessage(error) };
      log.warn('Failed to load marketplace config cache', fields);
      return null;
    }
  }

  /** Returns the configuration of the service, or else the remembered one. */
  async resolveMarketplaceConfig(): Promise<MarketplaceConfig | null> {
    const organizationId = this.#deps.organizationId();
    if (!organizationId) return null;
    const assertCurrent = this.#deps.captureGuard();
    try {
      return await this.fetchMarketplaceConfig();
    } catch (error) {
      assertCurrent();
      const fields = { orgId: organizationId, error: errorMessage(error) };
      this.#deps.log.warn('Enterprise entry modes API failed, trying SQLite cache', fields);
      return this.loadMarketplaceConfigCache(organizationId);
    }
  }

  /** Says how each screen offers the organisation's market. Empty without an organisation. */
  async fetchEnterpriseEntryModes(): Promise<EnterpriseEntryModes> {
    if (!this.#deps.organizationId()) return {};
    const config = await this.resolveMarketplaceConfig();
    const select = (type: MarketResourceType): EntryMode =>
      toEntryMode(config?.resourceSettings.find((setting) => setting.resourceType === type));
    return {
      skill: select('skill'),
      connector: select('connector'),
      expertKit: select('expert_kit'),
    };
  }
}

function toEntryMode(setting: ResourceSetting | undefined): EntryMode {
  if (!setting) return { customEntryEnabled: false, customEntryPriorityEnabled: false };
  const { customEntryEnabled, customEntryMode, customEntryNameI18n } = setting;
  return {
    customEntryEnabled,
    ...(customEntryMode && { customEntryMode }),
    ...(customEntryNameI18n && { customEntryNameI18n }),
    customEntryPriorityEnabled: setting.customEntryPriorityEnabled ?? false,
  };
}
