import path from 'node:path';
import { onIdentityChanged } from '#main/auth/identity/follow-identity.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { sandboxConversations } from '#main/lib/host-tools/sandbox/conversations.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { orphanWatchdog } from '#main/lib/system/orphan-watchdog.ts';
import { type AsyncDispose, type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { translate } from '#shared/locale/translate.ts';
import type { ToolDisplay } from '#shared/mcp/tool-display.ts';
import { ConnectorExecutionPolicy } from './access/execution-policy.ts';
import { createIdentityEncryptionProvider } from './connectors/connector-encryption.ts';
import { McpService } from './connector-service/mcp-service.ts';
import { IdentityConnectorSqliteRepository } from './connectors/connector-repository.ts';
import { IdentityConnectorConfigStore } from './connectors/connector-store.ts';
import { CustomMcpConfigAccess } from './connectors/custom-mcp-config.ts';
import { ConnectorGenerations } from './connectors/files/connector-generations.ts';
import { bindIdentityConnectorStorageLifecycle } from './connectors/storage-lifecycle.ts';
import { stripGatewayDiagnosticsFromCustomMcp } from './connectors/strip-diagnostics.ts';
import type { McpAdaptorStatus } from './gateway/adaptor-status.ts';
import { assembleIdentityConnectorRuntime } from './gateway/assemble-runtime.ts';
import { DevizOvevMcpAdaptor } from './gateway/host-gateway.ts';
import type { IdentityConnectorRuntimeService } from './gateway/identity-connector-runtime.ts';
import type { IpcOptions } from './gateway/ipc-endpoint.ts';
import type { HostedApplication } from './gateway/model-texts.ts';
import {
  type CapabilityContext,
  type ToolAgent,
  McpRuntimeCapabilities,
  type ToolTurn,
} from './gateway/runtime-capabilities.ts';
import type { ApplicationTools } from './gateway/session-catalog.ts';
import { ToolRegistry } from './gateway/tool-registry.ts';
import type { PostVmInfo } from './gateway/vm-tool-call.ts';
import {
  assembleAuthorizations,
  type AuthorizationServices,
} from './oauth/assemble-authorizations.ts';
import { createRuntimeDeps, type RuntimeDeps } from './runtime-deps.ts';
import { McpClientPool } from './servers/client-pool.ts';
import { type AgentTools, openAgentTools } from './turn-tools.ts';

/** Assembles the connector store, the client pool and the gateway, and follows the signed-in identity. */
export class McpRuntime {
  /** Whether each identity has connectors of its own. */
  readonly isIdentityMode: boolean;
  readonly service: McpService;
  readonly pool: McpClientPool;
  readonly identityConnectorConfigOwner: IdentityConnectorConfigStore;
  readonly customConfig: CustomMcpConfigAccess;
  readonly authorizations: AuthorizationServices['authorizations'];
  readonly authTokens: AuthorizationServices['authTokens'];
  readonly credentials: AuthorizationServices['credentials'];
  readonly oauthFlows: AuthorizationServices['flows'];
  readonly executionPolicy: ConnectorExecutionPolicy;
  readonly #deps: RuntimeDeps;
  readonly #generations: ConnectorGenerations;
  readonly #sessions = new McpRuntimeCapabilities();
  readonly #tools: IdentityConnectorRuntimeService;
  readonly #gateway: DevizOvevMcpAdaptor;
  readonly #ipc: IpcOptions;
  readonly #toolsChanged = new Emitter();
  #scope: LocalIdentityScope | undefined;
  #toolDigest = '';
  #toolListVersion = 0;

  /** Fires when the tools on offer change. Open agents pick them up by reloading their plugins. */
  readonly onToolsChanged = this.#toolsChanged.on;

  constructor(deps: RuntimeDeps) {
    const { secrets, fetch, paths, sharedCustomFile, clientApprovals, log } = deps;
    this.isIdentityMode = sharedCustomFile === undefined;
    const encryption = createIdentityEncryptionProvider(secrets);
    const repository = new IdentityConnectorSqliteRepository({ encryption, log });
    const store = new IdentityConnectorConfigStore({ storage: repository, log });
    this.executionPolicy = new ConnectorExecutionPolicy(deps.accessPolicy);
    const accessPolicy = this.executionPolicy.getSnapshot;
    const { isIdentityMode } = this;
    const services = assembleAuthorizations(deps, { isIdentityMode, store, encryption });
    const { authorizations, authTokens, credentials, flows } = services;
    const pool = new McpClientPool({
      store,
      accessPolicy,
      authorizations,
      fetch,
      watchdog: orphanWatchdog,
      workingDirectory: ({ identityKey }, { connectorId }) =>
        path.join(
          paths.getChatWorkspacePath(identityKey),
          'connector-files',
          encodeURIComponent(connectorId),
        ),
      noteFile: (subChatId, file) => sandboxConversations.noteConnectorFile(subChatId, file),
      findUserPath: async () => this.service.extensions.current.findUserPath?.(),
      log,
    });
    this.#deps = deps;
    this.#ipc = { ...deps.ipc };
    this.identityConnectorConfigOwner = store;
    this.authorizations = authorizations;
    this.authTokens = authTokens;
    this.credentials = credentials;
    this.oauthFlows = flows;
    this.pool = pool;
    this.#generations = new ConnectorGenerations({
      repository,
      paths: (identityKey, generation) => paths.getIdentityMcpConfigPaths(identityKey, generation),
    });
    this.customConfig = new CustomMcpConfigAccess({
      store,
      sharedFile: sharedCustomFile,
      notifyConnectorConfigChanged: () => this.#watchTools(),
    });
    this.#tools = assembleIdentityConnectorRuntime({
      ...deps,
      accessPolicy,
      pool,
      store,
      getCliToolExclusions: (scope, connectors) =>
        this.service.cliBindings.getIdentityCliToolExclusions(scope, connectors),
      getToolDescriptionMaxChars: (name) =>
        this.service.extensions.current.market?.getToolDescriptionMaxChars(name),
    });
    this.#gateway = this.#createGateway();
    this.service = new McpService({
      ...deps,
      store,
      pool,
      accessPolicy,
      authorizations,
      credentials,
      clientApprovals,
      formatCloudBlock: ({ origin, httpStatus: status }) =>
        translate(deps.language(), 'connectors.cloudBlocked', {
          host: new URL(origin).host,
          status,
        }),
    });
  }

  openAgentTools(agent: ToolAgent): AgentTools {
    return openAgentTools(agent, {
      sessions: this.#sessions,
      gateway: this.#gateway,
      createAgentServer: async (token) => {
        const { createAgentServer } = await loadSessionHandlers();
        return createAgentServer({ sessions: this.#sessions, tools: this.#tools }, token);
      },
      toolListVersion: () => this.#toolListVersion,
    });
  }

  /** Returns the engine session of a conversation, if one is open. */
  findAgentSession(subChatId: string): Pick<CapabilityContext, 'agent' | 'scope'> | undefined {
    return this.#sessions.findBySubChat(subChatId);
  }

  /** Reads the connectors' tool lists for a turn that has just started. */
  beginToolDiscoveryPreparation(turn: ToolTurn): { release: Dispose } {
    return this.#tools.beginToolDiscoveryPreparation(turn);
  }

  /** Runs a call that belongs to no engine's session, such as a view's. */
  callAuthorizedTool(
    ...call: Parameters<IdentityConnectorRuntimeService['callAuthorizedTool']>
  ): ReturnType<IdentityConnectorRuntimeService['callAuthorizedTool']> {
    return this.#tools.callAuthorizedTool(...call);
  }

  /** Sets where to read the hosted provider's applications, which are described to the model. */
  setHostedApplications(list: () => readonly HostedApplication[]): Dispose {
    return this.#tools.setHostedApplications(list);
  }

  /** Returns the services whose tools a conversation's engine can reach only through the search tools. */
  getDeferredServices(subChatId: string): readonly string[] {
    return this.#sessions.findBySubChat(subChatId)?.deferredServices ?? [];
  }

  /** Returns how to show a tool call of the conversation, or undefined for an engine's own tool. */
  displayCall(subChatId: string, toolName: string, input: unknown): ToolDisplay | undefined {
    return this.#tools.displayCall(this.#sessions.findBySubChat(subChatId), toolName, input);
  }

  /** Returns the connected ones of the given connectors, with the names by which engines know their tools. */
  listConnectorTools(ids: readonly string[]) {
    const clients = this.#scope ? this.pool.getAll(this.#scope) : [];
    const wanted = clients.filter(
      ({ name, status, identityBinding }) =>
        status === 'connected' &&
        [name, identityBinding?.connectorId ?? name].some((id) => ids.includes(id)),
    );
    if (wanted.length === 0) return [];
    const registry = new ToolRegistry(clients);
    return wanted.map(({ name, displayName, tools }) => ({
      name,
      displayName,
      adaptorToolNames: tools.flatMap(
        (tool) => registry.findTool(name, tool.name)?.adaptorToolName ?? [],
      ),
    }));
  }

  /** Returns the tools that an application offers to agents now, with the names by which engines know them. */
  findApplicationTools(serverName: string): ApplicationTools | undefined {
    return this.#scope && this.#tools.findApplicationTools(this.#scope, serverName);
  }

  getStatus(): McpAdaptorStatus {
    return this.#gateway.getStatus();
  }

  getMcpAdaptorUrl(): string | undefined {
    return this.#gateway.getUrl();
  }

  /** Keeps the signed-in identity's connectors connected until the returned function is called. */
  initMcpClientPool(): AsyncDispose {
    const { identity, log } = this.#deps;
    const disposals = [
      bindIdentityConnectorStorageLifecycle(identity, this.identityConnectorConfigOwner, log),
      onIdentityChanged(
        identity,
        (scope) => this.#switchIdentity(scope),
        (isPaused) => !isPaused && this.#retryRefused(),
      ),
      identity.onLocalIdentityStatusChanged(() => {
        // A renewed or confirmed sign-in can change what the account may use.
        this.reloadMcpAdaptor();
        this.#watchTools();
      }),
      this.identityConnectorConfigOwner.onChanged((scope) => this.#connect(scope)),
      this.#deps.onAccessPolicyChanged(() => this.reloadMcpAdaptor()),
      this.executionPolicy.onChanged(() => this.reloadMcpAdaptor()),
      this.pool.onToolsRefreshed(() => this.#gateway.notifyStatusChange()),
      this.service.onChanged(() => this.#watchTools()),
      businessAdmission.onTaskExecutionResumed(() => this.reloadMcpAdaptor()),
    ];
    this.#switchIdentity(identity.getLocalIdentityStatus().scope);
    this.reloadMcpAdaptor();
    return async () => {
      disposeAll(disposals);
      this.service.dispose();
      await Promise.all([this.pool.deactivateIdentity(), this.#generations.whenIdle()]);
      await this.authorizations.finishRenewals();
    };
  }

  /** Serves tools to the engines until the returned function is called. */
  async startMcpAdaptor(): Promise<AsyncDispose> {
    await this.#gateway.ensureMcpAdaptorReady();
    const unsubscribe = this.#deps.builtinTools.onToolsChanged(() => this.#announceTools());
    return async () => {
      unsubscribe();
      await this.stopMcpAdaptor();
    };
  }

  /** Revokes every capability and closes the gateway's endpoints. */
  async stopMcpAdaptor(): Promise<void> {
    this.#sessions.revokeAll();
    this.oauthFlows.cancelAllPendingFlows();
    await this.#gateway.stop();
  }

  /** Answers the virtual machine's tool calls until `stopVmBinding`. Returns the socket that takes them. */
  async startVmBinding(postInfo: PostVmInfo): Promise<string> {
    const { createIdentityVmToolCall } = await import('./gateway/vm-tool-call.ts');
    await this.#gateway.ensureMcpAdaptorReady();
    const { socketPath } = this.getStatus();
    if (!socketPath) throw new Error('The IPC endpoint is not running');
    const deps = { sessions: this.#sessions, tools: this.#tools };
    this.#ipc.handleVmToolCall = createIdentityVmToolCall(postInfo, deps);
    return socketPath;
  }

  stopVmBinding(): void {
    this.#ipc.handleVmToolCall = undefined;
  }

  #createGateway(): DevizOvevMcpAdaptor {
    const { gatewayPort: port, configFile, log } = this.#deps;
    const ipc = this.#ipc;
    const serverDeps = { sessions: this.#sessions, tools: this.#tools };
    const createSharedServer = async () =>
      (await loadSessionHandlers()).createSharedIpcServer(serverDeps);
    return new DevizOvevMcpAdaptor({
      createHandler: async () => (await loadSessionHandlers()).createSessionHandler(serverDeps),
      serveCli: async (incoming, outgoing) => {
        const { serveCli } = await import('./gateway/cli-endpoint.ts');
        await serveCli(serverDeps, incoming, outgoing);
      },
      port,
      configFile,
      ipc: this.isIdentityMode ? ipc : { ...ipc, createSharedServer },
      listUpstreams: () => (this.#scope ? this.pool.getAll(this.#scope) : []),
      onStatusChange({ running, mode, toolCount, upstreamCount }) {
        const state = running ? 'running' : 'stopped';
        log.info(`Status: ${state} (${mode}), ${toolCount} tools from ${upstreamCount} upstreams`);
      },
      log,
    });
  }

  /** Closes what the previous identity had, and prepares the connectors of the next. */
  #switchIdentity(scope: LocalIdentityScope | undefined): void {
    const before = this.#scope;
    this.#scope = scope;
    this.#sessions.revokeAll();
    if (before) this.#logFailure(this.pool.deactivateIdentity());
    if (!scope) return;
    const cleanUp = () => stripGatewayDiagnosticsFromCustomMcp(this.customConfig, this.#deps.log);
    this.#logFailure(businessAdmission.run(() => runWithChatIdentityScope(scope, cleanUp)));
    const trackInventory = async (): Promise<void> => {
      this.identityConnectorConfigOwner.initialize(scope);
      await this.service.trackInventorySnapshot(scope);
    };
    this.#logFailure(businessAdmission.run(trackInventory));
  }

  /** Connects the connectors that are allowed now and disconnects the rest. */
  reloadMcpAdaptor(): void {
    const { scope } = this.#deps.identity.getLocalIdentityStatus();
    if (scope) this.#connect(scope);
  }

  #connect(scope: LocalIdentityScope): void {
    this.#logFailure(businessAdmission.run(() => this.reloadAdmittedMcpAdaptor(scope)));
    this.#logFailure(businessAdmission.run(() => this.#generations.publish(scope)));
  }

  /** Connects the connectors that were refused without the account's own token, which is valid again. */
  #retryRefused(): void {
    const { scope } = this.#deps.identity.getLocalIdentityStatus();
    if (!scope) return;
    this.#logFailure(businessAdmission.run(() => this.pool.instances.sync(scope, ['needs-auth'])));
  }

  /** Applies the connector configuration to the pool. Call it only inside admitted business work. */
  async reloadAdmittedMcpAdaptor(scope: LocalIdentityScope): Promise<void> {
    // The database may have been closed for a migration when the identity became active.
    this.identityConnectorConfigOwner.initialize(scope);
    await this.pool.syncIdentity(scope);
  }

  /** Logs the failure of background work. Nobody awaits it, because each connector shows its own status. */
  #logFailure(work: Promise<void>): void {
    work.catch((error: unknown) => {
      this.#deps.log.warn('Failed to update the connectors', { error: errorMessage(error) });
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
    this.#gateway.notifyToolsChanged();
    this.#gateway.notifyStatusChange();
  }
}

let runtime: McpRuntime | undefined;

export function getMcpRuntime(): McpRuntime {
  return (runtime ??= new McpRuntime(createRuntimeDeps()));
}

/** The MCP server library is large, so it is loaded at first use. */
const loadSessionHandlers = () => import('./gateway/session-handler.ts');
