import type { ConsentQuestion } from '#shared/embedded-apps/workbench-notices.ts';
import { CodedError } from '#shared/errors.ts';
import { isRecord, toTrimmedText } from '#shared/json.ts';
import { resolveUninstallTarget } from '#shared/market-bridge/methods/plugin-methods.ts';
import { type BridgeParams, readText } from '#shared/market-bridge/protocol.ts';
import { resolveLocalSkillId } from '#shared/market-bridge/skill-items.ts';
import {
  flattenMcpConfigGroups,
  validateCustomServers,
} from '#shared/mcp/connector-bridge/configured-servers.ts';
import type { ResourceCalls } from './resource-calls.ts';

type Change = Omit<ConsentQuestion, 'id'>;
type Describe = (
  params: BridgeParams,
  calls: ResourceCalls,
) => Change | undefined | Promise<Change | undefined>;

const describeSkill =
  (kind: Change['kind'], ...fields: string[]): Describe =>
  (params) => {
    const name = fields.map((field) => readText(params, field)).find(Boolean);
    return { kind, subject: name ? resolveLocalSkillId(name) : '' };
  };

const describeConnector =
  (kind: Change['kind'], field: string): Describe =>
  (params) => ({ kind, subject: readText(params, field) ?? '' });

/** What the user is asked before each method that changes something. Reading needs no consent. */
const changes: Readonly<Record<string, Describe>> = {
  'skill.installFromUrl': (params) => ({
    kind: 'install-skill',
    subject: readText(params, 'name') ?? '',
    sites: siteOf(params.url),
  }),
  'skill.installFromZip': describeSkill('install-skill', 'skillName', 'skillId', 'shareId'),
  'skill.jorlKitInstall': describeSkill('install-skill', 'name'),
  'skill.market.install': describeSkill('install-skill', 'folderName'),
  'skill.market.update': describeSkill('update-skill', 'folderName'),
  'skill.update': describeSkill('update-skill', 'name'),
  'skill.remove': describeSkill('remove-skill', 'skillId'),
  'skill.share': describeSkill('share-skill', 'folderName'),
  'expertKit.remove': async (params, { plugins }) => {
    const target = resolveUninstallTarget(await plugins.listInstalledUnified.query(), params);
    return target && { kind: 'remove-plugin', subject: target.name };
  },
  'connector.save': ({ servers }) => describeServers(servers),
  'connector.update': async (params, { mcp }) => {
    const serverName = readText(params, 'serverName') ?? '';
    const change = describeServers({ [serverName]: params.config });
    // The method itself reports an unknown connector.
    const configured = flattenMcpConfigGroups(await mcp.getAllMcpConfig.query());
    return Object.hasOwn(configured, serverName) ? change : undefined;
  },
  'connector.market.install': describeConnector('install-connector', 'serverId'),
  'connector.auth': (params) => ({
    kind: params.action === 'clear' ? 'disconnect-connector' : 'connect-connector',
    subject: readText(params, 'serverName') ?? '',
  }),
  'connector.resolveConflict': describeConnector('change-connector', 'conflictConnectorId'),
  'connector.setToolEnabled': describeConnector('change-connector', 'serverName'),
};

/**
 * Returns what a call would change, or undefined if it changes nothing. Throws "CONNECTOR_NOT_CONFIGURABLE" for a
 * connector that is a program: a web page must not start one.
 */
export async function describeChange(
  method: string,
  params: BridgeParams,
  calls: ResourceCalls,
): Promise<Change | undefined> {
  return Object.hasOwn(changes, method) ? changes[method]!(params, calls) : undefined;
}

/** Returns undefined for invalid servers, because they are reported and not saved. */
function describeServers(servers: unknown): Change | undefined {
  const forms = isRecord(servers) ? Object.values(servers).filter(isRecord) : [];
  if (forms.some(({ command }) => command !== undefined)) {
    throw new CodedError('CONNECTOR_NOT_CONFIGURABLE');
  }
  if (!validateCustomServers({ servers }).valid) return undefined;
  return {
    kind: 'save-connector',
    subject: Object.keys(servers as object).join(', '),
    sites: forms.map(({ url }) => siteOf(url)).join(', '),
  };
}

function siteOf(url: unknown): string {
  return URL.parse(toTrimmedText(url))?.host ?? '';
}
