import { mkdir, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import * as oauth from 'oauth4webapi';
import * as z from 'zod';
import {
  type IdentityEncryptionProvider,
  identitySafeStorage,
} from '#main/auth/credential/identity-safe-storage.ts';
import { openLoopbackCallback } from '#main/auth/sign-in/loopback-callback.ts';
import { renderResultPage } from '#main/auth/sign-in/result-page.ts';
import { getLanguage, t } from '#main/lib/desktop/language.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { linkedAbort } from '#shared/async/abort.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { SignInStep } from '../../service-tools/sign-in.ts';
import { kpwSiteStrategy } from '../site/kpw-site.ts';
import { captureKpwLocalOperation, type KpwLocalOperation } from '../site/local-operation.ts';

const recordSchema = z.object({
  version: z.literal(1),
  site: z.string(),
  mcpOrigin: z.string(),
  owner: z.string(),
  clientId: z.string().min(1),
  accessToken: z.string().min(1),
  refreshToken: z.string().min(1),
  expiresAt: z.number(),
  userName: z.string().optional(),
  orgName: z.string().optional(),
});

type KpwOAuthRecord = z.infer<typeof recordSchema>;

interface Deps {
  fetch: typeof fetch;
  encryption: Pick<IdentityEncryptionProvider, 'encryptString' | 'decryptString'>;
  now: () => number;
}

const requestTimeoutMs = 30_000;
const revocationTimeoutMs = 5000;
const signInTimeoutMs = 10 * 60_000;
/** A token is replaced this long before it expires, so that it outlives the start of a command. */
const refreshMarginMs = 60_000;
/** Commands that run at the same time share a refresh, because the service accepts each refresh token once. */
const refreshes = new SingleFlight<string, KpwOAuthRecord>();

/**
 * Returns the sign-in that the application keeps for the tool, for the current identity and the current international
 * site. It stops working when either changes, or when `isAllowed` returns false.
 */
export function captureInternationalKpwAuth(
  isAllowed: () => boolean = () => true,
  deps: Partial<Deps> = {},
): InternationalKpwAuth {
  return new InternationalKpwAuth(captureKpwLocalOperation(), isAllowed, {
    fetch: getNetworkRuntime().getFetch(),
    encryption: identitySafeStorage,
    now: Date.now,
    ...deps,
  });
}

export class InternationalKpwAuth {
  readonly #operation: KpwLocalOperation;
  readonly #isAllowed: () => boolean;
  readonly #deps: Deps;
  readonly #file: string;
  readonly #binding: Pick<KpwOAuthRecord, 'site' | 'mcpOrigin' | 'owner'>;
  readonly #loginOrigin: string;

  constructor(operation: KpwLocalOperation, isAllowed: () => boolean, deps: Deps) {
    const { site, endpoints } = kpwSiteStrategy.resolve();
    const { mcpOrigin, loginOrigin } = endpoints();
    this.#operation = operation;
    this.#isAllowed = isAllowed;
    this.#deps = deps;
    this.#loginOrigin = loginOrigin;
    this.#binding = { site, mcpOrigin, owner: operation.scope?.identityKey ?? '' };
    this.#file = path.join(operation.env.KPW_CONFIG_DIR!, 'host-account');
  }

  /** Throws once the identity or the site has changed, or the caller may not go on. */
  assertCurrent(): void {
    this.#operation.assertCurrent();
    if (!this.#isAllowed()) throw new Error(t('kpw.accountChanged'));
  }

  /** Does the same, but waits first while the identity's authorisation is renewed. */
  async waitUntilCurrent(signal?: AbortSignal): Promise<void> {
    await this.#operation.waitUntilCurrent(signal);
    this.assertCurrent();
  }

  /** Returns a token for the next command. Throws if the user has to sign in. */
  async accessToken(signal?: AbortSignal): Promise<string> {
    const record = await this.#read();
    if (!record) throw new Error(t('cliTools.signInInSettings'));
    if (record.expiresAt - refreshMarginMs > this.#deps.now()) return record.accessToken;
    const refreshed = await refreshes.run(this.#file, () => this.#refresh(record));
    signal?.throwIfAborted();
    this.assertCurrent();
    return refreshed.accessToken;
  }

  /** Makes the next command get another token than this one. */
  async rejectAccessToken(token: string): Promise<void> {
    const record = await this.#read();
    if (record?.accessToken === token) await this.#write({ ...record, expiresAt: 0 });
  }

  async status(): Promise<{ authenticated: boolean; userName?: string; orgName?: string }> {
    const record = await this.#read();
    if (!record) return { authenticated: false };
    const { userName, orgName } = record;
    return { authenticated: true, userName, orgName };
  }

  /** Signs the user in, who opens the page that is presented. */
  async signIn(present: (step: SignInStep) => void, outer: AbortSignal): Promise<void> {
    const loopback = await openLoopbackCallback('/kpw');
    const { signal, abort } = linkedAbort(outer);
    const expire = (): void => abort(new Error(t('cliTools.signInExpired')));
    const timer = setTimeout(expire, signInTimeoutMs);
    try {
      const { redirectUri } = loopback;
      const client = { redirectUris: [redirectUri] };
      const registration = await this.#post('/oauth2/register', client, signal);
      const clientId = isRecord(registration) ? registration.clientId : undefined;
      if (typeof clientId !== 'string' || !clientId) throw new Error('KPW_AUTH_INVALID_RESPONSE');
      const state = oauth.generateRandomState();
      const codeVerifier = oauth.generateRandomCodeVerifier();
      const url = new URL('/oauth2/auth', this.#loginOrigin);
      url.search = new URLSearchParams({
        response_type: 'code',
        client_id: clientId,
        redirect_uri: redirectUri,
        state,
        code_challenge: await oauth.calculatePKCECodeChallenge(codeVerifier),
        code_challenge_method: 'S256',
      }).toString();
      const answer = loopback.receive(state, signal);
      present({ url: url.href, expiresAt: this.#deps.now() + signInTimeoutMs });
      const callback = await answer;
      try {
        const code = callback.url.searchParams.get('code');
        if (!code) throw new Error(t('kpw.signInFailed'));
        const grant = {
          grantType: 'authorization_code',
          clientId,
          code,
          codeVerifier,
          redirectUri,
        };
        const token = await this.#post('/oauth2/token', grant, signal);
        await this.#write(this.#toRecord(token, { clientId }));
        callback.respond(renderResultPage(getLanguage()));
      } catch (error) {
        callback.respond(renderResultPage(getLanguage(), { error }));
        throw error;
      }
    } finally {
      clearTimeout(timer);
      loopback.close();
    }
  }

  /** Forgets the sign-in, and asks the service to do so too. */
  async logout(signal?: AbortSignal): Promise<void> {
    this.assertCurrent();
    await this.captureLogout()(signal);
  }

  /** Returns a function that signs this identity out, even after it has left. */
  captureLogout(): (signal?: AbortSignal) => Promise<void> {
    return async (signal) => {
      const record = await this.#readFile().catch(() => undefined);
      await rm(this.#file, { force: true });
      if (record) await this.#revoke(record, signal);
    };
  }

  async #refresh(known: KpwOAuthRecord): Promise<KpwOAuthRecord> {
    // Another command may have refreshed it since.
    const record = (await this.#read()) ?? known;
    if (record.accessToken !== known.accessToken) return record;
    const { clientId, refreshToken } = record;
    try {
      const grant = { grantType: 'refresh_token', clientId, refreshToken };
      const refreshed = this.#toRecord(await this.#post('/oauth2/token', grant), record);
      const current = await this.#read();
      // The user may have signed out meanwhile, and in again.
      if (current?.refreshToken !== refreshToken) throw new Error('KPW_AUTH_TOKEN_REJECTED');
      await this.#write(refreshed);
      return refreshed;
    } catch (error) {
      const isRefused = /^KPW_AUTH_(?:TOKEN_REJECTED|HTTP_40[01])$/.test(errorMessage(error));
      if (!isRefused) throw error;
      const current = await this.#read();
      if (current && current.refreshToken !== refreshToken) return current;
      await rm(this.#file, { force: true });
      throw new Error(t('cliTools.signInInSettings'), { cause: error });
    }
  }

  #toRecord(
    token: unknown,
    previous: Pick<KpwOAuthRecord, 'clientId'> & Partial<KpwOAuthRecord>,
  ): KpwOAuthRecord {
    const fields = isRecord(token) ? token : {};
    const { accessToken, expiresIn, userName, corpName, errorCode: code, errorMsg } = fields;
    const isValid = typeof accessToken === 'string' && accessToken !== '';
    const lifetime = typeof expiresIn === 'number' && Number.isFinite(expiresIn) ? expiresIn : 0;
    if (code || errorMsg || !isValid || lifetime <= 0) {
      throw new Error('KPW_AUTH_TOKEN_REJECTED');
    }
    const refreshToken = fields.refreshToken || previous.refreshToken;
    if (typeof refreshToken !== 'string') throw new Error('KPW_AUTH_INVALID_RESPONSE');
    return {
      version: 1,
      ...this.#binding,
      clientId: previous.clientId,
      accessToken,
      refreshToken,
      expiresAt: this.#deps.now() + lifetime * 1000,
      userName: typeof userName === 'string' ? userName : previous.userName,
      orgName: typeof corpName === 'string' ? corpName : previous.orgName,
    };
  }

  async #revoke({ clientId, accessToken }: KpwOAuthRecord, signal?: AbortSignal): Promise<void> {
    const timeout = AbortSignal.timeout(revocationTimeoutMs);
    await this.#deps
      .fetch(`${this.#binding.mcpOrigin}/oauth2/revokeToken`, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify({ clientId, accessToken }),
        redirect: 'error',
        credentials: 'omit',
        signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
      })
      // The token expires by itself.
      .catch(() => {});
  }

  async #post(servicePath: string, body: object, signal?: AbortSignal): Promise<unknown> {
    const check = (): void => {
      signal?.throwIfAborted();
      this.assertCurrent();
    };
    check();
    const timeout = AbortSignal.timeout(requestTimeoutMs);
    let response: Response;
    try {
      response = await this.#deps.fetch(`${this.#binding.mcpOrigin}${servicePath}`, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify(body),
        redirect: 'error',
        credentials: 'omit',
        signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
      });
    } catch (cause) {
      check();
      throw new Error('KPW_AUTH_NETWORK_ERROR', { cause });
    }
    check();
    if (!response.ok) throw new Error(`KPW_AUTH_HTTP_${response.status}`);
    const answer: unknown = await response.json().catch(() => {
      throw new Error('KPW_AUTH_INVALID_RESPONSE');
    });
    check();
    return answer;
  }

  async #read(): Promise<KpwOAuthRecord | undefined> {
    this.assertCurrent();
    const record = await this.#readFile();
    this.assertCurrent();
    return record;
  }

  async #readFile(): Promise<KpwOAuthRecord | undefined> {
    try {
      const text = this.#deps.encryption.decryptString(await readFile(this.#file));
      const { data } = recordSchema.safeParse(JSON.parse(text));
      const { site, mcpOrigin, owner } = this.#binding;
      const isOwn = data?.site === site && data.mcpOrigin === mcpOrigin && data.owner === owner;
      return isOwn ? data : undefined;
    } catch (cause) {
      if (errorCode(cause) === 'ENOENT') return undefined;
      throw new Error('KPW_AUTH_STORAGE_UNREADABLE', { cause });
    }
  }

  async #write(record: KpwOAuthRecord): Promise<void> {
    this.assertCurrent();
    await mkdir(path.dirname(this.#file), { recursive: true, mode: 0o700 });
    await writeFileAtomic(this.#file, this.#deps.encryption.encryptString(JSON.stringify(record)));
  }
}
