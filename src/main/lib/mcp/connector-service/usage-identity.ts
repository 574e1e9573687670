import { sha256Hex } from '#main/lib/system/digest.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import type { InstalledSkill } from '#shared/skills/skill-records.ts';

type ResourceKind = 'skill' | 'kit' | 'connector';
type ResourceOrigin = 'builtin' | 'created' | 'installed' | 'unknown';

/** How usage reports name a resource, so that it is counted as one on every computer. */
export interface UsageIdentity {
  resource_type: ResourceKind;
  resource_id: string;
  ecosystem_resource_id?: string;
  resource_name: string;
  resource_origin: string;
}

export interface UsedSkill {
  name?: string;
  folderName: string;
  marketSkillId?: string;
  shareId?: string;
  installMethod?: string;
  installSource?: string;
  builtinFolderName?: string;
  /** The id that the market's ecosystem has given the installed skill. */
  ecosystemResourceId?: string;
}

export interface UsedKit {
  name?: string;
  folderName: string;
  customizedFrom?: string;
  usageOrigin?: string;
  enterpriseId?: string;
  marketId?: string;
  ecosystemResourceId?: string;
  shared?: boolean;
}

export interface UsedConnector {
  name: string;
  displayName?: string;
  connectorId?: string;
  source?: string;
  marketId?: string;
  marketResourceId?: string;
  builtinId?: string;
  installSource?: string;
}

/** Returns what usage reports need to know of an installed skill. */
export function toUsedSkill(skill: InstalledSkill): UsedSkill {
  const { source, folderName } = skill;
  return { ...skill, builtinFolderName: source === 'builtin' ? folderName : undefined };
}

/** Returns what usage reports need to know of an installed connector. */
export function toUsedConnector({
  name,
  displayName,
  connectorId,
  source,
  config,
}: ConnectorRecord): UsedConnector {
  const { _marketId, _marketResourceId, _builtinId, _installSource } = config;
  return {
    name,
    displayName,
    connectorId,
    source,
    marketId: _marketId,
    marketResourceId: _marketResourceId,
    builtinId: _builtinId,
    installSource: _installSource,
  };
}

/** Separates the local resources of different users. */
export interface UsageContext {
  identityKey: string;
}

const maxNameLength = 160;
const installMethods = new Set(['download', 'cli', 'deeplink', 'share', 'upload']);
const skillInstallSources = new Set([
  'official',
  'jorl-kit',
  'skill-square',
  'jorl',
  'shared',
  'enterprise-market',
  'local',
]);
const builtinConnectorSources = new Set(['builtin_connector', 'nkapp', 'google']);

export function skillUsageIdentity(skill: UsedSkill, context: UsageContext): UsageIdentity {
  const {
    folderName,
    marketSkillId,
    builtinFolderName,
    installMethod = '',
    installSource = '',
  } = skill;
  const isCreated = installMethod === 'create' || installSource === 'official_create_skill';
  const isInstalled =
    Boolean(marketSkillId ?? skill.shareId) ||
    installMethods.has(installMethod) ||
    skillInstallSources.has(installSource);
  const market = installSource === 'enterprise-market' ? 'enterprise' : 'market';
  const localId = () => localResourceId('skill', folderName, context);
  return describe('skill', skill.name ?? folderName, {
    id:
      marketSkillId && !isCreated
        ? `skill:${market}:${marketSkillId}`
        : builtinFolderName
          ? `skill:builtin:${builtinFolderName}`
          : localId(),
    ecosystemId: skill.ecosystemResourceId,
    origin: firstOrigin([
      [Boolean(builtinFolderName), 'builtin'],
      [isCreated, 'created'],
      [isInstalled, 'installed'],
    ]),
  });
}

export function kitUsageIdentity(kit: UsedKit, context: UsageContext): UsageIdentity {
  const { folderName, customizedFrom, usageOrigin, enterpriseId, marketId, shared } = kit;
  const isOwn = Boolean(customizedFrom) || usageOrigin === 'created';
  const reference = isOwn ? undefined : (enterpriseId ?? marketId);
  const market = enterpriseId ? 'enterprise' : 'market';
  return describe('kit', kit.name ?? folderName, {
    id: reference ? `kit:${market}:${reference}` : localResourceId('kit', folderName, context),
    ecosystemId: reference ? kit.ecosystemResourceId : undefined,
    origin:
      usageOrigin ??
      firstOrigin([
        [Boolean(customizedFrom), 'created'],
        [Boolean(reference) || shared === true, 'installed'],
      ]),
  });
}

export function connectorUsageIdentity(
  connector: UsedConnector,
  context: UsageContext,
): UsageIdentity {
  const { name, source = '', marketId, builtinId, installSource } = connector;
  const isFromMarket = source === 'market' || source === 'enterprise';
  const isBuiltin = builtinConnectorSources.has(source);
  const readId = (): string => {
    if (marketId) {
      return `connector:${source === 'enterprise' ? 'enterprise' : 'market'}:${marketId}`;
    }
    if (builtinId && isFromMarket) return `connector:${source}:${builtinId}`;
    if (isBuiltin) return `connector:builtin:${builtinId ?? name}`;
    return localResourceId('connector', connector.connectorId ?? name, context);
  };
  return describe('connector', connector.displayName ?? name, {
    id: readId(),
    ecosystemId: connector.marketResourceId,
    origin: firstOrigin([
      [Boolean(marketId ?? installSource) || isFromMarket, 'installed'],
      [isBuiltin, 'builtin'],
      [source === 'custom', 'created'],
    ]),
  });
}

function describe(
  kind: ResourceKind,
  name: string,
  { id, ecosystemId, origin }: { id: string; ecosystemId?: string; origin: string },
): UsageIdentity {
  return {
    resource_type: kind,
    resource_id: id,
    ...(ecosystemId && { ecosystem_resource_id: ecosystemId }),
    resource_name: name.slice(0, maxNameLength),
    resource_origin: origin,
  };
}

function firstOrigin(candidates: readonly [boolean, ResourceOrigin][]): ResourceOrigin {
  return candidates.find(([applies]) => applies)?.[1] ?? 'unknown';
}

/** The digest is stable, and does not reveal how the user has named the resource. */
function localResourceId(kind: ResourceKind, name: string, { identityKey }: UsageContext): string {
  const digest = sha256Hex(JSON.stringify([identityKey, kind, name]));
  return `${kind}:local:${digest.slice(0, 32)}`;
}
