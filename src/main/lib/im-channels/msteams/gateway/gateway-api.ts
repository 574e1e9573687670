import * as z from 'zod';
import { sendWithRenewal } from '#main/auth/api/api-session.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { extractNetworkCause } from '../../framework/platform-adapter/network-cause.ts';

const sessionSchema = z.object({ gatewaySessionToken: z.string().min(1) });
const unbindSchema = z.object({ ok: z.boolean(), removed: z.boolean() });
const mediaSchema = z.object({ mediaToken: z.string().min(1) });
const quotedBodyLength = 200;

export interface UnbindRequest {
  aadObjectId: string;
  botAppId: string;
  tenantId: string;
  instanceId: string;
}

interface Deps {
  /** Without a slash at its end. */
  baseUrl: string;
  instanceId: string;
  /** Returns the token of the signed-in account. */
  getAccountToken: (forceRefresh?: boolean) => Promise<string>;
  fetch: typeof globalThis.fetch;
  log: CategoryLogger;
}

interface Call {
  method: string;
  path: string;
  token: string;
  timeoutMs: number;
  body?: unknown;
}

/** The HTTP side of the service that receives a Teams bot's messages and forwards them to this computer. */
export class TeamsGatewayApi {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get baseUrl(): string {
    return this.#deps.baseUrl;
  }

  /** Returns undefined if the gateway answers at all, and otherwise why it does not. */
  async checkTeamsGatewayReachable(logger: CategoryLogger): Promise<string | undefined> {
    const { baseUrl, fetch } = this.#deps;
    const url = `${baseUrl}/health`;
    try {
      const { status } = await fetch(url, { signal: AbortSignal.timeout(5000) });
      logger.info('Teams gateway reachable', { status, url });
      return undefined;
    } catch (error) {
      const { cause } = error as { cause?: unknown };
      return `url=${baseUrl}, error=${errorMessage(error)}, cause=${extractNetworkCause(cause)}`;
    }
  }

  /** Returns the token with which this computer connects. */
  async openSession(): Promise<string> {
    const { getAccountToken, instanceId } = this.#deps;
    const open = (token: string) =>
      this.#call({
        method: 'POST',
        path: '/v1/session',
        token,
        timeoutMs: 10_000,
        body: { instanceId },
      });
    const renew = () => getAccountToken(true);
    const response = await sendWithRenewal(await getAccountToken(), open, renew);
    if (response.status === 501) throw new CodedError('TEAMS_GATEWAY_UNAVAILABLE');
    if (!response.ok) throw await describeFailure('session', response);
    return sessionSchema.parse(await response.json()).gatewaySessionToken;
  }

  /** Makes the gateway forget which computer a person writes to. */
  async unbindFromTeamsGateway(body: UnbindRequest): Promise<{ ok: boolean; removed: boolean }> {
    const token = await this.openSession();
    const response = await this.#call({
      method: 'POST',
      path: '/v1/pairing/unbind',
      token,
      timeoutMs: 10_000,
      body,
    });
    if (response.status === 409) {
      const message = 'Unbind conflict: binding belongs to another instance';
      throw new CodedError('TEAMS_BINDING_CONFLICT', { message });
    }
    if (!response.ok) throw await describeFailure('unbind', response);
    const { data } = unbindSchema.safeParse(parseJson(await response.text()));
    if (data) return data;
    throw new CodedError('TEAMS_GATEWAY_FAILED', { message: 'Gateway unbind response malformed' });
  }

  /** Makes the gateway forget a bot. Returns its answer. */
  async cleanupTeamsConfigFromGateway(body: unknown, token: string): Promise<unknown> {
    const response = await this.#call({
      method: 'POST',
      path: '/v1/pairing/cleanup-config',
      token,
      timeoutMs: 30_000,
      body,
    });
    if (!response.ok) throw await describeFailure('cleanup-config', response);
    return response.json();
  }

  /** Ends the session. Never throws, because the gateway also ends it by itself. */
  async unregisterFromTeamsGateway(instanceId: string, token: string): Promise<void> {
    const body = { instanceId };
    await this.#call({
      method: 'DELETE',
      path: '/v1/session',
      token,
      timeoutMs: 5000,
      body,
    }).catch(() => undefined);
  }

  /** Stores a file that is too large for the connection, and returns the token that stands for it. */
  async uploadMedia(content: Blob, token: string): Promise<string> {
    const { baseUrl, fetch } = this.#deps;
    const response = await fetch(`${baseUrl}/v1/media`, {
      method: 'POST',
      headers: {
        authorization: `Bearer ${token}`,
        'content-type': content.type || 'application/octet-stream',
      },
      body: content,
    });
    if (!response.ok) throw await describeFailure('media', response);
    return mediaSchema.parse(await response.json()).mediaToken;
  }

  #call({ method, path, token, timeoutMs, body }: Call): Promise<Response> {
    const { baseUrl, fetch } = this.#deps;
    return fetch(baseUrl + path, {
      method,
      headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
      body: JSON.stringify(body),
      signal: AbortSignal.timeout(timeoutMs),
      // A redirect would take the token to another server.
      redirect: 'error',
    });
  }
}

async function describeFailure(operation: string, response: Response): Promise<CodedError> {
  const { status, statusText } = response;
  const body = (await response.text()).slice(0, quotedBodyLength);
  const message = `Gateway ${operation} failed: ${status} ${statusText}${body && ` - ${body}`}`;
  return new CodedError('TEAMS_GATEWAY_FAILED', { message });
}
