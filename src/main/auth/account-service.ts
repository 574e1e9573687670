import * as z from 'zod';
import type { NuvikWorkApiConfig } from '#main/lib/config/product-api/api-config.ts';
import type { BrowserLoginDeployment } from '#shared/profile/deployments.ts';
import { malformed, unwrap } from './account-records/envelope.ts';
import { type NativeUserInfo, readNativeUserInfo } from './account-records/native-user-info.ts';
import { ApiHttpError } from './api/api-http-error.ts';
import { NuvikWorkApiSession, type TokenSource } from './api/api-session.ts';
import { AuthError, networkFailure } from './auth-error.ts';
import type { AuthData, AuthUser } from './credential/credential.ts';

interface AccountServiceDeps {
  deployment: () => BrowserLoginDeployment | undefined;
  createConfig: (baseUrl: string) => NuvikWorkApiConfig;
  fetch: typeof globalThis.fetch;
}

/** Whom the service takes a token for. */
export type Account = Pick<AuthData, 'user' | 'access'>;

const accessStatusSchema = z.object({
  access: z.string(),
  org_id: z.string(),
  team_id: z.string(),
});

/** Reads from the account service who is signed in. */
export class AccountService {
  readonly #deps: AccountServiceDeps;

  constructor(deps: AccountServiceDeps) {
    this.#deps = deps;
  }

  async readAccount(
    apiOrigin: string,
    tokens: TokenSource,
    signal?: AbortSignal,
  ): Promise<Account> {
    const { deployment, createConfig, fetch } = this.#deps;
    const { accountContextPath = '/user/info', accessStatusPath = '/biz/user/v1/access-status' } =
      deployment() ?? {};
    const session = new NuvikWorkApiSession({
      config: createConfig(apiOrigin),
      fetchImpl: fetch,
      resolveAuthManager: () => tokens,
    });
    const read = async (path: string): Promise<unknown> => {
      const { data } = await session.request({ method: 'GET', path, signal }).catch((error) => {
        signal?.throwIfAborted();
        throw toAuthError(error, path);
      });
      return unwrap(data);
    };

    const user = toUser(readNativeUserInfo(await read(accountContextPath)));
    if (!user.isBiz) return { user, access: 'allowed' };
    const status = accessStatusSchema.safeParse(await read(accessStatusPath)).data;
    if (status?.org_id !== user.orgId || status.team_id !== user.teamId) {
      throw malformed('enterprise access status does not match current identity');
    }
    return { user, access: status.access === 'allowed' ? 'allowed' : 'denied' };
  }
}

function toUser({ user_id: id, name = '', organization }: NativeUserInfo): AuthUser {
  const { org_id: orgId = null, team_id: teamId = null } = organization ?? {};
  const text = (value: unknown): string | null => (typeof value === 'string' ? value : null);
  const orgName = text(organization?.org_name);
  const orgType = text(organization?.org_type);
  return { id, name, isBiz: organization !== undefined, orgId, orgName, orgType, teamId };
}

function toAuthError(error: unknown, operation: string): AuthError {
  if (error instanceof AuthError) return error;
  if (!(error instanceof ApiHttpError)) return networkFailure(operation, error);
  const { status, requestId, retryAfterMs, message } = error;
  const code = status === 401 ? 'UNAUTHORIZED' : 'SERVER_ERROR';
  return new AuthError(code, message, { operation, status, requestId, retryAfterMs, cause: error });
}
