import { ApiHttpError, isUnauthorized } from '#main/auth/api/api-http-error.ts';
import type { TokenSource } from '#main/auth/api/api-session.ts';
import { AuthError } from '#main/auth/auth-error.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { jsonDigest } from '#main/lib/system/json-digest.ts';
import type { AppEdition } from '#shared/profile/app-edition.ts';
import type { ProfileProjection } from '../adapters/profile-projection.ts';

/** A configuration document, keyed by module. */
export type ClientConfig = Readonly<Record<string, unknown>>;

export type PayloadKind = 'module-config' | 'profile-override';

/** The signed-in identity whose configuration is served. */
export interface IdentityContext {
  /** Differs for each account, organisation, team and deployment. */
  identityKey: string;
  accountId: string;
  orgId?: string;
  edition: AppEdition;
  /** The origin of the API that accepts the identity's tokens. */
  apiOrigin: string;
  transport: { fetch: NetworkFetch; tokens: TokenSource };
}

/** Says whose configuration something is and where it came from. */
export interface CacheScope {
  sourceId: string;
  accountId: string;
  orgId?: string;
  sourceAuthorityKey: string;
}

export interface SourceContext extends IdentityContext {
  scope: CacheScope;
}

export interface FetchOptions {
  /** The version in force. The source may answer "unchanged" for it. */
  serverVersion?: number;
  /** Limits the answer to these modules. */
  modules?: readonly string[];
  signal: AbortSignal;
}

export type FetchResult =
  | { kind: 'ok'; config: ClientConfig; serverVersion?: number }
  | { kind: 'unchanged' }
  | { kind: 'failed' };

/** Describes one source of configuration and how to read it. */
export interface SourceStrategy {
  id: string;
  payloadKind: PayloadKind;
  /** The modules that can be refreshed without the others. */
  selectiveRefreshModules?: readonly string[];
  /** The modules that this source does not deliver for the account. */
  excludedModules?: readonly string[];
  requiresOrg?: boolean;
  profileProjection?: ProfileProjection;
  /** Returns undefined while the source has no endpoint. */
  resolveSourceAuthorityKey: () => string | undefined;
  /** May throw; `classifyFetchError` then decides about a retry. */
  fetch: (context: SourceContext, options: FetchOptions) => Promise<FetchResult>;
  /** Yields each batch of module snapshots that the source pushes. */
  subscribeSnapshots?: (
    context: SourceContext,
    options: { modules: readonly string[]; signal: AbortSignal },
  ) => AsyncIterable<unknown>;
}

/** Returns a key that changes with the endpoint and the audience, so that nothing cached crosses between them. */
export function createClientConfigSourceAuthorityKey(source: {
  sourceId: string;
  endpoint: string;
  authAudience: string;
}): string {
  return jsonDigest([source.sourceId, source.endpoint, source.authAudience]);
}

/** Binds a source to an identity. Returns undefined if it cannot serve that identity now. */
export function resolveSourceContext(
  strategy: SourceStrategy,
  identity: IdentityContext,
): SourceContext | undefined {
  const { accountId, orgId } = identity;
  const sourceAuthorityKey = strategy.resolveSourceAuthorityKey();
  if (!sourceAuthorityKey || (strategy.requiresOrg && !orgId)) return undefined;
  const scope = { sourceId: strategy.id, accountId, ...(orgId && { orgId }), sourceAuthorityKey };
  return { ...identity, scope };
}

export type FetchErrorClass = 'authorization-rejected' | 'non-retryable' | 'transient';

export function classifyFetchError(error: unknown): FetchErrorClass {
  if (!(error instanceof AuthError || error instanceof ApiHttpError)) return 'transient';
  const { status = 0 } = error;
  if (isUnauthorized(error) || status === 403) return 'authorization-rejected';
  const isClientError = status >= 400 && status <= 499;
  return isClientError && status !== 408 && status !== 429 ? 'non-retryable' : 'transient';
}
