import * as z from 'zod';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface Deps {
  /** Returns the service's addresses, as far as they are configured. */
  endpoints: () => { generate?: string; query?: string };
  /** Returns the service's code for this computer's system. */
  getPlatCode: () => string;
  fetch: NetworkFetch;
  log: CategoryLogger;
}

type BotResult = { status: 'success'; botId: string; secret: string } | { status: 'pending' };

const requestTimeoutMs = 10_000;
const jsonTypes = ['application/json', 'text/json'];
const generatedSchema = z.object({
  data: z.object({ scode: z.string().min(1), auth_url: z.string().min(1) }),
});
const queriedSchema = z.object({
  data: z.object({
    status: z.string(),
    bot_info: z
      .object({ botid: z.string().min(1), secret: z.string().min(1) })
      .optional()
      .catch(undefined),
  }),
});

/** Lets the user's administrator create a WeCom bot by scanning a code. */
export class WecomBotCreation {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async generateWecomBotQRCode(): Promise<{ scode: string; authUrl: string }> {
    const prefix = 'QR code generation failed';
    const { endpoints, getPlatCode, log } = this.#deps;
    const query = { source: 'devizovev', plat: getPlatCode() };
    const body = await this.#read(endpoints().generate, query, prefix);
    const { data } = generatedSchema.safeParse(body);
    if (data) return { scode: data.data.scode, authUrl: data.data.auth_url };
    // The body may hold the code with which anybody could fetch the bot's secret.
    log.warn(`${prefix}: unexpected response format`, { fields: Object.keys(Object(body)) });
    throw new Error(`${prefix}: unexpected response format`);
  }

  async pollWecomBotQRResult(scode: string): Promise<BotResult> {
    const prefix = 'QR poll failed';
    const body = await this.#read(this.#deps.endpoints().query, { scode }, prefix);
    const { data } = queriedSchema.safeParse(body);
    if (!data) throw new Error(`${prefix}: unexpected response format`);
    const { status, bot_info: bot } = data.data;
    if (status !== 'success') return { status: 'pending' };
    if (!bot) throw new Error('QR scan succeeded but missing bot info');
    return { status, botId: bot.botid, secret: bot.secret };
  }

  /** The service's gateway answers with a web page, and a status of 200, while the service is down. */
  assertJsonContentType(response: Response, prefix: string): void {
    const contentType = response.headers.get('content-type') ?? '';
    if (jsonTypes.some((type) => contentType.includes(type))) return;
    const { status } = response;
    this.#deps.log.warn(`${prefix}: non-JSON content-type`, { status, contentType });
    throw new Error(
      `${prefix}: expected JSON response but got content-type "${contentType}" (HTTP ${status}). The upstream service may be temporarily unavailable.`,
    );
  }

  async #read(
    endpoint: string | undefined,
    query: Record<string, string>,
    prefix: string,
  ): Promise<unknown> {
    if (!endpoint) throw new Error(`${prefix}: the WeCom bot service is not configured`);
    const url = new URL(endpoint);
    for (const [key, value] of Object.entries(query)) url.searchParams.set(key, value);
    const signal = AbortSignal.timeout(requestTimeoutMs);
    const response = await this.#deps.fetch(url.href, { signal });
    if (!response.ok) {
      const { status, headers } = response;
      const address = url.origin + url.pathname;
      const fields = { status, contentType: headers.get('content-type'), address };
      this.#deps.log.warn(`${prefix}: HTTP error`, fields);
      throw new Error(`${prefix}: HTTP ${status}`);
    }
    this.assertJsonContentType(response, prefix);
    return response.json();
  }
}
