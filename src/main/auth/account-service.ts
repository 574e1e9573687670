import * as z from 'zod';
import type { NuvikWorkApiConfig } from '#main/lib/config/product-api/api-config.ts';
import type { ApiRequest } from '#main/lib/config/product-api/send-request.ts';
import type { BrowserLoginDeployment } from '#shared/profile/deployments.ts';
import { malformed, unwrap } from './account-records/envelope.ts';
import { type ListedIdentity, parseIdentities } from './account-records/identities.ts';
import {
  type AccountDirectory,
  parseAccountDirectory,
} from './account-records/migration-targets.ts';
import { parsePlan, type UserPlan } from './account-records/plan.ts';
import { type NativeUserInfo, readNativeUserInfo } from './account-records/native-user-info.ts';
import { type AccountApiStrategy, resolveAccountApiStrategy } from './api/account-api-strategy.ts';
import { ApiHttpError, ApiResponseError } from './api/api-http-error.ts';
import { NuvikWorkApiSession, type TokenSource } from './api/api-session.ts';
import {
  type ExchangedCredential,
  OAuthSessionExchangeClient,
} from './api/oauth-session-exchange.ts';
import { AuthError, networkFailure } from './auth-error.ts';
import type { AuthData, AuthUser } from './credential/credential.ts';
import type { AuthEndpointContext } from './credential/endpoint-context.ts';

interface AccountServiceDeps {
  deployment: () => BrowserLoginDeployment | undefined;
  /** Returns the paths that replace the built-in ones at an API origin. An empty path replaces nothing. */
  replacementPaths?: (apiOrigin: string) => Partial<AccountApiStrategy> | undefined;
  createConfig: (baseUrl: string) => NuvikWorkApiConfig;
  fetch: typeof globalThis.fetch;
}

export const ACCOUNT_CONTEXT_PATH = '/api/v1/adapter/user/account-context';

const directoryPaths = {
  standard: '/auth/oauth/directory',
  enterprisePremium: '/api/client/biz/v1/directory',
};

export type DirectoryStrategy = keyof typeof directoryPaths;

const accessStatusSchema = z.object({
  access: z.string(),
  org_id: z.string().nullable(),
  team_id: z.string().nullable(),
});

const serverErrorSchema = z.object({ code: z.string() });

const linkedAccountsSchema = z.object({
  third_party_identities: z
    .array(z.object({ provider: z.string(), open_id: z.string() }))
    .optional()
    .catch(undefined),
  detail: z.object({ tamblo_uid: z.string() }).optional().catch(undefined),
});

/** An organisation's decision whether its member may use the product. */
export type BizAccessStatus = z.infer<typeof accessStatusSchema>;

/** The owner of a token, according to the account service. */
export interface Account {
  user: AuthUser;
  /** Only present for members of an organisation. */
  bizAccess?: BizAccessStatus;
}

/** The client of the account service. Every method throws `AuthError`. */
export class AccountService {
  readonly #deps: AccountServiceDeps;

  constructor(deps: AccountServiceDeps) {
    this.#deps = deps;
  }

  async readAccount(
    endpoints: AuthEndpointContext,
    tokens: TokenSource,
    signal?: AbortSignal,
  ): Promise<Account> {
    const api = this.#resolveApi(endpoints);
    const read = (path: string) =>
      this.#request(endpoints, tokens, { method: 'GET', path, signal });
    const user = toUser(readNativeUserInfo(await read(api.userInfoPath)));
    if (!user.isBiz) return { user };
    const bizAccess = accessStatusSchema.safeParse(await read(api.accessStatusPath)).data;
    if (!bizAccess) throw malformed('enterprise access status is invalid');
    return { user, bizAccess };
  }

