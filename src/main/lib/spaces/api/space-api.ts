import { createApiSession, getAuthManagerV2 } from '#main/auth/accounts.ts';
import { ApiHttpError, isUnauthorized } from '#main/auth/api/api-http-error.ts';
import { fixedToken, NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import { createServiceClient, type ServiceClientOptions } from '#main/auth/api/service-client.ts';
import type { AuthManager } from '#main/auth/auth-manager.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import type { ApiResponse } from '#main/lib/config/product-api/send-request.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { SpaceApiError } from '#shared/spaces/errors.ts';
import type { SpaceResponse, SpaceRouteRequest } from '#shared/spaces/route-request.ts';
import { isLiteralPath } from '#shared/spaces/routes.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import { getCollaborationApiBaseUrl } from './api-address.ts';
import { getSpaceDevSession, type SpaceDevSession } from './dev-session.ts';
import { projectEdgeHttpFailure } from './http-failures.ts';

const log = createCategoryLogger('SpaceApi');
const defaultTimeoutMs = 30_000;

export interface SpaceRequest extends Pick<
  SpaceRouteRequest,
  'path' | 'method' | 'body' | 'multipart' | 'idempotencyKey' | 'timeoutMs'
> {
  signal?: AbortSignal;
  /** Throws once the caller no longer wants the answer. It is also called right before the request is sent. */
  assertCurrent?: () => void;
}

interface Deps {
  accounts: () => Pick<AuthManager, 'isIdentityCalibrated' | 'getActiveIdentity'>;
  baseUrl: () => string;
  devSession: () => SpaceDevSession | undefined;
  createSession: NonNullable<ServiceClientOptions['createSession']>;
}

/** Sends requests to the space service as the signed-in account, and only for the account that the caller names. */
export class SpaceApi {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Throws 401 "unauthenticated" or 409 "identity_changed" unless the scope is that of the current account. */
  assertSpaceScope(scope: SpaceScope): void {
    const { accounts, devSession } = this.#deps;
    const current = devSession()?.user ?? readIdentity(accounts());
    if (!current) throw new SpaceApiError(401, 'unauthenticated');
    if (current.id !== scope.userId || current.orgId !== scope.orgId)
      throw new SpaceApiError(409, 'identity_changed');
  }

  /**
   * Returns the answer, also if the service has refused the request. Throws if the account is another one by then, and if no
   * answer arrives.
   */
  async requestSpaceApi(scope: SpaceScope, request: SpaceRequest): Promise<SpaceResponse> {
    const { method, path, body, multipart, idempotencyKey, signal, assertCurrent } = request;
    if (!isLiteralPath(path)) throw new SpaceApiError(400, 'invalid_request');
    const client = createServiceClient(this.#getSpaceRequestContext(scope));
    try {
      const answer = await client.send({
        method,
        path,
        json: body,
        ...(multipart && { body: toForm(multipart) }),
        ...(idempotencyKey !== undefined && { headers: { 'Idempotency-Key': idempotencyKey } }),
        timeoutMs: request.timeoutMs ?? defaultTimeoutMs,
        signal,
        assertCurrent: () => {
          this.assertSpaceScope(scope);
          assertCurrent?.();
        },
      });
      const { status, data, requestId } = answer;
      return { ok: true, status, data, requestId };
    } catch (error) {
      if (error instanceof ApiHttpError) {
        const { status, payload, requestId } = error;
        return { ok: false, status, data: payload, requestId };
      }
      throw isUnauthorized(error) ? new SpaceApiError(401, 'unauthenticated') : error;
    }
  }

  /** Returns where a request goes, and with whose token. */
  #getSpaceRequestContext(scope: SpaceScope): ServiceClientOptions {
    this.assertSpaceScope(scope);
    const { devSession, baseUrl, createSession } = this.#deps;
    const replaced = devSession();
    return {
      baseUrl: replaced?.base ?? baseUrl(),
      createSession: (config) => {
        const session = replaced
          ? new NuvikWorkApiSession({
              config,
              fetchImpl: getNetworkRuntime().getFetch(),
              resolveAuthManager: () => fixedToken(replaced.token),
            })
          : createSession(config);
        return {
          request: (message, options) =>
            session.request(message, { ...options, onResponseFailure: logFailure }),
        };
      },
    };
  }
}

function readIdentity(accounts: ReturnType<Deps['accounts']>): SpaceDevSession['user'] | undefined {
  const identity = accounts.isIdentityCalibrated() ? accounts.getActiveIdentity() : null;
  return identity ? { id: identity.userId, orgId: identity.orgId ?? '' } : undefined;
}

function toForm(parts: NonNullable<SpaceRequest['multipart']>): FormData {
  const form = new FormData();
  for (const { name, filename, base64 } of parts)
    form.append(name, new Blob([Buffer.from(base64, 'base64')]), filename);
  return form;
}

function logFailure(response: ApiResponse): void {
  const { status, text = '' } = response;
  log.warn('Space API request failed', { status, ...projectEdgeHttpFailure(response, text) });
}

let api: SpaceApi | undefined;

export function getSpaceApi(): SpaceApi {
  api ??= new SpaceApi({
    accounts: getAuthManagerV2,
    baseUrl: () =>
      getCollaborationApiBaseUrl({
        accounts: getAuthManagerV2(),
        endpoints: getServiceEndpoints(),
        bindings: () => AppProfile.auth.browserSessionBindings(),
      }),
    devSession: getSpaceDevSession,
    createSession: createApiSession,
  });
  return api;
}
