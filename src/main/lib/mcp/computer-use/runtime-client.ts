import type { Tool } from '@modelcontextprotocol/client';
import { withDeadline } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { McpServerConfig } from '#shared/mcp/server-config.ts';
import type { ExternalClient } from '../servers/external-connection.ts';
import type { ServerConnection, ServerEnvironment } from '../servers/server-connection.ts';
import { providerRecord } from './provider-entry.ts';

interface Options {
  scope: LocalIdentityScope;
  config: McpServerConfig;
  environment: ServerEnvironment;
  isWindows: boolean;
  onCall: () => void;
  onLost: () => void;
  log: CategoryLogger;
}

const resetToolName = 'reset_session';
const resetTimeoutMs = 3000;
const closeTimeoutMs = 2000;

/** The connection to the running runtime, as the pool sees it. */
export class RuntimeClient implements ExternalClient {
  readonly tools: Tool[];
  readonly #connection: ServerConnection;
  readonly #options: Options;

  private constructor(connection: ServerConnection, options: Options) {
    this.#connection = connection;
    this.#options = options;
    this.tools = connection.tools.filter(({ name }) => name !== resetToolName);
  }

  static async start(options: Options): Promise<RuntimeClient> {
    const { scope, config, environment, onLost, log } = options;
    // The protocol's library is large, so it is loaded at first use.
    const { connectServer } = await import('../servers/server-connection.ts');
    const connection = await connectServer(config, {
      scope,
      record: providerRecord,
      environment,
      signal: new AbortController().signal,
      // The tools of a pinned release do not change.
      onToolsChanged: () => {},
      onLost,
      log,
    });
    return new RuntimeClient(connection, options);
  }

  readonly executeTool: ExternalClient['executeTool'] = async (name, input, signal, options) => {
    this.#options.onCall();
    try {
      return await this.#connection.callTool(name, input, signal, options);
    } finally {
      // An interrupted action may leave a key or a mouse button held down.
      if (signal.aborted) void this.resetComputerUseSession();
    }
  };

  async resetComputerUseSession(): Promise<void> {
    const { isWindows, log } = this.#options;
    if (!isWindows) return;
    await withDeadline(resetTimeoutMs, (signal) =>
      this.#connection.callTool(resetToolName, {}, signal),
    ).catch((error: unknown) =>
      log.debug('reset_session call failed (non-fatal)', { error: errorMessage(error) }),
    );
  }

  /** Ends the runtime. Never rejects. */
  async close(): Promise<void> {
    const { isWindows, log } = this.#options;
    const message = isWindows ? 'Client close failed (Windows)' : 'Client close failed';
    await withDeadline(closeTimeoutMs, () => this.#connection.close()).catch((error: unknown) =>
      log.warn(message, { error: errorMessage(error) }),
    );
  }
}
