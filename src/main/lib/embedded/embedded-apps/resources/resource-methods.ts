import { readFile } from 'node:fs/promises';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { getSkillMarket } from '#main/lib/extensions/skill-market/skill-market.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import {
  EMBEDDED_APP_CONNECTOR_OPEN_EVENT,
  EMBEDDED_APP_SKILL_NAVIGATE_EVENT,
} from '#shared/embedded-apps/workbench-notices.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { readBitmapFormat } from '#shared/files/image-type.ts';
import { isRecord } from '#shared/json.ts';
import { translate } from '#shared/locale/translate.ts';
import type { BridgeHost } from '#shared/market-bridge/bridge-host.ts';
import {
  createConnectorMethods,
  createMarketInstallMethod,
} from '#shared/market-bridge/methods/connector-methods.ts';
import {
  createNavigateMethod,
  createToIndexMethod,
} from '#shared/market-bridge/methods/page-methods.ts';
import { createPluginMethods } from '#shared/market-bridge/methods/plugin-methods.ts';
import { createSkillChangeMethods } from '#shared/market-bridge/methods/skill-changes.ts';
import { createSkillInstallMethods } from '#shared/market-bridge/methods/skill-installs.ts';
import {
  createSkillListMethods,
  createSkillReadMethods,
} from '#shared/market-bridge/methods/skill-reads.ts';
import {
  mapInstalledPluginsToBridgeItems,
  toEnterpriseMarketItem,
} from '#shared/market-bridge/plugin-items.ts';
import { type BridgeParams, readText, requireText } from '#shared/market-bridge/protocol.ts';
import { resolveLocalSkillId, type SkillBridgeItem } from '#shared/market-bridge/skill-items.ts';
import {
  flattenMcpConfigGroups,
  mapMcpConfigToBridgeItems,
} from '#shared/mcp/connector-bridge/configured-servers.ts';
import { mapMarketCatalogToBridgeItems } from '#shared/mcp/connector-bridge/market-items.ts';
import { toBridgeStatusItems } from '#shared/mcp/connector-bridge/status-items.ts';
import type { BridgeHandlers, MountLease } from '../types.ts';
import { describeChange, switchMethods } from './consent.ts';
import { getCalls, type ResourceCalls } from './resource-calls.ts';
import { getWorkbenchNotices, type WorkbenchNotices } from './workbench-notices.ts';

const log = createCategoryLogger('EmbeddedAppResources');
const maxIconBytes = 100_000;

/** The application whose page calls the methods. */
interface EmbeddedApp {
  route: string;
  lease: MountLease;
  /** Sends an event to the application's pages. */
  send: (event: string, payload: unknown) => void;
  /** Returns whether the user has just clicked or typed in one of the application's pages. */
  hasUserGesture: () => boolean;
}

interface Deps {
  calls: ResourceCalls;
  notices: WorkbenchNotices;
  /** Returns the file of a skill's icon, if there is a local copy. */
  findIcon: (skillId: string) => Promise<string | null>;
}

/** The parameters without which a method fails with a sentence that names them. */
const requiredParams: Readonly<Record<string, readonly string[]>> = {
  'skill.enable': ['skillId'],
  'skill.disable': ['skillId'],
  'connector.update': ['serverName', 'config'],
  'connector.market.install': ['serverId'],
  'connector.auth': ['serverName', 'action'],
  'connector.resolveConflict': ['conflictPluginFolder', 'conflictConnectorId', 'resolution'],
  'connector.setToolEnabled': ['serverName', 'toolName', 'enabled'],
  'connector.diagnose': ['serverName'],
};

/**
 * Returns the methods with which a web application manages the user's skills, plugins and connectors. The user
 * confirms each change in the window. Long installations answer at once and report their end in an event.
 */
export function createResourceMethods(app: EmbeddedApp, deps: Deps = createDeps()): BridgeHandlers {
  const { calls, notices } = deps;
  const host = createHost(app, deps);
  const connectorsChanged = (): void =>
    notices.send(app.route, { type: 'changed', resource: 'connectors' });
  const options = { isEnterprise: false, entrySource: 'bridge', keepsFailures: true };
  const methods: Record<string, (params: BridgeParams) => unknown> = {
    ...createToIndexMethod(host, { logMessage: 'Embedded app starts a task' }),
    ...createNavigateMethod(host),
    ...createSkillChangeMethods(host, options),
    ...createSkillInstallMethods(host, app.send, { entrySource: 'enterprise_market' }),
    ...createSkillReadMethods(host, options),
    ...createPluginMethods(host, () => {}),
    ...createConnectorMethods(host, {
      afterChange: connectorsChanged,
      send: app.send,
      logsOpen: false,
    }),
    ...createMarketInstallMethod(host, connectorsChanged),
    ...createSharingMethod(calls),
    ...createListMethods(calls),
  };
  const { 'page.navigateSkillCenter': navigate } = methods;
  // The other list methods hand out the files of a skill, which only the markets of the product need.
  const { 'skill.list': list } = createSkillListMethods(host);
  methods['skill.list'] = async (params) => addIcons(await list!(params), deps.findIcon);
  methods['page.navigateSkillCenter'] = (params) => {
    const isKnown = ['explore', 'mine', 'detail'].includes(readText(params, 'target') ?? '');
    if (!isKnown) throw new CodedError('INVALID_PARAMS');
    return navigate!(params);
  };

  return Object.fromEntries(
    Object.entries(methods).map(([method, run]) => [
      method,
      async (given: unknown) => {
        const params = isRecord(given) ? given : {};
        requireParams(method, params);
        if (!switchMethods.has(method) || !app.hasUserGesture()) {
          const change = await describeChange(method, params, calls);
          if (change && !(await notices.ask(app, change))) throw new CodedError('REJECTED_BY_USER');
        }
        return run(params);
      },
    ]),
  );
}

