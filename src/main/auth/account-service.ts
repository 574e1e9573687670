import * as z from 'zod';
import type { NuvikWorkApiConfig } from '#main/lib/config/product-api/api-config.ts';
import { isRecord } from '#shared/json.ts';
import type { BrowserLoginDeployment } from '#shared/profile/deployments.ts';
import { ApiHttpError } from './api/api-http-error.ts';
import { NuvikWorkApiSession, type TokenSource } from './api/api-session.ts';
import { AuthError, networkFailure } from './auth-error.ts';
import type { AuthData, AuthUser } from './credential/credential.ts';

interface AccountServiceParts {
  deployment: () => BrowserLoginDeployment | undefined;
  createConfig: (baseUrl: string) => NuvikWorkApiConfig;
  fetch: typeof globalThis.fetch;
}

/** Whom the service takes a token for. */
export type Account = Pick<AuthData, 'user' | 'access'>;

const identifier = z.string().min(1);
const person = { user_id: identifier, nickname: z.string().default('') };
const userInfoSchema = z.discriminatedUnion('is_biz', [
  z.object({ ...person, is_biz: z.literal(false) }),
  z.object({
    ...person,
    is_biz: z.literal(true),
    biz: z.object({ org_id: identifier, team_id: identifier, org_name: z.string().optional() }),
  }),
]);
const accessStatusSchema = z.object({
  access: z.string(),
  org_id: z.string(),
  team_id: z.string(),
});

/** Reads from the account service who is signed in. */
export class AccountService {
  readonly #parts: AccountServiceParts;

  constructor(parts: AccountServiceParts) {
    this.#parts = parts;
  }

  async readAccount(
    apiOrigin: string,
    tokens: TokenSource,
    signal?: AbortSignal,
  ): Promise<Account> {
    const { deployment, createConfig, fetch } = this.#parts;
    const { accountContextPath = '/user/info', accessStatusPath = '/biz/user/v1/access-status' } =
      deployment() ?? {};
    const session = new NuvikWorkApiSession({
      config: createConfig(apiOrigin),
      fetchImpl: fetch,
      tokens,
    });
    const read = async <Answer>(path: string, schema: z.ZodType<Answer>): Promise<Answer> => {
      const { data } = await session.request({ method: 'GET', path, signal }).catch((error) => {
        signal?.throwIfAborted();
        throw toAuthError(error, path);
      });
      const answer = schema.safeParse(unwrap(data));
      if (answer.success) return answer.data;
      const reason = `${path}: ${z.prettifyError(answer.error)}`;
      throw new AuthError('MALFORMED_RESPONSE', reason, { operation: path });
    };

    const user = toUser(await read(accountContextPath, userInfoSchema));
    if (!user.isBiz) return { user, access: 'allowed' };
    const { access, org_id, team_id } = await read(accessStatusPath, accessStatusSchema);
    if (org_id !== user.orgId || team_id !== user.teamId) {
      const reason = 'enterprise access status does not match current identity';
      throw new AuthError('MALFORMED_RESPONSE', reason, { operation: accessStatusPath });
    }
    return { user, access: access === 'allowed' ? 'allowed' : 'denied' };
  }
}

/** Some deployments put the record into an envelope. */
function unwrap(answer: unknown): unknown {
  return isRecord(answer) && isRecord(answer.data) ? answer.data : answer;
}

function toUser(info: z.infer<typeof userInfoSchema>): AuthUser {
  const { user_id: id, is_biz: isBiz } = info;
  const name = info.nickname.trim();
  if (!info.is_biz) return { id, name, isBiz, orgId: null, orgName: null, teamId: null };
  const { org_id: orgId, org_name: orgName = null, team_id: teamId } = info.biz;
  return { id, name, isBiz, orgId, orgName, teamId };
}

function toAuthError(error: unknown, operation: string): AuthError {
  if (error instanceof AuthError) return error;
  if (!(error instanceof ApiHttpError)) return networkFailure(operation, error);
  const { status, requestId, retryAfterMs, message } = error;
  const code = status === 401 ? 'UNAUTHORIZED' : 'SERVER_ERROR';
  return new AuthError(code, message, { operation, status, requestId, retryAfterMs, cause: error });
}
