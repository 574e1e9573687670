import {
  type CallToolResult,
  Client,
  StreamableHTTPClientTransport,
  type Tool,
} from '@modelcontextprotocol/client';
import { waitAtMost } from '#shared/async/deadline.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { bindFetch } from '../../framework/runtime/bound-fetch.ts';
import { WecomMcpUrls } from './mcp-urls.ts';

/** Runs a step for the identity that started the provider. Throws once the provider has stopped. */
export type ProviderGuard = <Result>(step: () => Result) => Result;

interface Deps {
  fetch: typeof globalThis.fetch;
  log: CategoryLogger;
  configEndpoint?: string;
}

const contactCategory = 'contact';
/** A category that did not answer is asked again after this time, and a listing waits only briefly for it. */
const retryIntervalMs = 60_000;
const retryBudgetMs = 1000;
/** The channel reads the names of users with it, so it is offered even if WeCom does not list it. */
const userListTool: Tool = {
  name: 'get_userlist',
  description: 'Lists the WeCom users whom the bot may see, with their ids and names.',
  inputSchema: { type: 'object', properties: {} },
};

/** Offers the tools of WeCom's own MCP servers, which work with the bot's rights in the organisation. */
export class WecomMcpServer {
  readonly #deps: Deps;
  readonly #guard: ProviderGuard;
  readonly #urls: WecomMcpUrls;
  readonly #clients = new Map<string, Client>();
  /** How many calls of each session wait for their answer. */
  readonly #openCalls = new WeakMap<Client, number>();
  readonly #connecting = new SingleFlight<string, Client>();
  readonly #disconnected = new AbortController();
  /** The category and WeCom's name of each tool. */
  readonly #tools = new Map<string, { category: string; name: string }>();
  #offered: Tool[] = [];
  #missingCategories: string[] = [];
  #listedAt = 0;

  constructor(botId: string, secret: string, guard: ProviderGuard = (step) => step(), deps: Deps) {
    const { log, configEndpoint: endpoint } = deps;
    const fetch = bindFetch(deps.fetch, this.#disconnected.signal);
    const assertCurrent = (): void => guard(() => {});
    this.#deps = { ...deps, fetch };
    this.#guard = guard;
    this.#urls = new WecomMcpUrls({ botId, secret, fetch, log, endpoint, assertCurrent });
  }

  /** Asks every category for its tools. One that does not answer is left out, until `prepareTools` reaches it. */
  async loadTools(): Promise<Tool[]> {
    const config = await this.#urls.fetchMcpConfig();
    // The provider may be registered more than once, and its tools must keep their names.
    this.#tools.clear();
    this.#offered = [];
    await this.#listCategories(config.map((entry) => entry.biz_type));
    return this.#withUserList();
  }

  /** Returns the tools, and asks the categories again that have not answered yet. */
  async prepareTools(): Promise<Tool[]> {
    if (this.#missingCategories.length > 0 && Date.now() - this.#listedAt >= retryIntervalMs) {
      // The next listing has the tools of a category that takes longer.
      await waitAtMost(retryBudgetMs, this.#listCategories(this.#missingCategories));
    }
    return this.#withUserList();
  }

  async #listCategories(categories: readonly string[]): Promise<void> {
    this.#listedAt = Date.now();
    // A listing meanwhile must not ask for them too.
    this.#missingCategories = [];
    const lists = await Promise.all(
      categories.map(async (category) => {
        try {
          const client = await this.#connect(category);
          return { category, tools: (await client.listTools()).tools };
        } catch (error) {
          const fields = { category, error: errorMessage(error) };
          this.#deps.log.warn('Failed to list the tools of a WeCom category', fields);
          return { category };
        }
      }),
    );
    this.#missingCategories = lists.flatMap(({ category, tools }) => (tools ? [] : category));
    const added = lists.flatMap(({ category, tools = [] }) =>
      tools.map((tool) => {
        const isTaken = this.#tools.has(tool.name);
        const name = isTaken ? `${category}_${tool.name}` : tool.name;
        this.#tools.set(name, { category, name: tool.name });
        return { ...tool, name };
      }),
    );
    this.#offered = [...this.#offered, ...added];
  }

  #withUserList(): Tool[] {
    return this.#tools.has(userListTool.name) ? this.#offered : [userListTool, ...this.#offered];
  }

  async callTool(
    tool: string,
    input: Record<string, unknown>,
    signal?: AbortSignal,
  ): Promise<CallToolResult> {
    const known = this.#tools.get(tool);
    const { category, name } = known ?? { category: contactCategory, name: tool };
    if (!known && tool !== userListTool.name) throw new Error(`Unknown tool: ${tool}`);
    const client = await this.#connect(category);
    this.#guard(() => {});
    this.#openCalls.set(client, (this.#openCalls.get(client) ?? 0) + 1);
    try {
      return await client.callTool({ name, arguments: input }, { signal });
    } catch (error) {
      // The next call gets a new session, in case this one has expired.
      if (this.#clients.get(category) === client) this.#clients.delete(category);
      throw error;
    } finally {
      const others = this.#openCalls.get(client)! - 1;
      this.#openCalls.set(client, others);
      // Closing the session would fail the other calls, which can have taken effect.
      const isReplaced = this.#clients.get(category) !== client;
      if (isReplaced && others === 0) await client.close().catch(() => {});
    }
  }

  /** Closes all sessions for good. Requests that are under way fail. */
  async disconnect(): Promise<void> {
    const clients = Array.from(this.#clients.values());
    this.#clients.clear();
    await Promise.allSettled(clients.map((client) => client.close()));
    this.#disconnected.abort();
  }

  #connect(category: string): Promise<Client> {
    return this.#connecting.run(category, async () => {
      const open = this.#clients.get(category);
      if (open) return open;
      const url = new URL(await this.#urls.getMcpUrl(category));
      const client = new Client({ name: 'wecom-mcp', version: '1.0.0' });
      await client.connect(new StreamableHTTPClientTransport(url, { fetch: this.#deps.fetch }));
      try {
        this.#guard(() => {});
      } catch (error) {
        await client.close().catch(() => {});
        throw error;
      }
      this.#clients.set(category, client);
      return client;
    });
  }
}
