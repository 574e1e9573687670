import { isRecord } from '#shared/json.ts';
import { isHttpUrl } from '#shared/profile/urls.ts';

export const marketResourceTypes = ['skill', 'plugin', 'connector', 'expert_kit'] as const;

export type MarketResourceType = (typeof marketResourceTypes)[number];

/** How one kind of resource is offered to an organisation's members. */
export interface ResourceSetting {
  resourceType: MarketResourceType;
  customEntryEnabled: boolean;
  customEntryMode?: 'enterprise_market' | 'private_market';
  customEntryNameI18n?: Record<string, string>;
  customEntryPriorityEnabled?: boolean;
}

/** A market page of the organisation, which the application embeds. */
export interface PrivateMarket {
  resourceType: MarketResourceType;
  url: string;
  /** The origins with which the page may exchange messages. */
  allowedOrigins: string[];
}

/** How to tell whether a command-line tool is installed in a sufficient version. */
export interface CliPlatformConfig {
  readyCheck?: string;
  minVersion?: string;
  [field: string]: unknown;
}

/** Maps a tool to its configurations by platform. */
export type CliToolMap = Record<string, Record<string, CliPlatformConfig>>;

const platformKeys = [
  'darwin-arm64',
  'darwin-x64',
  'linux-arm64',
  'linux-x64',
  'win32-arm64',
  'win32-x64',
];
/** Older configurations describe only this tool, without naming it. */
const unnamedTool = 'xepo';

export function parseCliConfig(raw: unknown): CliToolMap {
  if (!isRecord(raw)) return {};
  const tools = new Map<string, Record<string, CliPlatformConfig>>();
  const unnamed = new Map<string, CliPlatformConfig>();
  for (const [key, value] of Object.entries(raw)) {
    if (!isRecord(value)) continue;
    if (platformKeys.includes(key)) unnamed.set(key, parsePlatformConfig(value));
    else tools.set(key, parsePlatforms(value));
  }
  if (unnamed.size > 0) {
    tools.set(unnamedTool, { ...Object.fromEntries(unnamed), ...tools.get(unnamedTool) });
  }
  return Object.fromEntries(tools);
}

export function parseResourceSettings(list: unknown): ResourceSetting[] {
  return readResources(list).map(({ resourceType, entry }) => {
    const mode = (['enterprise_market', 'private_market'] as const).find(
      (known) => known === entry.custom_entry_mode,
    );
    const names = readNames(entry.custom_entry_name_i18n);
    const hasPriority = entry.custom_entry_priority_enabled;
    return {
      resourceType,
      customEntryEnabled: entry.custom_entry_enabled === true,
      ...(mode && { customEntryMode: mode }),
      ...(names && { customEntryNameI18n: names }),
      ...(typeof hasPriority === 'boolean' && { customEntryPriorityEnabled: hasPriority }),
    };
  });
}

/** Returns at most one market for each kind of resource: the first with a usable address. */
export function parsePrivateMarkets(list: unknown): PrivateMarket[] {
  const markets = new Map<MarketResourceType, PrivateMarket>();
  for (const { resourceType, entry } of readResources(list)) {
    const { url, allowed_origins: origins } = isRecord(entry.iframe) ? entry.iframe : {};
    if (markets.has(resourceType) || typeof url !== 'string' || !isHttpUrl(url)) continue;
    const allowed = Array.isArray(origins)
      ? origins.filter((origin): origin is string => typeof origin === 'string' && origin !== '')
      : [];
    const allowedOrigins = allowed.length > 0 ? allowed : [new URL(url).origin];
    markets.set(resourceType, { resourceType, url, allowedOrigins });
  }
  return Array.from(markets.values());
}

function readResources(
  list: unknown,
): { resourceType: MarketResourceType; entry: Record<string, unknown> }[] {
  if (!Array.isArray(list)) return [];
  return list.filter(isRecord).flatMap((entry) => {
    const resourceType = marketResourceTypes.find((type) => type === entry.resource_type);
    return resourceType ? { resourceType, entry } : [];
  });
}

function readNames(value: unknown): Record<string, string> | undefined {
  if (!isRecord(value)) return undefined;
  const names = Object.entries(value).filter(
    (entry): entry is [string, string] => typeof entry[1] === 'string' && entry[1].trim() !== '',
  );
  return names.length > 0 ? Object.fromEntries(names) : undefined;
}

function parsePlatforms(value: Record<string, unknown>): Record<string, CliPlatformConfig> {
  return Object.fromEntries(
    Object.entries(value).flatMap(([platform, config]) =>
      isRecord(config) ? [[platform, parsePlatformConfig(config)]] : [],
    ),
  );
}

function parsePlatformConfig({
  ready_check: readyCheck,
  min_version: minVersion,
  ...others
}: Record<string, unknown>): CliPlatformConfig {
  return {
    ...others,
    ...(typeof readyCheck === 'string' && { readyCheck }),
    ...(typeof minVersion === 'string' && { minVersion }),
  };
}
