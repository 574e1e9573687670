import {
  captureLocalIdentityScope,
  getChatIdentityScope,
  runWithChatIdentityScope,
  waitForChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { modelApiFormats, modelApiUrl } from '#shared/model-api/model-api-format.ts';
import type { ModelGateway } from '../model-gateway/model-gateway.ts';
import type { ModelCatalogService } from '../models/model-catalog-service.ts';
import { ModelProxyRequestError } from './request-policy.ts';

/** Says where one request goes and how it is authenticated. */
export interface UpstreamTarget {
  url: string;
  /** Empty for a server that needs no key. */
  token: string;
  headers: Readonly<Record<string, string>>;
  /** Returns the target to try once more after a 401, if there is one. */
  renew?: () => Promise<UpstreamTarget | undefined>;
}

/** The server behind a proxy route. */
export interface ModelUpstream {
  /** True if the server is the product's own, and so may learn which turn a request belongs to. */
  isGateway: boolean;
  /** `endpoint` is the request's path after "/v1/". */
  resolve(endpoint: string): Promise<UpstreamTarget>;
}

interface Deps {
  gateway: Pick<ModelGateway, 'origin' | 'acquire'>;
  catalog: Pick<ModelCatalogService, 'connectOwnKeyRoute'>;
}

/** The user's key may open much more than the model, such as files and billing. */
const ownServerEndpoints = new Set([
  ...Object.values(modelApiFormats).map(({ path }) => path),
  'messages/count_tokens',
  'responses/compact',
  'models',
]);

/** Binds a route to the current identity. Its requests fail once another user has signed in. */
export function openModelUpstream(
  route: { sessionId: string; ownKeyModelKey?: string },
  deps: Deps,
): ModelUpstream {
  const { sessionId, ownKeyModelKey } = route;
  const scope = captureLocalIdentityScope(getChatIdentityScope());
  return {
    isGateway: !ownKeyModelKey,
    resolve: (endpoint) =>
      ownKeyModelKey
        ? resolveOwnServer(scope, ownKeyModelKey, endpoint, deps)
        : resolveGateway({ scope, sessionId }, endpoint, deps),
  };
}

async function resolveGateway(
  owner: { scope: LocalIdentityScope; sessionId: string },
  endpoint: string,
  deps: Deps,
  rejectedCredentialId?: string,
): Promise<UpstreamTarget> {
  const { gateway } = deps;
  const reason = rejectedCredentialId ? 'rejected' : 'request';
  const { token, id } = await gateway.acquire({ ...owner, reason, rejectedCredentialId });
  return {
    url: `${gateway.origin}/v1/${endpoint}`,
    token,
    headers: { authorization: `Bearer ${token}`, 'x-session-id': owner.sessionId },
    renew: () => resolveGateway(owner, endpoint, deps, id),
  };
}

/** Reads the key for every request, so that an engine which stays open follows the user's edits. */
async function resolveOwnServer(
  scope: LocalIdentityScope,
  modeKey: string,
  endpoint: string,
  { catalog }: Deps,
): Promise<UpstreamTarget> {
  if (!ownServerEndpoints.has(endpoint)) {
    throw new ModelProxyRequestError(404, 'NOT_FOUND', 'The model proxy does not serve this path');
  }
  await waitForChatIdentityScope(scope);
  const ownKey = runWithChatIdentityScope(scope, () =>
    catalog.connectOwnKeyRoute({ modeKey, catalogSource: 'local-byok' }),
  );
  const { url = '', api_key: token = '' } = ownKey?.payload ?? {};
  const target = { url: modelApiUrl(url, endpoint), token, headers: {} };
  if (!token || !endpoint.startsWith('messages')) return target;
  // Some Messages servers want a bearer token instead of "x-api-key".
  return {
    ...target,
    renew: async () => ({ ...target, headers: { authorization: `Bearer ${token}` } }),
  };
}
