import { createHash, randomBytes } from 'node:crypto';
import * as z from 'zod';
import type { CategoryLogger } from '#shared/logger.ts';

interface Deps {
  botId: string;
  secret: string;
  fetch: typeof globalThis.fetch;
  log: CategoryLogger;
  endpoint?: string;
  /** Throws once the provider that asks has stopped. */
  assertCurrent?: () => void;
  now?: () => number;
}

const MCP_CONFIG_ENDPOINT = 'https://qyapi.weixin.qq.com/cgi-bin/aibot/cli/get_mcp_config';
const CONFIG_FETCH_TIMEOUT_MS = 10_000;
const CACHE_TTL_MS = 30 * 60_000;

const entrySchema = z.object({ biz_type: z.string(), url: z.url({ protocol: /^https?$/ }) });
const configSchema = z.object({
  errcode: z.number().default(0),
  errmsg: z.string().optional(),
  list: z.array(z.unknown()).default([]),
});

type McpConfigEntry = z.infer<typeof entrySchema>;

/** Finds the addresses of the MCP servers that WeCom runs for a bot, one for each business category. */
export class WecomMcpUrls {
  readonly #deps: Deps;
  /** Belongs to one bot, because the addresses hold its authorisation. */
  readonly #mcpUrlCache = new Map<string, { url: string; fetchedAt: number }>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async fetchMcpConfig(): Promise<McpConfigEntry[]> {
    const { botId, secret, fetch, endpoint = MCP_CONFIG_ENDPOINT, assertCurrent, log } = this.#deps;
    const now = this.#deps.now ?? Date.now;
    assertCurrent?.();
    const time = String(Math.floor(now() / 1000));
    const nonce = randomBytes(8).toString('hex');
    const signature = computeSignature(secret, botId, time, nonce);
    const response = await fetch(endpoint, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ bot_id: botId, time, nonce, signature }),
      signal: AbortSignal.timeout(CONFIG_FETCH_TIMEOUT_MS),
    });
    if (!response.ok) throw new Error(`HTTP ${response.status}: ${response.statusText}`);
    const { errcode, errmsg, list: entries } = configSchema.parse(await response.json());
    assertCurrent?.();
    if (errcode !== 0) throw new Error(`API error ${errcode}: ${errmsg ?? 'unknown'}`);
    // A category without a usable address must not take the others with it.
    const list = entries.flatMap((entry) => entrySchema.safeParse(entry).data ?? []);
    if (list.length < entries.length) {
      const count = entries.length - list.length;
      log.warn('Ignored WeCom MCP categories without a usable address', { count });
    }
    const fetchedAt = now();
    for (const { biz_type, url } of list) this.#mcpUrlCache.set(biz_type, { url, fetchedAt });
    const categories = list.map((entry) => entry.biz_type).join(', ');
    log.info('Fetched the WeCom MCP configuration', { categories });
    return list;
  }

  async getMcpUrl(category: string): Promise<string> {
    this.#deps.assertCurrent?.();
    const cached = this.#mcpUrlCache.get(category);
    const now = this.#deps.now ?? Date.now;
    if (cached && now() - cached.fetchedAt < CACHE_TTL_MS) return cached.url;
    const list = await this.fetchMcpConfig();
    const found = list.find(({ biz_type }) => biz_type === category);
    if (!found) throw new Error(`MCP URL not found for category: ${category}`);
    return found.url;
  }
}

function computeSignature(secret: string, botId: string, time: string, nonce: string): string {
  return createHash('sha256').update(`${secret}${botId}${time}${nonce}`).digest('hex');
}
