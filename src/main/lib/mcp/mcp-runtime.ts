import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { LocalIdentityStatus } from '#main/auth/local-identity/local-identity-service.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import {
  type BuiltinToolRegistry,
  builtinToolRegistry,
} from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { createCategoryLogger } from '#main/lib/observability/logger.ts';
import { programLeash } from '#main/lib/system/program-leash.ts';
import type { Secrets } from '#platform/shell/api.ts';
import type { AsyncDispose, Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { ConnectorPolicy } from './connectors/connector-access.ts';
import { ConnectorRows } from './connectors/connector-rows.ts';
import { IdentityConnectorConfigStore } from './connectors/connector-store.ts';
import type { ConnectorTool } from './gateway/connector-tools.ts';
import { DevizOvevMcpAdaptor } from './gateway/host-gateway.ts';
import { IdentityConnectorRuntimeService } from './gateway/identity-connector-runtime.ts';
import { type ToolAgent, McpRuntimeCapabilities } from './gateway/runtime-capabilities.ts';
import { McpService } from './mcp-service.ts';
import { McpClientPool } from './servers/client-pool.ts';
import { openAgentTools } from './turn-tools.ts';

interface RuntimeParts {
  secrets: () => Pick<Secrets, 'encrypt' | 'decrypt'>;
  fetch: NetworkFetch;
  builtinTools: BuiltinToolRegistry;
  identity: {
    getLocalIdentityStatus: () => Pick<LocalIdentityStatus, 'scope' | 'pausedScope'>;
    onLocalIdentityStatusChanged: (listener: () => void) => Dispose;
  };
  policy: ConnectorPolicy;
  log: CategoryLogger;
}

/** Everything between the agents and their tools, put together. */
export class McpRuntime {
  readonly service: McpService;
  readonly #parts: RuntimeParts;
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

  constructor(parts: RuntimeParts) {
    const { secrets, fetch, builtinTools, policy, log } = parts;
    this.#parts = parts;
    this.#store = new IdentityConnectorConfigStore({ rows: new ConnectorRows({ secrets, log }) });
    const store = this.#store;
    this.#pool = new McpClientPool({ store, policy, fetch, leash: programLeash, log });
    const pool = this.#pool;
    this.#tools = new IdentityConnectorRuntimeService({ builtinTools, pool, store, log });
    this.#gateway = new DevizOvevMcpAdaptor({
      createHandler: async () => {
        const { createSessionHandler } = await import('./gateway/session-handler.ts');
        return createSessionHandler({ sessions: this.#sessions, tools: this.#tools });
      },
      log,
    });
    this.service = new McpService({ store, pool, policy });
  }

  openAgentTools(agent: ToolAgent): ReturnType<typeof openAgentTools> {
    return openAgentTools(agent, {
      sessions: this.#sessions,
      gateway: this.#gateway,
      toolListVersion: () => this.#toolListVersion,
    });
  }

  /** The tool that an agent knows by that name, less the part that all names of ours begin with. */
  findConnectorTool(name: string): ConnectorTool | undefined {
    return this.#tools.findConnectorTool(requireChatIdentityScope(), name);
  }

  /** Keeps the servers of whoever is signed in connected until the returned function is called. */
  async start(): Promise<AsyncDispose> {
    await this.#gateway.ensureReady();
    const { identity } = this.#parts;
    const ends = [
      identity.onLocalIdentityStatusChanged(() => {
        this.#followIdentity();
        this.#watchTools();
      }),
      this.#store.onChanged((scope) => this.#connect(scope)),
      this.service.onChanged(() => this.#watchTools()),
    ];
    this.#followIdentity();
    return async () => {
      ends.forEach((end) => end());
      await Promise.all([this.#gateway.stop(), this.#pool.deactivateIdentity()]);
    };
  }

  /** While its sign-in is being renewed, an identity keeps its connections. */
  #followIdentity(): void {
    const { scope, pausedScope } = this.#parts.identity.getLocalIdentityStatus();
    const next = scope ?? pausedScope;
    const before = this.#scope;
    if (next && before && isSameIdentityScope(next, before)) return;
    this.#scope = scope;
    this.#sessions.clear();
    if (scope) this.#connect(scope);
    else if (before) void this.#pool.deactivateIdentity();
  }

  #connect(scope: LocalIdentityScope): void {
    this.#pool.syncIdentity(scope).catch((error: unknown) => {
      this.#parts.log.warn('Connectors were not connected', { error: errorMessage(error) });
    });
  }

  #watchTools(): void {
    const { scope } = this.#parts.identity.getLocalIdentityStatus();
    if (!scope) return;
    const digest = this.#tools.digest(scope);
    if (digest === this.#toolDigest) return;
    this.#toolDigest = digest;
    this.#toolListVersion++;
    this.#toolsChanged.emit();
  }
}

let runtime: McpRuntime | undefined;

export function getMcpRuntime(): McpRuntime {
  runtime ??= new McpRuntime({
    secrets: () => getShell().secrets,
    fetch: getNetworkRuntime().getFetch(),
    builtinTools: builtinToolRegistry,
    identity: getAuthManagerV2(),
    policy: AppProfile.policy,
    log: createCategoryLogger('Mcp'),
  });
  return runtime;
}
