import { sendWithRenewal } from '#main/auth/api/api-session.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { CodedError } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { extractNetworkCause } from '../../framework/platform-adapter/network-cause.ts';
import {
  type GatewaySession,
  sessionSchema,
  type StaffIdentityEligibility,
  tokenSchema,
} from './gateway-records.ts';

interface Deps {
  /** Returns the gateway's address, unless the deployment has none. */
  findBaseUrl: () => string | undefined;
  /** Returns the token of the signed-in account, if there is one. */
  getAccountToken: () => Promise<string | null>;
  /** Sends a request with the account's token, and again with a new one if the gateway rejects it. */
  requestWithAccessTokenRefresh: (
    accessToken: string,
    send: (accessToken: string) => Promise<Response>,
  ) => Promise<Response>;
  getMachineId: () => string;
  getOsName: () => string;
  fetch: typeof globalThis.fetch;
  log: CategoryLogger;
}

const refreshMarginMs = 60_000;
const requestTimeoutMs = 10_000;
const defaultTokenLifetimeSeconds = 7200;

/**
 * The service that lends this computer the organisation's shared robot. It knows the computer by its machine id and the
 * employee by the signed-in account.
 */
export class DorpaGateway {
  readonly #deps: Deps;
  readonly #refreshes = new SingleFlight<number, GatewaySession>();
  #session?: GatewaySession;
  #token?: { value: string; expiresAt: number };
  /** Changes when everything is forgotten, so that an answer to an earlier request is not kept. */
  #generation = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Whether the deployment has a gateway. */
  get isAvailable(): boolean {
    return this.#deps.findBaseUrl() !== undefined;
  }

  /** Throws `DORPA_GATEWAY_UNAVAILABLE` if the deployment has no gateway. */
  get baseUrl(): string {
    const address = this.#deps.findBaseUrl();
    if (!address) throw new CodedError('DORPA_GATEWAY_UNAVAILABLE');
    return address;
  }

  async ensureGatewaySession(): Promise<GatewaySession> {
    const session = this.#session;
    if (session && isFresh(session.expiresAt)) return session;
    return this.#refreshes.run(this.#generation, () => this.#bind());
  }

  /** Sends a request with the session's token, and once more in a new session if the gateway rejects the first. */
  async sendInSession<Received extends { status: number }>(
    send: (sessionToken: string) => Promise<Received>,
  ): Promise<Received> {
    const generation = this.#generation;
    const { gatewaySessionToken } = await this.ensureGatewaySession();
    return sendWithRenewal(gatewaySessionToken, send, async () => {
      if (generation !== this.#generation) return undefined;
      // The gateway no longer knows the session.
      this.forget();
      return (await this.ensureGatewaySession()).gatewaySessionToken;
    });
  }

  /** Returns the shared robot's token for the Tamblo platform. */
  async getAccessToken(): Promise<string> {
    if (this.#token && isFresh(this.#token.expiresAt)) return this.#token.value;
    let generation = this.#generation;
    const response = await this.sendInSession((sessionToken) => {
      generation = this.#generation;
      return this.#send('POST', '/v1/tamblo/access-token', sessionToken);
    });
    if (!response.ok) {
      const reason = `${response.status} ${response.statusText}`;
      throw new Error(`Failed to get dorpa access token from gateway: ${reason}`);
    }
    const answer = tokenSchema.parse(await response.json());
    const { accessToken, expireIn, expiresIn } = answer;
    if (!accessToken) throw new Error('Dorpa gateway returned an empty Tamblo access token');
    const lifetime = expireIn ?? expiresIn ?? defaultTokenLifetimeSeconds;
    if (generation === this.#generation) {
      this.#token = { value: accessToken, expiresAt: Date.now() + lifetime * 1000 };
    }
    this.#deps.log.info('Dorpa access token refreshed from gateway');
    return accessToken;
  }

  /** Ends the robot's connection to this computer. Never throws. */
  async unbindFromGateway(): Promise<void> {
    const session = this.#session;
    try {
      if (!session) return;
      const { status, ok } = await this.#send('DELETE', '/v1/bind', session.gatewaySessionToken);
      if (!ok && status !== 401 && status !== 403) {
        this.#deps.log.warn('Failed to remove dorpa gateway binding', { status });
      }
    } catch (error) {
      const cause = extractNetworkCause(error);
      this.#deps.log.warn('Failed to remove dorpa gateway binding', { cause });
    } finally {
      this.forget();
    }
  }

  /** Empties the caches, because the gateway has ended the session or its identity has left. */
  forget(): void {
    this.#generation++;
    this.#session = undefined;
    this.#token = undefined;
  }

  /** Only a clear refusal makes an account ineligible. */
  async checkStaffIdentityEligibility(): Promise<StaffIdentityEligibility> {
    const { getAccountToken, requestWithAccessTokenRefresh, getMachineId, log } = this.#deps;
    const token = await getAccountToken().catch(() => null);
    if (!token) return { eligible: false, reason: 'auth-required' };
    try {
      const body = { machineId: getMachineId() };
      const response = await requestWithAccessTokenRefresh(token, (accountToken) =>
        this.#send('POST', '/v1/bind/status', accountToken, body),
      );
      if (response.status === 422) {
        const answer = (await response.text()).slice(0, 200);
        log.info('Dorpa staff identity missing, channel ineligible', { answer });
        return { eligible: false, reason: 'staff-identity-missing' };
      }
      if (!response.ok) {
        const { status } = response;
        log.warn('Dorpa eligibility check answered unexpectedly, fail-open', { status });
      }
    } catch (error) {
      const cause = extractNetworkCause(error);
      log.warn('Dorpa eligibility check failed, fail-open', { cause });
    }
    return { eligible: true };
  }

  async #bind(): Promise<GatewaySession> {
    const { getAccountToken, requestWithAccessTokenRefresh, getMachineId, getOsName } = this.#deps;
    const generation = this.#generation;
    const token = await getAccountToken();
    if (!token) {
      throw new Error(
        'DORPA_AUTH_REQUIRED:Dorpa requires user login to refresh the gateway session',
      );
    }
    const body = { machineId: getMachineId(), os: getOsName() };
    const response = await requestWithAccessTokenRefresh(token, (accountToken) =>
      this.#send('POST', '/v1/bind', accountToken, body),
    );
    if (!response.ok) throw new Error(`Dorpa gateway refused the binding: ${response.status}`);
    const answer = sessionSchema.parse(await response.json());
    const { sessionToken: gatewaySessionToken, expiresAt, robotCode } = answer;
    const session = { gatewaySessionToken, expiresAt, robotCode };
    if (generation === this.#generation) this.#session = session;
    return session;
  }

  #send(method: string, path: string, token: string, body?: object): Promise<Response> {
    return this.#deps.fetch(this.baseUrl + path, {
      method,
      headers: {
        Authorization: `Bearer ${token}`,
        ...(body && { 'Content-Type': 'application/json' }),
      },
      body: body && JSON.stringify(body),
      redirect: 'error',
      signal: AbortSignal.timeout(requestTimeoutMs),
    });
  }
}

function isFresh(expiresAt: number): boolean {
  return expiresAt - Date.now() > refreshMarginMs;
}
