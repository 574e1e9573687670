import { malformed } from '#main/auth/account-records/envelope.ts';
import type { TokenSource } from '#main/auth/api/api-session.ts';
import { type OpenApi, unwrapAdapterResponse, withAccessToken } from '#main/auth/api/open-api.ts';
import { AuthError } from '#main/auth/auth-error.ts';
import { type TokenPlanStatus, tokenPlanStatusSchema } from '#shared/account/usage.ts';
import { CodedError } from '#shared/errors.ts';

const methods = { read: 'GET', bind: 'PUT', unbind: 'DELETE' };

/**
 * Reads or changes the link between the account and a token plan, and returns its status. A refusal throws
 * `TOKEN_PLAN_REFUSED`, whose reason is the server's code.
 */
export async function requestTokenPlan(
  action: keyof typeof methods,
  { api, manager }: { api: OpenApi; manager: TokenSource },
): Promise<TokenPlanStatus> {
  const operation = `tokenPlan.${action}`;
  const request = { operation, method: methods[action], path: '/api/v1/adapter/user/token-plan' };
  try {
    const body = await withAccessToken(manager, (token) =>
      api.openApiJsonRequest({ ...request, token }),
    );
    const status = tokenPlanStatusSchema.safeParse(unwrapAdapterResponse(body)).data;
    if (!status) throw malformed(`${operation} returned invalid response`);
    return status;
  } catch (cause) {
    if (!(cause instanceof AuthError)) throw cause;
    const reason = cause.serverErrorCode ?? (cause.status === 403 ? 'FORBIDDEN' : undefined);
    throw reason ? new CodedError('TOKEN_PLAN_REFUSED', { details: { reason }, cause }) : cause;
  }
}
