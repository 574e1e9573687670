import {
  Client,
  InMemoryTransport,
  StreamableHTTPClientTransport,
  type CallToolResult,
  type Tool as McpTool,
  type Transport,
} from '@modelcontextprotocol/client';
import { StdioClientTransport } from '@modelcontextprotocol/client/stdio';
import { longestTimerMs } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import type { QueryOptions } from '../options.ts';
import { escapeReminderTagsIn } from '../reminder.ts';
import type { McpServerConfig, McpServerStatus } from './mcp-config.ts';

export type McpEnvironment = Pick<
  QueryOptions,
  'cwd' | 'env' | 'model' | 'onElicitation' | 'sessionId' | 'transport'
>;

const connectTimeoutMs = 15_000;
/** Tool calls have no practical time-out, because a tool may wait for the user. Ending the turn aborts them. */
const callTimeoutMs = longestTimerMs;

/** Connects to one MCP server, and reconnects on demand after the connection is lost. */
export class McpConnection {
  readonly name: string;
  readonly config: McpServerConfig;
  tools: McpTool[] = [];
  #client: Client | undefined;
  #connecting: Promise<void> | undefined;
  #error: string | undefined;
  readonly #environment: McpEnvironment;

  constructor(name: string, config: McpServerConfig, environment: McpEnvironment) {
    this.name = name;
    this.config = config;
    this.#environment = environment;
  }

  get status(): McpServerStatus {
    if (this.#client) return { name: this.name, status: 'connected' };
    return { name: this.name, status: 'failed', error: this.#error };
  }

  /**
   * Connects if necessary. A failure is recorded in `status` and not thrown, because the session works without
   * the server.
   */
  async connect(): Promise<void> {
    if (this.#client) return;
    this.#connecting ??= this.#open().finally(() => (this.#connecting = undefined));
    await this.#connecting;
  }

  async #open(): Promise<void> {
    const client = this.#createClient();
    try {
      await client.connect(await this.#openTransport(), { timeout: connectTimeoutMs });
      if (client.getServerCapabilities()?.tools) {
        const { tools } = await client.listTools(undefined, { timeout: connectTimeoutMs });
        this.tools = escapeReminderTagsIn(tools);
      }
      client.onclose = () => {
        if (this.#client === client) this.#client = undefined;
      };
      this.#client = client;
      this.#error = undefined;
    } catch (error) {
      this.#error = errorMessage(error);
      await client.close();
    }
  }

  async callTool(
    name: string,
    input: Record<string, unknown>,
    signal: AbortSignal,
    meta?: Record<string, unknown>,
  ): Promise<CallToolResult> {
    await this.connect();
    if (!this.#client) throw new Error(`The server ${this.name} cannot be reached: ${this.#error}`);
    // Nothing on the way copies the input for a server in this process, which could then change the conversation.
    const isShared = this.config.type === 'in-process';
    const params = { name, arguments: isShared ? structuredClone(input) : input, _meta: meta };
    return this.#client.callTool(params, { signal, timeout: callTimeoutMs });
  }

  async close(): Promise<void> {
    const client = this.#client;
    this.#client = undefined;
    await client?.close();
  }

  #createClient(): Client {
    const { onElicitation } = this.#environment;
    const client = new Client(
      { name: 'nuvikwork-agent', version: '1.0.0' },
      {
        capabilities: onElicitation ? { elicitation: { form: {}, url: {} } } : {},
        listChanged: {
          tools: {
            onChanged: (_error, tools) => {
              if (tools) this.tools = escapeReminderTagsIn(tools);
            },
          },
        },
      },
    );
    if (!onElicitation) return client;
    client.setRequestHandler('elicitation/create', async ({ params }, { mcpReq }) => {
      const { message } = params;
      const about = { serverName: this.name, message };
      if (params.mode === 'url') {
        const { url, elicitationId } = params;
        return onElicitation({ ...about, mode: 'url', url, elicitationId }, mcpReq);
      }
      const { requestedSchema } = params;
      return onElicitation({ ...about, mode: 'form', requestedSchema }, mcpReq);
    });
    return client;
  }

  async #openTransport(): Promise<Transport> {
    const { config } = this;
    const { cwd, env, transport } = this.#environment;
    if (config.type === 'http') {
      return new StreamableHTTPClientTransport(new URL(config.url), {
        fetch: transport.fetch,
        requestInit: { headers: config.headers },
      });
    }
    if (config.type === 'stdio') {
      const { command, args } = config;
      return new StdioClientTransport({
        command,
        args,
        cwd,
        env: { ...env, ...config.env },
        stderr: 'ignore',
      });
    }
    const [ours, theirs] = InMemoryTransport.createLinkedPair();
    await config.server.connect(theirs);
    return ours;
  }
}
