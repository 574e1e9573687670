import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { McpService } from '#main/lib/mcp/connector-service/mcp-service.ts';
import { type CapabilityContext, succeed } from '#main/lib/capabilities/capability.ts';
import { connectorsPage, defineCapability } from '#main/lib/capabilities/define-capability.ts';
import type { PageTranslator } from '#shared/locale/page-texts.ts';
import { describeConnectorFailure } from './connection-report.ts';
import type { CustomServers } from './custom-servers.ts';
import type { AgentMarketListing } from './market-listing.ts';
import type { MarketServers } from './market-servers.ts';
import type { NativeSourceItem } from './native-items.ts';

interface Deps {
  listing: Pick<AgentMarketListing, 'queryMarket'>;
  marketServers: MarketServers;
  customServers: CustomServers;
  service: Pick<McpService, 'getServers'>;
  /** Lists the connectors that come with the application. */
  listBuiltinItems: () => Promise<NativeSourceItem[]>;
  t: PageTranslator;
}

const root = 'nuvikwork.settings.connector';
const shared = { owner: 'connectors', domain: 'settings', navigation: connectorsPage } as const;
const opened = 'Connectors opened.';

/** Registers the lists of connectors, and the connectors that come from the market or from the user. */
export function registerMarketCapabilities(context: CapabilityContext, deps: Deps): void {
  const { listing, marketServers: market, service, listBuiltinItems } = deps;
  context.register(
    defineCapability({
      ...shared,
      pattern: root,
      title: 'devizovev-connector.connectors.title',
      description: 'devizovev-connector.connectors.desc',
      actions: {
        query: async () =>
          succeed(undefined, {
            builtin: await listBuiltinItems(),
            servers: listServers(service, deps.t),
          }),
        open: () => succeed(opened),
      },
      examples: { query: '查询我的连接器', open: '打开连接器页面' },
    }),
  );
  context.register(
    defineCapability({
      ...shared,
      pattern: `${root}.market`,
      title: 'devizovev-connector.connectors.market.title',
      description: 'devizovev-connector.connectors.market.desc',
      agentHint: 'query: keyword, category, page',
      actions: {
        query: ({ params }) => listing.queryMarket(params),
        open: () => succeed(opened),
      },
      examples: { query: '在连接器市场中搜索 GitHub' },
    }),
  );
  context.register(
    defineCapability({
      ...shared,
      pattern: `${root}.market.{serverName}`,
      title: 'devizovev-connector.connectors.market.title',
      description: 'devizovev-connector.connectors.market.server.desc',
      agentHint:
        'execute: operation = auth or reset; install: parameters = the values that a query names',
      actions: {
        query: ({ pathParams }) => market.queryMarketServer(pathParams.serverName!),
        install: (request) => market.installMarketServer(request.pathParams.serverName!, request),
        uninstall: ({ pathParams }) => market.uninstallMarketServer(pathParams.serverName!),
        enable: (request) => market.enableMarketServer(request.pathParams.serverName!, request),
        disable: ({ pathParams }) => market.disableMarketServer(pathParams.serverName!),
        execute: (request) => market.executeMarketServerOp(request.pathParams.serverName!, request),
      },
      describeChange: (request) => market.describeChange(request.pathParams.serverName!, request),
      examples: { install: '安装 GitHub 连接器', execute: '登录 GitHub 连接器' },
    }),
  );
  registerCustomCapabilities(context, deps.customServers);
}

/** Registers the connectors that the user has added. */
function registerCustomCapabilities(context: CapabilityContext, custom: CustomServers): void {
  context.register(
    defineCapability({
      ...shared,
      pattern: `${root}.custom`,
      title: 'devizovev-connector.connectors.custom.title',
      description: 'devizovev-connector.connectors.custom.desc',
      actions: { query: () => custom.queryCustomServers(), open: () => succeed(opened) },
      examples: { query: '查询我自己添加的连接器' },
    }),
  );
  context.register(
    defineCapability({
      ...shared,
      pattern: `${root}.custom.{serverName}`,
      title: 'devizovev-connector.connectors.custom.title',
      description: 'devizovev-connector.connectors.custom.server.desc',
      agentHint: 'execute: operation = auth or reset',
      actions: {
        query: ({ pathParams }) => custom.queryCustomServer(pathParams.serverName!),
        enable: (request) => custom.enableCustomServer(request.pathParams.serverName!, request),
        disable: ({ pathParams }) => custom.disableCustomServer(pathParams.serverName!),
        execute: (request) => custom.executeCustomServerOp(request.pathParams.serverName!, request),
      },
      describeChange: (request) => custom.describeChange(request.pathParams.serverName!, request),
      examples: { disable: '停用我添加的连接器' },
    }),
  );
}

/** The connectors that come with the application have records too, but are listed on their own. */
function listServers(service: Pick<McpService, 'getServers'>, t: PageTranslator) {
  return service
    .getServers(requireChatIdentityScope())
    .filter(({ source }) => source !== 'builtin_connector')
    .map(({ name, displayName, source, enabled, status, failure }) => ({
      ...((source === 'market' || source === 'custom') && { key: `${root}.${source}.${name}` }),
      name,
      displayName,
      type: source,
      enabled,
      status: enabled ? status : 'disabled',
      error: failure && describeConnectorFailure(failure, t),
    }));
}
