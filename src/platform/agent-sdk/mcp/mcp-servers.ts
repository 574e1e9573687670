import type { CallToolResult, Tool as McpTool } from '@modelcontextprotocol/client';
import { canonicalJson } from '#shared/json.ts';
import { type CallOrigin, callOriginKey } from '#shared/mcp/call-origin.ts';
import { describePlace, type OutputStore } from '../session/output-store.ts';
import type { Tool, ToolCall, ToolContent, ToolOutput } from '../tools/tool.ts';
import type { McpServerConfig, McpServerStatus } from './mcp-config.ts';
import { McpConnection, type McpEnvironment } from './mcp-connection.ts';
import { toPlainSchema } from './plain-schema.ts';

/** Provides the tools of all MCP servers of a session. */
export class McpServers {
  #connections: McpConnection[] = [];
  /** The tools are read several times in each step of the agent. */
  readonly #known = new WeakMap<McpTool, Tool>();
  readonly #environment: McpEnvironment;
  readonly #outputs: OutputStore;

  constructor(environment: McpEnvironment, outputs: OutputStore) {
    this.#environment = environment;
    this.#outputs = outputs;
  }

  get status(): McpServerStatus[] {
    return this.#connections.map((connection) => connection.status);
  }

  /** Replaces the session's servers. Servers with an unchanged configuration keep their connection. */
  async use(configs: Record<string, McpServerConfig>): Promise<void> {
    const before = this.#connections;
    this.#connections = Object.entries(configs).map(
      ([name, config]) =>
        before.find((known) => known.name === name && isSameConfig(known.config, config)) ??
        new McpConnection(name, config, this.#environment),
    );
    const gone = before.filter((connection) => !this.#connections.includes(connection));
    await Promise.all([
      ...gone.map((connection) => connection.close()),
      ...this.#connections.map((connection) => connection.connect()),
    ]);
  }

  get tools(): Tool[] {
    return this.#connections.flatMap((connection) =>
      connection.tools.map((tool) => this.#findTool(connection, tool)),
    );
  }

  async close(): Promise<void> {
    await Promise.all(this.#connections.map((connection) => connection.close()));
  }

  #findTool(connection: McpConnection, tool: McpTool): Tool {
    const known = this.#known.get(tool) ?? this.#toTool(connection, tool);
    this.#known.set(tool, known);
    return known;
  }

  #toTool(connection: McpConnection, tool: McpTool): Tool {
    const { config } = connection;
    const authorizesCalls = config.type !== 'stdio' && config.authorizesCalls;
    return {
      name: modelToolName(connection.name, tool.name),
      description: tool.description ?? '',
      inputSchema: toPlainSchema(tool.inputSchema),
      isParallel: tool.annotations?.readOnlyHint === true,
      parse: (input) => input,
      parseApproved: (input) => input,
      guard: async () => (authorizesCalls ? undefined : {}),
      run: async (input, call) => {
        const meta = authorizesCalls ? { [callOriginKey]: this.#originOf(call) } : undefined;
        const result = await connection.callTool(tool.name, input, call.signal, meta);
        return this.#toOutput(call.id, result);
      },
    };
  }

  #originOf({ id: toolUseId, parentToolUseId }: ToolCall): CallOrigin {
    const { sessionId, model } = this.#environment;
    return { toolUseId, parentToolUseId, sessionId, model: model().id };
  }

  async #toOutput(callId: string, result: CallToolResult): Promise<ToolOutput> {
    const content: Exclude<ToolContent, string> = [];
    const say = (text: string): void => void content.push({ type: 'text', text });
    const store = async (data: string, mimeType: string | undefined): Promise<void> => {
      const bytes = Buffer.from(data, 'base64');
      const file = await this.#outputs.trySave(`${callId}-${content.length}`, '.data', bytes);
      say(`Content of type ${mimeType ?? 'unknown'}, ${describePlace(file)}`);
    };
    for (const block of result.content) {
      if (block.type === 'text') say(block.text);
      else if (block.type === 'resource_link') say(`${block.name}: ${block.uri}`);
      else if (block.type === 'resource') {
        if ('text' in block.resource) say(block.resource.text);
        else await store(block.resource.blob, block.resource.mimeType);
      } else if (block.type === 'image') {
        const source = { type: 'base64' as const, media_type: block.mimeType, data: block.data };
        content.push({ type: 'image', source });
      } else await store(block.data, block.mimeType);
    }
    if (content.length === 0 && result.structuredContent) {
      say(JSON.stringify(result.structuredContent));
    }
    return { content, isError: result.isError, detail: result };
  }
}

function modelToolName(server: string, tool: string): string {
  // The Messages API rejects other characters and longer names.
  return `mcp__${server}__${tool}`.replaceAll(/[^\w-]/g, '_').slice(0, 128);
}

function isSameConfig(one: McpServerConfig, other: McpServerConfig): boolean {
  if (one.type === 'in-process') return other.type === 'in-process' && one.server === other.server;
  return other.type !== 'in-process' && canonicalJson(one) === canonicalJson(other);
}
