import {
  type CallToolResult,
  Server,
  type Tool,
  type Transport,
} from '@modelcontextprotocol/server';
import * as z from 'zod';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ExecuteJxa } from '../jxa/execute-jxa.ts';
import { type JxaScript, printResult } from '../jxa/script.ts';

export interface AppleServerDeps {
  executeJxa: ExecuteJxa;
  log: CategoryLogger;
}

interface AppleServerInfo {
  /** The application's name, as it stands in its scripts. */
  appName: string;
  name: string;
  description: string;
}

interface AppleTool<Input> {
  description: string;
  input: z.ZodType<Input>;
  /** Calls of other tools need the user's approval. */
  isReadOnly?: boolean;
  run: (input: Input) => Promise<unknown>;
}

type AppleTools = Readonly<Record<string, AppleTool<unknown>>>;

/** Lets the compiler check a tool's `run` against its input. */
export function defineAppleTool<Input>(tool: AppleTool<Input>): AppleTool<unknown> {
  return tool as AppleTool<unknown>;
}

/** Offers the tools for one of macOS's applications. Every failure of a tool is an error result. */
export abstract class AppleMcpServer {
  protected abstract readonly tools: AppleTools;
  readonly #info: AppleServerInfo;
  readonly #deps: AppleServerDeps;
  readonly #server: Server;

  constructor(info: AppleServerInfo, deps: AppleServerDeps) {
    this.#info = info;
    this.#deps = deps;
    const { name, description } = info;
    this.#server = new Server(
      { name, version: '1.0.0', description },
      { capabilities: { tools: {} } },
    );
    this.#server.setRequestHandler('tools/list', () => ({ tools: this.listTools() }));
    this.#server.setRequestHandler('tools/call', ({ params }) =>
      this.#answer(params.name, params.arguments ?? {}),
    );
  }

  listTools(): Tool[] {
    return Object.entries(this.tools).map(([name, { description, input, isReadOnly = false }]) => ({
      name,
      description,
      inputSchema: z.toJSONSchema(input, { io: 'input' }) as Tool['inputSchema'],
      annotations: { readOnlyHint: isReadOnly },
    }));
  }

  async connectTransport(transport: Transport): Promise<void> {
    await this.#server.connect(transport);
    this.#deps.log.info(`Apple ${this.#info.appName} MCP server connected`);
  }

  async disconnect(): Promise<void> {
    await this.#server.close();
    this.#deps.log.info(`Apple ${this.#info.appName} MCP server disconnected`);
  }

  async callTool(name: string, input: Record<string, unknown>): Promise<unknown> {
    const tool = Object.hasOwn(this.tools, name) ? this.tools[name] : undefined;
    if (!tool) throw new Error(`Unknown tool: ${name}`);
    const parsed = tool.input.safeParse(input);
    if (!parsed.success) throw new Error(`Invalid arguments. ${z.prettifyError(parsed.error)}`);
    return tool.run(parsed.data);
  }

  /** Runs a script whose body returns a value, and returns that value's JSON text. */
  protected runForText(body: JxaScript, timeoutMs?: number): Promise<string> {
    const { appName } = this.#info;
    return this.#deps.executeJxa(printResult(body), { appName, timeoutMs });
  }

  protected async run(body: JxaScript, timeoutMs?: number): Promise<unknown> {
    return JSON.parse(await this.runForText(body, timeoutMs)) as unknown;
  }

  async #answer(name: string, input: Record<string, unknown>): Promise<CallToolResult> {
    try {
      const result = await this.callTool(name, input);
      const text = typeof result === 'string' ? result : JSON.stringify(result, undefined, 2);
      return { content: [{ type: 'text', text }] };
    } catch (error) {
      const message = errorMessage(error);
      this.#deps.log.error(`${this.#info.appName} tool call failed`, { name, message });
      return { isError: true, content: [{ type: 'text', text: `Error: ${message}` }] };
    }
  }
}