function createDeps(): Deps {
  return {
    calls: getCalls(),
    notices: getWorkbenchNotices(),
    findIcon: (skillId) => getSkillMarket().icons.getCachedIconFilePathById(skillId),
  };
}

function createHost({ route }: EmbeddedApp, { calls, notices }: Deps): BridgeHost {
  return {
    rpc: calls,
    log,
    language: getLanguage,
    localizeSkillError: (id, values = { name: '' }) =>
      translate(getLanguage(), `market.skillError.${id}`, values),
    // The bridge itself counts the calls.
    track: () => {},
    refresh: async (resource) => notices.send(route, { type: 'changed', resource }),
    openNewTask: (text) => notices.send(route, { type: 'new-task', text }),
    openConnector: (intent) =>
      notices.send(route, { type: EMBEDDED_APP_CONNECTOR_OPEN_EVENT, intent }),
    navigateSkillCenter: (target) =>
      notices.send(route, { type: EMBEDDED_APP_SKILL_NAVIGATE_EVENT, ...target }),
    confirmProgram: () => Promise.resolve(false),
    // An edited skill stays as it is: the update fails and tells the page why.
    updateMarketSkill: (folderName) => calls.skills.updateMarket.mutate({ folderName }),
  };
}

function createSharingMethod({ skills }: ResourceCalls) {
  return {
    'skill.share': async (params: BridgeParams) => {
      const folderName = resolveLocalSkillId(requireText(params, 'folderName'));
      return skills.shareSkill.mutate({ folderName }).catch((error: unknown) => {
        throw new CodedError('SHARE_FAILED', { message: errorMessage(error), cause: error });
      });
    },
  };
}

/** The methods that list plugins and connectors. They change nothing. */
function createListMethods({ plugins, marketplace, mcp }: ResourceCalls) {
  return {
    'expertKit.list': async () =>
      mapInstalledPluginsToBridgeItems(await plugins.listInstalledUnified.query()),

    'expertKit.market.list': async () => {
      const { markets } = await marketplace.listEnterpriseMarkets.query({ contentType: 'plugins' });
      return markets.flatMap(({ items }) => items.map(toEnterpriseMarketItem));
    },

    'connector.list': async () => {
      const mcpServers = flattenMcpConfigGroups(await mcp.getAllMcpConfig.query());
      const builtin = await mcp.listBuiltinConnectors.query().catch((error: unknown) => {
        const fields = { error: errorMessage(error) };
        log.warn('Failed to list builtin connectors for bridge', fields);
        return [];
      });
      return { connectors: [...mapMcpConfigToBridgeItems({ mcpServers }), ...builtin] };
    },

    'connector.market.list': async (params: BridgeParams) => {
      const source = readText(params, 'marketSource');
      const lists = await Promise.all([
        source === 'enterprise' ? undefined : mcp.listPublicConnectorCatalog.query(),
        source === 'market' ? undefined : mcp.listEnterpriseConnectorMarket.query(),
      ]);
      return mapMarketCatalogToBridgeItems(lists.flatMap((list) => list?.servers ?? []));
    },

    'connector.diagnose': async (params: BridgeParams) => {
      const serverName = requireText(params, 'serverName');
      const [{ logPath }, { servers }] = await Promise.all([
        mcp.getMcpServerLogPath.query({ serverName }),
        mcp.getMcpStatusSnapshot.query(),
      ]);
      const [status] = toBridgeStatusItems(servers, [serverName]);
      return { logPath, ...(status && { status }) };
    },
  };
}

function requireParams(method: string, params: BridgeParams): void {
  const names = requiredParams[method] ?? [];
  if (names.every((name) => params[name] !== undefined && params[name] !== '')) return;
  const list = new Intl.ListFormat('en-GB', { type: 'conjunction' }).format(names);
  const message = `${list} ${names.length > 1 ? 'are' : 'is'} required`;
  throw new CodedError('INVALID_PARAMS', { message });
}

/** Adds the icons of which there are local copies, as data: a site cannot load the application's own addresses. */
async function addIcons(lists: unknown, findIcon: Deps['findIcon']): Promise<unknown> {
  const { installedSkills, ...rest } = lists as { installedSkills: SkillBridgeItem[] };
  const skills = installedSkills.map(async (skill) => {
    const { isBuiltin, marketSkillId, iconUrl } = skill;
    if (isBuiltin || !marketSkillId || iconUrl) return skill;
    const icon = await readIcon(await findIcon(marketSkillId));
    return icon ? { ...skill, iconUrl: icon } : skill;
  });
  return { installedSkills: await Promise.all(skills), ...rest };
}

async function readIcon(file: string | null): Promise<string | undefined> {
  const content = file && (await readFile(file).catch(() => undefined));
  if (!content || content.length > maxIconBytes) return undefined;
  const type = readBitmapFormat(content);
  return type && `data:${type.mediaType};base64,${content.toString('base64')}`;
}