  /** Changes the user's display name and returns it as the service stored it. */
  async rename(endpoints: AuthEndpointContext, tokens: TokenSource, name: string): Promise<string> {
    const { userInfoPath: path } = this.#resolveApi(endpoints);
    const request = { method: 'PATCH', path, json: { nickname: name } };
    return toUser(readNativeUserInfo(await this.#request(endpoints, tokens, request))).name;
  }

  async readPlan(endpoints: AuthEndpointContext, tokens: TokenSource): Promise<UserPlan | null> {
    const request = { method: 'GET', path: ACCOUNT_CONTEXT_PATH, query: { include: 'plan' } };
    return parsePlan(await this.#request(endpoints, tokens, request));
  }

  /** Lists the user's identities. A session of the account website reads them at its `webOrigin`. */
  async readIdentities(
    endpoints: AuthEndpointContext,
    tokens: TokenSource,
    { webOrigin, signal }: { webOrigin?: string; signal?: AbortSignal },
  ): Promise<ListedIdentity[]> {
    const path = webOrigin ? '/auth/web/identities' : '/auth/oauth/identities';
    const at = { ...endpoints, apiOrigin: webOrigin ?? endpoints.apiOrigin };
    return parseIdentities(await this.#request(at, tokens, { method: 'GET', path, signal }));
  }

  async readDirectory(
    endpoints: AuthEndpointContext,
    tokens: TokenSource,
    { strategy, signal }: { strategy: DirectoryStrategy; signal: AbortSignal },
  ): Promise<AccountDirectory> {
    const request = { method: 'GET', path: directoryPaths[strategy], signal };
    return parseAccountDirectory(await this.#request(endpoints, tokens, request));
  }

  exchangeSession(
    endpoints: AuthEndpointContext,
    tokens: TokenSource,
    signal?: AbortSignal,
  ): Promise<ExchangedCredential> {
    const client = new OAuthSessionExchangeClient(this.#openSession(endpoints, tokens));
    return client.exchange({ signal }).catch((error: unknown) => {
      throw toAuthError(error, 'session-exchange');
    });
  }

  #resolveApi(endpoints: AuthEndpointContext): AccountApiStrategy {
    const builtIn = resolveAccountApiStrategy(endpoints, this.#deps.deployment());
    const replaced = this.#deps.replacementPaths?.(endpoints.apiOrigin);
    return {
      userInfoPath: replaced?.userInfoPath || builtIn.userInfoPath,
      accessStatusPath: replaced?.accessStatusPath || builtIn.accessStatusPath,
    };
  }

  async #request(endpoints: AuthEndpointContext, tokens: TokenSource, request: ApiRequest) {
    try {
      return unwrap((await this.#openSession(endpoints, tokens).request(request)).data);
    } catch (error) {
      request.signal?.throwIfAborted();
      throw toAuthError(error, request.path);
    }
  }

  #openSession({ apiOrigin }: AuthEndpointContext, tokens: TokenSource): NuvikWorkApiSession {
    return new NuvikWorkApiSession({
      config: this.#deps.createConfig(apiOrigin),
      fetchImpl: this.#deps.fetch,
      resolveAuthManager: () => tokens,
    });
  }
}

/** Returns whether the account may use the product. A status of another organisation or team grants nothing. */
export function accessOf({ user, bizAccess }: Account): AuthData['access'] {
  if (!user.isBiz) return 'allowed';
  return bizAccess?.access === 'allowed' && isStatusOf(user, bizAccess) ? 'allowed' : 'denied';
}

export function assertAccessMatchesIdentity({ user, bizAccess }: Account): void {
  if (!bizAccess || isStatusOf(user, bizAccess)) return;
  throw malformed('enterprise access status does not match current identity');
}

function isStatusOf(user: AuthUser, status: BizAccessStatus): boolean {
  return status.org_id === user.orgId && status.team_id === user.teamId;
}

function toUser(info: NativeUserInfo): AuthUser {
  const { user_id: id, name = '', organization } = info;
  const { third_party_identities: linked, detail } = linkedAccountsSchema.parse(info);
  const text = (value: unknown): string | null => (typeof value === 'string' ? value : null);
  return {
    id,
    name,
    email: text(info.email) ?? undefined,
    avatarUrl: text(info.avatar_url) ?? undefined,
    sorvelAccountUid: text(info.sorvel_account_uid) ?? undefined,
    isBiz: organization !== undefined,
    orgId: text(organization?.org_id),
    orgName: text(organization?.org_name),
    orgType: text(organization?.org_type),
    teamId: text(organization?.team_id),
    thirdPartyIdentities: linked?.map(({ provider, open_id }) => ({ provider, openId: open_id })),
    detail: detail && { tambloUid: detail.tamblo_uid },
  };
}

export function toAuthError(error: unknown, operation: string): AuthError {
  if (error instanceof AuthError) return error;
  if (error instanceof ApiResponseError) return malformed(error.message);
  if (!(error instanceof ApiHttpError)) return networkFailure(operation, error);
  const { status, requestId, retryAfterMs, message } = error;
  const code = status === 401 ? 'UNAUTHORIZED' : 'SERVER_ERROR';
  const serverErrorCode = serverErrorSchema.safeParse(error.payload).data?.code;
  const diagnostics = { operation, status, serverErrorCode, requestId, retryAfterMs };
  return new AuthError(code, message, { ...diagnostics, cause: error });
}
