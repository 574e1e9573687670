import * as z from 'zod';
import { isUnauthorized } from '#main/auth/api/api-http-error.ts';
import { sendWithTokenRecovery, type TokenSource } from '#main/auth/api/api-session.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { delay } from '#shared/async/abort.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import {
  assertOk,
  isSecureUrl,
  readJsonAnswer,
  readServerEventBatches,
  retryDelay,
} from '../transport.ts';
import type { ConfigServiceParams } from './service-params.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    remoteConfig: 'REMOTE_CONFIG_FETCH_FAILED';
  }
}

export const configValuesSchema = z.object({
  namespaces: z.record(
    z.string(),
    z.record(z.string(), z.object({ value: z.unknown().optional() })),
  ),
});

export type ConfigValues = z.infer<typeof configValuesSchema>;

interface ConfigClientOptions extends ConfigServiceParams {
  getAuthToken: () => Promise<string>;
  /** Without it, a rejected token fails the request. */
  tokens?: Pick<TokenSource, 'recoverAccessTokenFromUnauthorized'>;
  clientType: string;
  clientVersion: string;
  namespaces: readonly string[];
  /** Without keys, the namespaces are fetched whole. */
  keys?: readonly string[];
  sse: { enabled: boolean };
  /** The values of an earlier run, which apply until the service answers. */
  cached?: ConfigValues;
  fetch: NetworkFetch;
}

/** A fetch of the remote configuration service failed. */
export class ConfigFetchError extends CodedError {
  /** True if there was no token that the service accepts. */
  readonly isAuthPending: boolean;

  constructor(cause: unknown) {
    super('REMOTE_CONFIG_FETCH_FAILED', { message: errorMessage(cause), cause });
    this.isAuthPending = isUnauthorized(cause);
  }
}

const fetchTimeoutMs = 15_000;
const longestRetryDelayMs = 60_000;
const retryDelaysMs = [1000, 2000, 5000, 15_000, longestRetryDelayMs];

/** Reads values from the remote configuration service. A failed fetch leaves the last good values in place. */
export class ConfigClient {
  readonly #options: ConfigClientOptions;
  readonly #namespaces: Set<string>;
  readonly #stopped = new AbortController();
  /** Fetches run in order, so that a slow answer never replaces a newer one. */
  readonly #fetches = new KeyedMutex();
  readonly #fetched = new Emitter<ConfigValues>();
  readonly #failed = new Emitter<ConfigFetchError>();
  #values: ConfigValues;
  #confirmed: ReadonlySet<string> = new Set();
  #failures = 0;
  #running: Promise<void> | undefined;

  readonly onFetched = this.#fetched.on;
  readonly onFetchError = this.#failed.on;

  constructor(options: ConfigClientOptions) {
    this.#options = options;
    this.#namespaces = new Set(options.namespaces);
    this.#values = options.cached ?? { namespaces: {} };
  }

  /** Keeps the values up to date until the client is stopped. */
  start(): void {
    this.#running ??= this.#run();
  }

  async stop(): Promise<void> {
    this.#stopped.abort();
    await this.#running;
  }

  /** Returns whether the service itself has answered for the namespace. */
  isConfirmed(namespace: string): boolean {
    return this.#confirmed.has(namespace);
  }

  getValue(namespace: string, key: string): unknown {
    return this.getNamespaceConfigs(namespace)[key]?.value;
  }

  getNamespaceConfigs(namespace: string): ConfigValues['namespaces'][string] {
    return this.#values.namespaces[namespace] ?? {};
  }

  /** Adds a namespace and fetches it in the background. */
  watch(namespace: string): void {
    if (this.#namespaces.has(namespace)) return;
    this.#namespaces.add(namespace);
    // The listeners learn of a failure.
    this.refreshOrThrow().catch(() => {});
  }

  /** Fetches the values. Throws a `ConfigFetchError` if that fails. */
  refreshOrThrow(): Promise<void> {
    return this.#fetches.run('', async () => {
      const { signal } = this.#stopped;
      const namespaces = new Set(this.#namespaces);
      try {
        const read = (limit: AbortSignal) => this.#fetchValues(namespaces, limit);
        this.#values = await withDeadline(fetchTimeoutMs, read, { signal, what: 'Configuration' });
      } catch (cause) {
        const error = new ConfigFetchError(cause);
        if (!signal.aborted) this.#failed.emit(error);
        throw error;
      }
      this.#confirmed = namespaces;
      this.#fetched.emit(this.#values);
    });
  }

  async #run(): Promise<void> {
    const { signal } = this.#stopped;
    while (!signal.aborted) {
      const startedAt = performance.now();
      // A failed fetch has been reported to the listeners, and a lost stream only delays the next change.
      await this.#follow().catch(() => {});
      // Some proxies accept the stream and cut it at once, which must not count as a success.
      if (performance.now() - startedAt >= longestRetryDelayMs) this.#failures = 0;
      this.#failures += 1;
      const wait = retryDelay(retryDelaysMs, this.#failures) ?? longestRetryDelayMs;
      await delay(wait, signal).catch(() => {});
    }
  }

  /** Fetches the values, and again after each announced change until the stream ends. */
  async #follow(): Promise<void> {
    await this.refreshOrThrow();
    if (!this.#options.sse.enabled) return;
    const changes = await this.#request('changes', [], this.#stopped.signal);
    try {
      // A change may have happened before the stream was open.
      await this.refreshOrThrow();
    } catch (error) {
      await changes.body?.cancel();
      throw error;
    }
    for await (const _changes of readServerEventBatches(changes)) await this.refreshOrThrow();
  }

  async #fetchValues(namespaces: Set<string>, signal: AbortSignal): Promise<ConfigValues> {
    const query = [
      ...Array.from(namespaces, (namespace): [string, string] => ['namespace', namespace]),
      ...(this.#options.keys ?? []).map((key): [string, string] => ['key', key]),
    ];
    const response = await this.#request('values', query, signal);
    return configValuesSchema.parse(await readJsonAnswer(response));
  }

  async #request(name: string, query: [string, string][], signal: AbortSignal): Promise<Response> {
    const { baseUrl, env = 'production', clientType, clientVersion, ...options } = this.#options;
    const url = new URL(`${baseUrl.replace(/(?<!\/)\/+$/, '')}/config/v1/${name}`);
    if (!isSecureUrl(url)) throw new Error('The configuration service must use HTTPS');
    const client = Object.entries({ env, clientType, clientVersion });
    url.search = new URLSearchParams([...query, ...client]).toString();
    const send = (token: string) =>
      options.fetch(url, {
        headers: { Authorization: `Bearer ${token}` },
        signal,
        dovriBodyIdleTimeoutMs: 0,
      });

    const token = await options.getAuthToken();
    const { tokens } = options;
    const response = await (tokens ? sendWithTokenRecovery(tokens, token, send) : send(token));
    await assertOk(response);
    return response;
  }
}
