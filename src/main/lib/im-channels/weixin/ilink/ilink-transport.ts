import { randomBytes } from 'node:crypto';
import type * as z from 'zod';
import { sendWithThrottling } from '#main/lib/app-connectors/worker-kit/retry-after.ts';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import type { CategoryLogger } from '#shared/logger.ts';

export interface IlinkDeps {
  fetch: typeof globalThis.fetch;
  appVersion: string;
  log: CategoryLogger;
}

interface ApiCall {
  baseUrl: string;
  token: string;
  endpoint: string;
  body: Record<string, unknown>;
  timeoutMs: number;
  /** Names the operation in logs and errors. */
  label: string;
  abortSignal?: AbortSignal;
}

const maxResponseBytes = 16 * 1024 * 1024;

/** Sends the requests of the client, with the headers that the service expects. */
export class IlinkTransport {
  readonly #deps: IlinkDeps;

  constructor(deps: IlinkDeps) {
    this.#deps = deps;
  }

  buildBaseInfo(): Record<string, unknown> {
    return { channel_version: this.#deps.appVersion };
  }

  buildCommonHeaders(): Record<string, string> {
    return {
      'iLink-App-Id': 'bot',
      'iLink-App-ClientVersion': String(encodeVersion(this.#deps.appVersion)),
    };
  }

  buildHeaders(token: string): Record<string, string> {
    const trimmed = token.trim();
    const headers: Record<string, string> = {
      'Content-Type': 'application/json',
      AuthorizationType: 'ilink_bot_token',
      'X-WECHAT-UIN': randomWechatUin(),
      ...this.buildCommonHeaders(),
    };
    const shown = trimmed ? { ...headers, Authorization: 'Bearer ***' } : headers;
    this.#deps.log.debug('Request headers', shown);
    return trimmed ? { ...headers, Authorization: `Bearer ${trimmed}` } : headers;
  }

  /** Throws an "AbortError" or "TimeoutError" if the wait is cut short. */
  async apiFetch(call: ApiCall): Promise<string> {
    const { baseUrl, token, endpoint, body, timeoutMs, label, abortSignal } = call;
    const timeout = AbortSignal.timeout(timeoutMs);
    const signal = abortSignal ? AbortSignal.any([timeout, abortSignal]) : timeout;
    try {
      const send = () =>
        this.#deps.fetch(resolveEndpoint(baseUrl, endpoint), {
          method: 'POST',
          headers: this.buildHeaders(token),
          body: JSON.stringify(body),
          signal,
        });
      const response = await sendWithThrottling(send, false, { log: this.#deps.log, signal });
      const text = await readText(response);
      if (response.ok) return text;
      throw new Error(`${label}: HTTP ${response.status} ${response.statusText}`);
    } catch (error) {
      // The reason of an abort can be any value, so it is replaced by the error that callers look for.
      if (abortSignal?.aborted) throw new DOMException(`${label} was aborted`, 'AbortError');
      if (timeout.aborted) throw new DOMException(`${label} timed out`, 'TimeoutError');
      throw error;
    }
  }
}

function randomWechatUin(): string {
  return Buffer.from(String(randomBytes(4).readUInt32BE())).toString('base64');
}

export function resolveEndpoint(baseUrl: string, endpoint: string): URL {
  return new URL(endpoint, baseUrl.endsWith('/') ? baseUrl : `${baseUrl}/`);
}

export async function readText(response: Response): Promise<string> {
  return Buffer.from(await readBoundedBody(response, maxResponseBytes)).toString('utf8');
}

export function parseAnswer<Schema extends z.ZodType>(
  schema: Schema,
  text: string,
): z.infer<Schema> {
  return schema.parse(text.trim() ? JSON.parse(quoteMessageIds(text)) : {});
}

/** Message ids are larger than a number can hold exactly. Texts cannot match, because their quotes are escaped. */
export function quoteMessageIds(json: string): string {
  return json.replace(/"message_id"\s*:\s*(\d+)/g, '"message_id":"$1"');
}

/** The service takes versions as one number with a byte for each part. */
function encodeVersion(version: string): number {
  const [major = 0, minor = 0, patch = 0] = version.split('.').map((part) => parseInt(part) || 0);
  return ((major & 0xff) << 16) | ((minor & 0xff) << 8) | (patch & 0xff);
}
