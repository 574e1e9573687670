import type * as z from 'zod';
import { NuvikWorkApiSession, type TokenSource } from '#main/auth/api/api-session.ts';
import {
  codeAndDataEnvelope,
  createServiceClient,
  type ServiceFailure,
  toApiError,
} from '#main/auth/api/service-client.ts';
import type { AuthManager } from '#main/auth/auth-manager.ts';
import type { AuthUser } from '#main/auth/credential/credential.ts';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { assertLocalIdentityScope, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { ErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { PageServiceError } from './errors.ts';

interface Deps {
  accounts: Pick<AuthManager, 'getUser' | 'getIdentityScopeStatus'> & TokenSource;
  /** Returns the base URL of the pages service, which also manages access. It ends in a slash. */
  getBaseUrl: () => string;
  getAppModeId: () => string;
  getClientHeaders: (appModeId: string) => Record<string, string>;
  fetch: (url: URL, init: RequestInit) => Promise<Response>;
  log: CategoryLogger;
}

export interface PublishCredential {
  /** Throws once the user who started the operation is no longer signed in. */
  assertCurrent: () => void;
  page_url: string;
  /** The base URL for managing pages. */
  duxo_url: string;
  identityKey: string;
  /** Separates what is cached for each identity and app mode. */
  ownerKey: string;
  appModeId: string;
}

interface RequestOptions {
  baseUrl?: string;
  body?: unknown;
  signal?: AbortSignal;
}

const requestTimeoutMs = 120_000;

/** Sends requests to the pages service, and lets none of them outlive the identity that started it. */
export class PagesClient {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get appModeId(): string {
    return this.#deps.getAppModeId();
  }

  get user(): AuthUser | undefined {
    return this.#deps.accounts.getUser();
  }

  /** Returns a check to call after every wait. It throws `IDENTITY_SCOPE_STALE` once the user has changed. */
  capturePagesOperation(): () => void {
    const scope = requireChatIdentityScope();
    const fingerprint = this.#readFingerprint();
    return () => {
      assertLocalIdentityScope(scope);
      if (this.#readFingerprint() !== fingerprint) {
        throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
      }
    };
  }

  async getPublishCredential(
    signal?: AbortSignal,
    appModeId = this.appModeId,
  ): Promise<PublishCredential> {
    const assertCurrent = this.capturePagesOperation();
    const token = await this.#deps.accounts.ensureFreshAccessToken({ signal });
    assertCurrent();
    if (!token) throw new PageServiceError('Sign in to use Pages', 401);
    const url = this.#deps.getBaseUrl();
    const identityKey = identityKeyOf(this.user);
    const ownerKey = `${identityKey}:mode:${appModeId}`;
    return { assertCurrent, page_url: url, duxo_url: url, identityKey, ownerKey, appModeId };
  }

  /** Reads `path` as the current user in the current app mode. */
  async request(path: string, options: Omit<RequestOptions, 'body'> = {}): Promise<unknown> {
    const credential = await this.getPublishCredential(options.signal);
    return this.credentialRequest(credential, 'GET', path, options);
  }

  /** Returns the answer's `data`, or its whole body if it has none. Throws `PageServiceError` for a refusal. */
  async credentialRequest(
    credential: PublishCredential,
    method: 'GET' | 'POST' | 'PUT' | 'DELETE',
    path: string,
    { baseUrl = credential.page_url, body, signal }: RequestOptions = {},
  ): Promise<unknown> {
    const { accounts, fetch, getClientHeaders } = this.#deps;
    const { assertCurrent, appModeId } = credential;
    const url = new URL(path, baseUrl);
    const client = createServiceClient({
      baseUrl: url.origin,
      envelope: codeAndDataEnvelope,
      errorCodes: (failure) => this.#createError(failure, path),
      timeoutMs: requestTimeoutMs,
      getClientHeaders: () => getClientHeaders(appModeId),
      createSession: (config) =>
        new NuvikWorkApiSession({
          config,
          fetchImpl: (input, init = {}) => fetch(input as URL, init),
          resolveAuthManager: () => accounts,
        }),
    });
    const request = { method, path: url.pathname + url.search, json: body, signal, assertCurrent };
    return (await client.send(request)).data;
  }

  #createError(failure: ServiceFailure, path: string): Error {
    const { status, code, explanation } = failure;
    if (status === undefined) return toApiError(failure);
    this.#deps.log.warn('Pages API request failed', { path, status, code });
    return new PageServiceError(
      explanation ?? `Pages API request failed (${status})`,
      status,
      typeof code === 'string' && code !== 'ok' ? (code as ErrorCode) : undefined,
    );
  }

  #readFingerprint(): string {
    const { id, isBiz, orgId, teamId } = this.user ?? {};
    const { sessionGeneration, identityVersion } = this.#deps.accounts.getIdentityScopeStatus();
    return JSON.stringify([id, isBiz, orgId, teamId, sessionGeneration, identityVersion]);
  }
}

function identityKeyOf(user: AuthUser | undefined): string {
  const id = user?.id || 'anonymous';
  if (!user?.isBiz) return `${id}:c`;
  return `${id}:biz:${user.orgId ?? 'unknown-org'}:${user.teamId ?? 'unknown-team'}`;
}

export function pagePath(domain: string, suffix = ''): string {
  return `page/${encodeURIComponent(domain)}${suffix}`;
}

/** Returns the validated answer. `what` names it in the error. */
export function parseAnswer<Answer>(
  schema: z.ZodType<Answer>,
  body: unknown,
  what: string,
): Answer {
  const parsed = schema.safeParse(body);
  if (parsed.success) return parsed.data;
  throw new PageServiceError(`Page service returned an invalid ${what}`, 502);
}
