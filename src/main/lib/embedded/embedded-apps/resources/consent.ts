import { t } from '#main/lib/desktop/language.ts';
import type { ConsentQuestion } from '#shared/embedded-apps/workbench-notices.ts';
import { CodedError } from '#shared/errors.ts';
import { escapeHidden } from '#shared/hidden-characters.ts';
import { isRecord, toTrimmedText } from '#shared/json.ts';
import { resolveUninstallTarget } from '#shared/market-bridge/methods/plugin-methods.ts';
import { type BridgeParams, readText, requireText } from '#shared/market-bridge/protocol.ts';
import { resolveLocalSkillId } from '#shared/market-bridge/skill-items.ts';
import {
  flattenMcpConfigGroups,
  validateCustomServers,
} from '#shared/mcp/connector-bridge/configured-servers.ts';
import { describeServer } from '#shared/mcp/describe-server.ts';
import type { ResourceCalls } from './resource-calls.ts';

type Change = Omit<ConsentQuestion, 'id'>;
type Describe = (
  params: BridgeParams,
  calls: ResourceCalls,
) => Change | undefined | Promise<Change | undefined>;

const describeSkill =
  (kind: Change['kind'], field: string): Describe =>
  (params) => ({ kind, subject: resolveLocalSkillId(readText(params, field) ?? '') });

/** Describes an installation that replaces the skill if the user has it. */
const describeReplacement: Describe = async (params, { skills }) => {
  const subject = readText(params, 'name') ?? '';
  const id = resolveLocalSkillId(subject);
  const isInstalled = (await skills.list.query()).some(({ folderName }) => folderName === id);
  return { kind: isInstalled ? 'update-skill' : 'install-skill', subject };
};

const describeConnector =
  (kind: Change['kind'], ...fields: string[]): Describe =>
  (params) => ({ kind, subject: fields.map((field) => readText(params, field)).join(': ') });

/** What the user is asked before each method that changes something. Reading needs no consent. */
const changes: Readonly<Record<string, Describe>> = {
  'skill.installFromUrl': async (params, calls) => ({
    ...(await describeReplacement(params, calls))!,
    sites: siteOf(params.url),
  }),
  // The share decides what is installed, whatever the page calls it.
  'skill.installFromZip': async (params, { skills }) => {
    const shareId = requireText(params, 'shareId');
    const { skillName, folderName } = await skills.getSharedSkillDetail.query({ shareId });
    return { kind: 'install-skill', subject: skillName || folderName };
  },
  'skill.jorlKitInstall': describeReplacement,
  'skill.market.install': describeSkill('install-skill', 'folderName'),
  'skill.market.update': describeSkill('update-skill', 'folderName'),
  'skill.update': describeReplacement,
  'skill.enable': describeSkill('enable-skill', 'skillId'),
  'skill.disable': describeSkill('disable-skill', 'skillId'),
  'skill.remove': describeSkill('remove-skill', 'skillId'),
  'skill.share': describeSkill('share-skill', 'folderName'),
  'expertKit.remove': async (params, { plugins }) => {
    const target = resolveUninstallTarget(await plugins.listInstalledUnified.query(), params);
    // It might be there by the time the method looks for it.
    if (!target) throw new Error('EXPERT_KIT_NOT_FOUND');
    return { kind: 'remove-plugin', subject: target.name };
  },
  'connector.save': ({ servers }) => describeServers(servers),
  'connector.update': async (params, { mcp }) => {
    const serverName = readText(params, 'serverName') ?? '';
    const change = describeServers({ [serverName]: params.config });
    if (!change) return undefined;
    const configured = flattenMcpConfigGroups(await mcp.getAllMcpConfig.query());
    if (!Object.hasOwn(configured, serverName)) throw new Error('CONNECTOR_NOT_FOUND');
    return change;
  },
  // With `triggerAuth` the sign-in starts at once, which built-in connectors ignore.
  'connector.open': (params) =>
    params.triggerAuth === true && !readText(params, 'connectorId')
      ? { kind: 'connect-connector', subject: readText(params, 'serverName') ?? '' }
      : undefined,
  'connector.market.install': async (params, { mcp }) => {
    const serverId = requireText(params, 'serverId');
    const marketSource =
      readText(params, 'marketSource') === 'enterprise' ? 'enterprise' : 'market';
    const { config } = await mcp.describeMarketProgram.query({ serverId, marketSource });
    const { subject: sites } = describeServer(config, t);
    return { kind: 'install-connector', subject: serverId, sites };
  },
  'connector.auth': (params) => ({
    kind: readText(params, 'action') === 'clear' ? 'disconnect-connector' : 'connect-connector',
    subject: readText(params, 'serverName') ?? '',
  }),
  'connector.resolveConflict': describeConnector(
    'change-connector',
    'conflictPluginFolder',
    'conflictConnectorId',
  ),
  'connector.setToolEnabled': describeConnector('change-connector', 'serverName', 'toolName'),
};

/** A click on the page's own switch is enough for what can be switched back as easily. */
export const switchMethods: ReadonlySet<string> = new Set(['skill.enable', 'skill.disable']);

const maxSubjectLength = 500;

/**
 * Returns what a call would change, or undefined if it changes nothing. Throws "CONNECTOR_NOT_CONFIGURABLE" for a
 * connector that is a program: a web page must not start one.
 */
export async function describeChange(
  method: string,
  params: BridgeParams,
  calls: ResourceCalls,
): Promise<Change | undefined> {
  const change = Object.hasOwn(changes, method) ? await changes[method]!(params, calls) : undefined;
  if (!change) return undefined;
  const { subject } = change;
  // Line breaks and hidden characters can make a name look like another one, or like the window's own text.
  const isMisleading = /[\n\t]/.test(subject) || escapeHidden(subject) !== subject;
  if (!subject || subject.length > maxSubjectLength || isMisleading) {
    throw new CodedError('INVALID_PARAMS');
  }
  return change;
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
    // Whoever signs the user in gets access to their account.
    sites: [...new Set(forms.flatMap(({ url, oauthBaseUrl }) => [url, oauthBaseUrl].map(siteOf)))]
      .filter(Boolean)
      .join(', '),
  };
}

function siteOf(url: unknown): string {
  return URL.parse(toTrimmedText(url))?.host ?? '';
}
