import { assertLocalIdentityScope, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type {
  InstallResult,
  Mutation,
  Query,
  ResourceProcedures,
} from '#shared/market-bridge/bridge-host.ts';
import type { MarketServer } from '#shared/mcp/market.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import type { McpStatusSnapshot } from '#shared/mcp/status-snapshot.ts';
import type { EnterpriseMarketList } from '#shared/skills/enterprise-market.ts';

/** The procedures that only embedded web applications use, besides those of market pages. */
interface FurtherProcedures {
  skills: {
    shareSkill: Mutation<{ folderName: string }>;
    updateMarket: Mutation<{ folderName: string }, InstallResult>;
    getSharedSkillDetail: Query<{ shareId: string }, { skillName: string; folderName: string }>;
  };
  marketplace: { listEnterpriseMarkets: Query<{ contentType: 'plugins' }, EnterpriseMarketList> };
  mcp: {
    describeMarketProgram: Query<
      { serverId: string; marketSource: 'market' | 'enterprise' },
      { config: StoredServerConfig }
    >;
    getMcpStatusSnapshot: Query<void, McpStatusSnapshot>;
    getMcpServerLogPath: Query<{ serverName: string }, { logPath: string }>;
    listPublicConnectorCatalog: Query<void, { servers: MarketServer[] }>;
    listEnterpriseConnectorMarket: Query<void, { servers: MarketServer[] }>;
  };
}

export type ResourceCalls = ResourceProcedures & FurtherProcedures;

type Caller = Readonly<Record<string, (input: unknown) => Promise<unknown>>>;

/** The callers of the application's RPC routers. */
export type ResourceRouters = Record<keyof ResourceCalls, object>;

let connect: (routers: ResourceRouters) => void;
const connected = new Promise<ResourceRouters>((resolve) => (connect = resolve));
let calls: ResourceCalls | undefined;

/**
 * Connects the RPC routers, which belong to a higher layer. Their procedures must run for the identity of the operation
 * that calls them.
 */
export function connectResourceRouters(routers: ResourceRouters): void {
  connect(routers);
}

/** Returns the procedures behind the resource methods. */
export function getCalls(): ResourceCalls {
  calls ??= createCalls(connected);
  return calls;
}

export function createCalls(routers: Promise<ResourceRouters>): ResourceCalls {
  const names: (keyof ResourceCalls)[] = ['skills', 'plugins', 'marketplace', 'mcp', 'auth'];
  const callers = names.map((name) => [name, identityResourceCaller(routers, name)]);
  return Object.fromEntries(callers) as ResourceCalls;
}

/** Calls the procedures of a router, and withholds their results once the caller's identity is no longer active. */
function identityResourceCaller(
  routers: Promise<ResourceRouters>,
  routerName: keyof ResourceCalls,
): object {
  return new Proxy(
    {},
    {
      get(_target, name: string) {
        const call = async (input: unknown): Promise<unknown> => {
          const scope = requireChatIdentityScope();
          const caller = (await routers)[routerName] as Caller;
          const result = await caller[name]!(input);
          assertLocalIdentityScope(scope);
          return result;
        };
        return { query: call, mutate: call };
      },
    },
  );
}
