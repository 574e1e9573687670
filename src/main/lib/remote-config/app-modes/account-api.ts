import { createServiceClient } from '#main/auth/api/service-client.ts';
import { disposeAll } from '#shared/async/disposable.ts';
import { ACCOUNT_CONTEXT_PATH } from '#main/auth/account-service.ts';
import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import type { AuthManager } from '#main/auth/auth-manager.ts';
import type { AuthRuntimeContextSnapshot, IdentityGuard } from '#main/auth/signed-in-account.ts';
import type { ApiRequest } from '#main/lib/config/product-api/send-request.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { clientConfigPaths } from '#shared/client-config.ts';
import { CodedError, type ErrorDetails } from '#shared/errors.ts';
import {
  ORGANIZATION_INDUSTRY_SETTINGS_PATH,
  USER_PROFILE_ADAPTER_PATH,
  USER_PROFILE_PATH,
} from '#shared/industry-editions/records.ts';

const DIRECT_ACCOUNT_CONTEXT_PATH = '/user/account-context';
const identityWaitMs = 15_000;

export class IndustryEditionError extends CodedError {
  constructor(
    code: 'UNAUTHENTICATED' | 'FORBIDDEN' | 'UNAVAILABLE' | 'CANCELLED',
    options?: { message?: string; details?: ErrorDetails; cause?: unknown },
  ) {
    super(code, options);
  }
}

export interface AccountResponse {
  ok: boolean;
  status: number;
  data: unknown;
}

/** Calls the account API as the signed-in identity. It resolves for every HTTP status. */
export type AccountRequest = (request: ApiRequest) => Promise<AccountResponse>;

interface AccountApiDeps {
  getManager: () => AuthManager;
  /** Returns the origin of the production sign-in, or undefined in another environment. */
  getProductionOrigin: () => string | undefined;
}

export function createAccountRequest(deps: AccountApiDeps): AccountRequest {
  return async (request) => {
    const manager = deps.getManager();
    const identity = manager.getAuthRuntimeContextSnapshot();
    if (!identity) throw new IndustryEditionError('UNAUTHENTICATED');
    await withDeadline(
      identityWaitMs,
      (signal) => waitForIndustryEditionIdentity(manager, identity, signal, deps.getManager),
      { signal: request.signal, what: 'Confirming the identity' },
    );
    // The strict guard would also end the request when a rejected token is renewed.
    const assertCurrent = (): void => {
      if (!manager.matchesAuthRuntimeIdentity(identity))
        throw new IndustryEditionError('CANCELLED');
    };
    const url = new URL(identity.sessionOrigin);
    const route = resolveRoute(request, url, identity.authRealm, deps.getProductionOrigin());
    const client = createServiceClient({ baseUrl: identity.sessionOrigin });
    try {
      const { status, data } = await client.send({ ...request, ...route, assertCurrent });
      return { ok: true, status, data };
    } catch (error) {
      if (!(error instanceof ApiHttpError)) throw error;
      return { ok: false, status: error.status, data: error.payload };
    }
  };
}

/** Returns the path that serves a request. The production sign-in service has the profile without an adapter. */
export function resolveRoute(
  { path, method }: Pick<ApiRequest, 'path' | 'method'>,
  url: URL,
  realm: string | undefined,
  productionOrigin: string | undefined,
): { path: string } {
  if (path === clientConfigPaths.enterpriseSettings) {
    return { path: ORGANIZATION_INDUSTRY_SETTINGS_PATH };
  }
  if (realm === 'standard' && url.origin === productionOrigin) {
    if (method === 'GET' && path === ACCOUNT_CONTEXT_PATH) {
      return { path: DIRECT_ACCOUNT_CONTEXT_PATH };
    }
    if (method === 'PATCH' && path === USER_PROFILE_PATH) return { path };
  }
  return { path: path === USER_PROFILE_PATH ? USER_PROFILE_ADAPTER_PATH : path };
}

/** Resolves once the server has confirmed the identity. Throws `CANCELLED` if another one takes its place. */
export function waitForIndustryEditionIdentity(
  manager: AuthManager,
  runtimeIdentity: AuthRuntimeContextSnapshot,
  signal: AbortSignal,
  getManager: () => AuthManager,
): Promise<IdentityGuard> {
  return new Promise((resolve, reject) => {
    signal.throwIfAborted();
    let scheduled: NodeJS.Immediate | undefined;
    const finish = (settle: () => void): void => {
      clearImmediate(scheduled);
      disposeAll(subscriptions);
      signal.removeEventListener('abort', onAbort);
      settle();
    };
    const onAbort = (): void => finish(() => reject(signal.reason));
    const check = (): void => {
      scheduled = undefined;
      if (getManager() !== manager || !manager.matchesAuthRuntimeIdentity(runtimeIdentity)) {
        return finish(() => reject(new IndustryEditionError('CANCELLED')));
      }
      const isCurrent = manager.captureStrictAuthOperationIdentity();
      if (isCurrent) finish(() => resolve(isCurrent));
    };
    const schedule = (): void => void (scheduled ??= setImmediate(check));
    const subscriptions = [
      manager.onLocalIdentityStatusChanged(schedule),
      manager.onIdentityCalibrated(schedule),
    ];
    signal.addEventListener('abort', onAbort);
    check();
  });
}
