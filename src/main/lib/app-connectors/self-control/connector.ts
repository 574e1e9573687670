import type { CallToolResult, ReadResourceResult } from '@modelcontextprotocol/client';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { CallerContext } from '#main/lib/capabilities/capability.ts';
import { notGuests } from '#main/lib/host-tools/registry/tool-declaration.ts';
import type { IdentityConnectorConfigStore } from '#main/lib/mcp/connectors/connector-store.ts';
import type { McpClientPool } from '#main/lib/mcp/servers/client-pool.ts';
import type { ToolCallOptions } from '#main/lib/mcp/servers/pool-client.ts';
import { registerProviderClient } from '#main/lib/mcp/servers/provider-clients.ts';
import {
  selfControlConnectorName as name,
  selfControlTools,
} from '#shared/app-connectors/self-control-tools.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { ensureProviderRecord } from '../provider-record.ts';
import type { DevizOvevConnectorServer } from './server.ts';
import { toolDescriptions, tools } from './tools.ts';

/** A server that belongs to one identity. */
export interface RunningServer {
  server: DevizOvevConnectorServer;
  /** Stops adding capabilities. */
  close: () => void;
}

interface Deps {
  store: IdentityConnectorConfigStore;
  pool: Pick<McpClientPool, 'registerIdentityExternalClient' | 'instances'>;
  isEnabled: () => boolean;
  saveEnabled: (isEnabled: boolean) => void;
  /** Loads the capabilities, which takes a moment. */
  createServer: () => Promise<RunningServer>;
  readResultView: (uri: string) => Promise<ReadResourceResult>;
  /** Returns the id of the conversation's task. */
  getChatId: (subChatId: string) => string | undefined;
  log: CategoryLogger;
}

/** Offers the application's own controls to the agents of one identity at a time. */
export class SelfControlConnector {
  readonly #deps: Deps;
  readonly #loading = new SingleFlight<string, DevizOvevConnectorServer>();
  #scope: LocalIdentityScope | undefined;
  #running: RunningServer | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  isEnabled(): boolean {
    return this.#deps.isEnabled();
  }

  /** Registers the tools for the current identity, unless it has switched the connector off. */
  async start(): Promise<void> {
    const { store, pool, isEnabled, log } = this.#deps;
    if (!isEnabled()) {
      log.info('DevizOvev Connector disabled, skipping');
      return;
    }
    const scope = requireChatIdentityScope();
    if (this.#scope) await this.stop();
    const { connectorId, configRevision } = ensureProviderRecord(store, scope, name);
    this.#scope = scope;
    await registerProviderClient(
      {
        name,
        status: 'connected',
        // Every call goes through `executeTool`.
        client: { callTool: () => Promise.reject(new Error('Use executeTool')) },
        tools,
        hasTrustedAnnotations: true,
        audience: notGuests,
        // The user expects the application to know its own settings, without a search for tools.
        lazyLoadable: false,
        toolDescriptions,
        executeTool: (tool, input, signal, options) => this.#call(tool, input, signal, options),
        readResource: (uri) => this.#deps.readResultView(uri),
      },
      { scope, connectorId, configRevision },
      { requireScope: () => scope, store, pool },
    );
    log.info('DevizOvev Connector initialized');
  }

  async stop(): Promise<void> {
    this.#scope = undefined;
    this.#running?.close();
    this.#running = undefined;
    await this.#deps.pool.instances.removeExternalClient(name);
  }

  async setEnabled(isEnabled: boolean): Promise<void> {
    const { store, saveEnabled } = this.#deps;
    saveEnabled(isEnabled);
    if (isEnabled) return this.start();
    await this.stop();
    store.mutateSync(requireChatIdentityScope(), ({ connectors }) => {
      const record = connectors.find((candidate) => candidate.name === name);
      if (record) record.enabled = false;
    });
  }

  /** Returns the server of the current identity. Its capabilities load with the first call. */
  async getServer(): Promise<DevizOvevConnectorServer> {
    const scope = this.#scope;
    if (!scope) throw new Error('The connector is switched off');
    if (this.#running) return this.#running.server;
    return this.#loading.run(scope.activationId, async () => {
      const running = await this.#deps.createServer();
      if (this.#scope !== scope) {
        running.close();
        throw new Error('The connector has been switched off');
      }
      this.#running = running;
      return running.server;
    });
  }

  async #call(
    tool: string,
    input: Record<string, unknown>,
    signal: AbortSignal,
    { subChatId = '' }: ToolCallOptions = {},
  ): Promise<CallToolResult> {
    const server = await this.getServer();
    const sourceChatId = this.#deps.getChatId(subChatId) ?? '';
    const caller: CallerContext = { sourceChatId, subChatId };
    return tool === selfControlTools.query
      ? server.query(input, caller, signal)
      : server.act(input, caller, signal);
  }
}
