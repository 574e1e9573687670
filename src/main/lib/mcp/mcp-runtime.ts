import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { LocalIdentityStatus } from '#main/auth/local-identity/local-identity-service.ts';
import { toolConfirmationRegistry } from '#main/lib/permissions/interactions/tool-confirmation-registry.ts';
import { MCP_ADAPTOR_PORT } from '#main/lib/config/release.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import {
  type BuiltinToolRegistry,
  builtinToolRegistry,
} from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { orphanWatchdog } from '#main/lib/system/orphan-watchdog.ts';
import type { Secrets } from '#platform/shell/api.ts';
import type { AsyncDispose, Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { ConnectorAccessPolicySnapshot } from './access/access-policy.ts';
import { getConnectorManagementAccessPolicySnapshot } from './access/management-policy.ts';
import { IdentityConnectorSqliteRepository } from './connectors/connector-repository.ts';
import { IdentityConnectorConfigStore } from './connectors/connector-store.ts';
import { type McpAdaptorStatus, readMcpAdaptorStatus } from './gateway/adaptor-status.ts';
import { HostMcpConfirmationLeaseRegistry } from './gateway/call-control.ts';
import { createLazyTools } from './gateway/lazy-tools.ts';
import { DevizOvevMcpAdaptor } from './gateway/host-gateway.ts';
import { IdentityConnectorRuntimeService } from './gateway/identity-connector-runtime.ts';
import { type ToolAgent, McpRuntimeCapabilities } from './gateway/runtime-capabilities.ts';
import { McpService } from './mcp-service.ts';
import { McpClientPool } from './servers/client-pool.ts';
import { openAgentTools } from './turn-tools.ts';

interface RuntimeDeps {
  secrets: () => Pick<Secrets, 'encrypt' | 'decrypt'>;
  fetch: NetworkFetch;
  builtinTools: BuiltinToolRegistry;
  identity: {
    getLocalIdentityStatus: () => Pick<LocalIdentityStatus, 'scope' | 'pausedScope'>;
    onLocalIdentityStatusChanged: (listener: () => void) => Dispose;
  };
  accessPolicy: () => ConnectorAccessPolicySnapshot;
  onAccessPolicyChanged: (listener: () => void) => Dispose;
  confirmations: ConstructorParameters<typeof HostMcpConfirmationLeaseRegistry>[0];
  isLazyLoadEnabled: () => boolean;
  gatewayPort: number;
  /** By which other programs of the user find the gateway. */
  configFile: () => string;
  log: CategoryLogger;
}

/** Everything between the agents and their tools, put together. */
export class McpRuntime {
  readonly service: McpService;
  readonly #deps: RuntimeDeps;
  readonly #store: IdentityConnectorConfigStore;
  readonly #pool: McpClientPool;
  readonly #sessions = new McpRuntimeCapabilities();
  readonly #tools: IdentityConnectorRuntimeService;
  readonly #gateway: DevizOvevMcpAdaptor;
  readonly #toolsChanged = new Emitter();
  #scope: LocalIdentityScope | undefined;
  /** Of what the connectors offer, and how often that has changed. */
  #toolDigest = '';
  #toolListVersion = 0;

  /** The connectors offer something else now; agents hear of it when they reload their plugins. */
  readonly onToolsChanged = this.#toolsChanged.on;

  constructor(deps: RuntimeDeps) {
    const { secrets, fetch, builtinTools, accessPolicy, confirmations, configFile, log } = deps;
    this.#deps = deps;
    const store = new IdentityConnectorConfigStore(
      new IdentityConnectorSqliteRepository({ secrets, log }),
    );
    const pool = new McpClientPool({ store, accessPolicy, fetch, watchdog: orphanWatchdog, log });
    const confirmationLeases = new HostMcpConfirmationLeaseRegistry(confirmations);
    this.#store = store;
    this.#pool = pool;
    this.#tools = new IdentityConnectorRuntimeService({
      builtinTools,
      pool,
      store,
      confirmationLeases,
      isLazyLoadEnabled: deps.isLazyLoadEnabled,
      log,
    });
    this.#gateway = new DevizOvevMcpAdaptor({
      createHandler: async () => {
        const { createSessionHandler } = await import('./gateway/session-handler.ts');
        return createSessionHandler({ sessions: this.#sessions, tools: this.#tools });
      },
      port: deps.gatewayPort,
      configFile,
      log,
    });
    this.service = new McpService({ store, pool, accessPolicy });
  }

  openAgentTools(agent: ToolAgent): ReturnType<typeof openAgentTools> {
    return openAgentTools(agent, {
      sessions: this.#sessions,
      gateway: this.#gateway,
      toolListVersion: () => this.#toolListVersion,
    });
  }

  /** The tool that an agent knows by that name, less the part that all names of ours begin with. */
  findConnectorTool(name: string): { serverName: string; tool: { name: string } } | undefined {
    const route = this.#tools.findConnectorTool(requireChatIdentityScope(), name);
    return route && { serverName: route.upstreamName, tool: { name: route.originalToolName } };
  }

  getStatus(): McpAdaptorStatus {
    const clients = this.#scope ? this.#pool.getAll(this.#scope) : [];
    return readMcpAdaptorStatus(this.#gateway.getUrl(), clients);
  }

  /** Keeps the servers of whoever is signed in connected until the returned function is called. */
  async startMcpAdaptor(): Promise<AsyncDispose> {
    await this.#gateway.ensureMcpAdaptorReady();
    const { identity, builtinTools } = this.#deps;
    const lazyTools = createLazyTools({
      deferred: () => this.#tools.listLazyTools(requireChatIdentityScope()),
      call: (name, input, { signal }) =>
        this.#tools.callConnectorTool(requireChatIdentityScope(), name, input, signal),
    }).map((tool) => builtinTools.registerTool(tool));
    const ends = [
      identity.onLocalIdentityStatusChanged(() => {
        this.#followIdentity();
        this.#watchTools();
      }),
      this.#store.onChanged((scope) => this.#connect(scope)),
      this.#deps.onAccessPolicyChanged(() => this.reloadMcpAdaptor()),
      this.service.onChanged(() => this.#watchTools()),
      builtinTools.onToolsChanged(() => this.#announceTools()),
      businessAdmission.onTaskExecutionResumed(() => this.reloadMcpAdaptor()),
      ...lazyTools,
    ];
    this.#followIdentity();
    return async () => {
      ends.forEach((end) => end());
      await Promise.all([this.#gateway.stop(), this.#pool.deactivateIdentity()]);
    };
  }

  /** While its sign-in is being renewed, an identity keeps its connections. */
  #followIdentity(): void {
    const { scope, pausedScope } = this.#deps.identity.getLocalIdentityStatus();
    const next = scope ?? pausedScope;
    const before = this.#scope;
    if (next && before && isSameIdentityScope(next, before)) return;
    this.#scope = scope;
    this.#sessions.clear();
    if (before) this.#logFailure(this.#pool.deactivateIdentity());
    if (scope) this.#connect(scope);
  }

  /** Connects what may be connected now, and ends the rest. */
  reloadMcpAdaptor(): void {
    const { scope } = this.#deps.identity.getLocalIdentityStatus();
    if (scope) this.#connect(scope);
  }

  #connect(scope: LocalIdentityScope): void {
    this.#logFailure(businessAdmission.run(() => this.#pool.syncIdentity(scope)));
  }

  /** Nobody waits for the connectors: each shows its own state. */
  #logFailure(work: Promise<void>): void {
    work.catch((error: unknown) => {
      this.#deps.log.warn('Connectors did not follow', { error: errorMessage(error) });
    });
  }

  #watchTools(): void {
    const { scope } = this.#deps.identity.getLocalIdentityStatus();
    if (!scope) return;
    const digest = this.#tools.digest(scope);
    if (digest === this.#toolDigest) return;
    this.#toolDigest = digest;
    this.#announceTools();
  }

  #announceTools(): void {
    this.#toolListVersion++;
    this.#toolsChanged.emit();
    const { upstreamCount, toolCount } = this.getStatus();
    this.#deps.log.info('MCP Adaptor status', { upstreamCount, toolCount });
  }
}

let runtime: McpRuntime | undefined;

export function getMcpRuntime(): McpRuntime {
  runtime ??= new McpRuntime({
    secrets: () => getShell().secrets,
    fetch: getNetworkRuntime().getFetch(),
    builtinTools: builtinToolRegistry,
    identity: getAuthManagerV2(),
    accessPolicy: getConnectorManagementAccessPolicySnapshot,
    onAccessPolicyChanged: AppProfile.onRuntimeChange,
    confirmations: toolConfirmationRegistry,
    isLazyLoadEnabled: () => getSetting('mcpLazyLoad') !== false,
    gatewayPort: MCP_ADAPTOR_PORT,
    configFile: () => getDevizovevPath('mcp-adaptor.config'),
    log: createCategoryLogger('Mcp'),
  });
  return runtime;
}
