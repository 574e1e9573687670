import type { CallToolResult, Tool } from '@modelcontextprotocol/client';
import type {
  ServerConnection,
  ServerEnvironment,
} from '#main/lib/mcp/servers/server-connection.ts';
import type { ToolCallOptions } from '#main/lib/mcp/servers/pool-client.ts';
import { isInternalWorkerTool, standInVariables } from '#shared/app-connectors/worker-protocol.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';

const closeTimeoutMs = 2000;
const defaultSilenceTimeoutMs = 2 * 60_000;

export interface WorkerStart {
  scope: LocalIdentityScope;
  record: ConnectorRecord;
  /** The worker's script. */
  script: string;
  environment: ServerEnvironment;
  /** Ends a start that is no longer wanted. No process is left then. */
  signal: AbortSignal;
  /** A tool that uploads or downloads reports progress, so silence for this long means that the worker hangs. */
  silenceTimeoutMs?: number;
  log: CategoryLogger;
}

/** A running worker process. */
export class ConnectorWorker {
  /** The tools that agents may see. */
  readonly tools: Tool[];
  readonly scope: LocalIdentityScope;
  isLost = false;
  readonly #connection: ServerConnection;
  readonly #log: CategoryLogger;

  private constructor(connection: ServerConnection, { scope, log }: WorkerStart) {
    this.tools = connection.tools.filter(({ name }) => !isInternalWorkerTool(name));
    this.scope = scope;
    this.#connection = connection;
    this.#log = log;
  }

  static async start(options: WorkerStart): Promise<ConnectorWorker> {
    const { scope, record, script, environment, signal, log } = options;
    // The protocol's library is large, so it is loaded at first use.
    const { connectServer } = await import('#main/lib/mcp/servers/server-connection.ts');
    const lost = { worker: undefined as ConnectorWorker | undefined };
    const connection = await connectServer(
      {
        type: 'stdio',
        command: process.execPath,
        args: [script],
        env: readStandIns(process.env),
        timeout: options.silenceTimeoutMs ?? defaultSilenceTimeoutMs,
      },
      {
        scope,
        record,
        environment,
        signal,
        // The tools of a worker belong to its release and do not change.
        onToolsChanged() {},
        onLost() {
          if (lost.worker) lost.worker.isLost = true;
        },
        log,
      },
    );
    lost.worker = new ConnectorWorker(connection, options);
    return lost.worker;
  }

  callTool(
    name: string,
    input: Record<string, unknown>,
    signal: AbortSignal,
    options?: ToolCallOptions,
  ): Promise<CallToolResult> {
    return this.#connection.callTool(name, input, signal, options);
  }

  /** Calls one of the tools that control the worker, and returns its answer and whether it is an error. */
  async callInternalTool(
    name: string,
    input: Record<string, unknown>,
    { timeoutMs = 30_000, signal }: { timeoutMs?: number; signal?: AbortSignal } = {},
  ): Promise<{ reply: Record<string, unknown>; isError: boolean }> {
    const result = await withDeadline(
      timeoutMs,
      (ending) => this.#connection.callTool(name, input, ending),
      { signal, what: name },
    );
    const text = result.content.find((part) => part.type === 'text')?.text ?? '';
    const reply = parseJson(text);
    return {
      reply: isRecord(reply) ? reply : { success: false, error: text },
      isError: result.isError === true,
    };
  }

  /** Ends the process. Never rejects. */
  async close(): Promise<void> {
    this.isLost = true;
    await withDeadline(closeTimeoutMs, () => this.#connection.close()).catch((error: unknown) =>
      this.#log.warn('Connector worker close failed', { error: errorMessage(error) }),
    );
  }
}

function readStandIns(environment: NodeJS.ProcessEnv): Record<string, string> {
  const entries = standInVariables.flatMap((name) => {
    const value = environment[name];
    return value ? [[name, value]] : [];
  });
  return Object.fromEntries(entries) as Record<string, string>;
}
