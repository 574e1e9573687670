import * as z from 'zod';
import { NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import { createServiceClient } from '#main/auth/api/service-client.ts';
import { AuthError } from '#main/auth/auth-error.ts';
import { clientConfigPaths } from '#shared/client-config.ts';
import { parseJson } from '#shared/json.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { assertOk, readServerEvents } from '../../transport.ts';
import { CLIENT_CONFIG_MODULES } from '../module-keys.ts';
import {
  createClientConfigSourceAuthorityKey,
  type FetchOptions,
  type FetchResult,
  type SourceContext,
  type SourceStrategy,
} from './source-strategy.ts';

const PREMIUM_CLIENT_CONFIG_AUTH_AUDIENCE = 'premium-api';

const answerSchema = z.object({
  version: z.int().positive().optional(),
  config: z.record(z.string(), z.unknown()),
});

interface ModuleSourceOptions extends Pick<
  SourceStrategy,
  'id' | 'requiresOrg' | 'profileProjection' | 'selectiveRefreshModules' | 'excludedModules'
> {
  resolveBaseUrl: () => string | undefined;
  path: string;
  authAudience?: string;
  /** True if the source also streams snapshots of its modules. */
  canPush?: boolean;
}

/** Creates a source that reads a document of modules from the product API as the signed-in account. */
export function createModuleConfigStrategy(options: ModuleSourceOptions): SourceStrategy {
  const { resolveBaseUrl, path, authAudience = 'product-api', canPush, ...described } = options;
  return {
    ...described,
    payloadKind: 'module-config',
    resolveSourceAuthorityKey() {
      const endpoint = resolveBaseUrl();
      if (!endpoint) return undefined;
      return createClientConfigSourceAuthorityKey({ sourceId: options.id, endpoint, authAudience });
    },
    async fetch(context, fetchOptions) {
      const baseUrl = resolveBaseUrl();
      return baseUrl ? fetchModuleConfig(baseUrl, path, context, fetchOptions) : { kind: 'failed' };
    },
    subscribeSnapshots: canPush
      ? (context, { modules, signal }) => {
          const url = new URL(`${resolveBaseUrl()}${path}/snapshots`);
          url.searchParams.set('modules', modules.join(','));
          return followSnapshots(url, context, signal);
        }
      : undefined,
  };
}

export function createPremiumModuleConfigStrategy({
  additionalModules = [],
  ...options
}: Pick<ModuleSourceOptions, 'id' | 'requiresOrg' | 'resolveBaseUrl' | 'profileProjection'> & {
  additionalModules?: readonly string[];
}): SourceStrategy {
  return createModuleConfigStrategy({
    ...options,
    path: AppProfile.bizSource('auth', 'premiumClientConfigPath') || clientConfigPaths.premium,
    authAudience: PREMIUM_CLIENT_CONFIG_AUTH_AUDIENCE,
    selectiveRefreshModules: [...CLIENT_CONFIG_MODULES, ...additionalModules],
  });
}

async function fetchModuleConfig(
  baseUrl: string,
  path: string,
  { transport }: SourceContext,
  { serverVersion, modules, signal }: FetchOptions,
): Promise<FetchResult> {
  const client = createServiceClient({
    baseUrl,
    createSession: (config) =>
      new NuvikWorkApiSession({
        config,
        fetchImpl: transport.fetch,
        resolveAuthManager: () => transport.tokens,
      }),
  });
  const query = { sinceVersion: serverVersion, modules: modules?.join(',') };
  const request = { method: 'GET', path, query, signal, acceptNotModified: true };
  const { status, data } = await client.send(request);
  if (status === 304) return { kind: 'unchanged' };
  const { version, config } = answerSchema.parse(data);
  return { kind: 'ok', config, serverVersion: version };
}

async function* followSnapshots(url: URL, { transport }: SourceContext, signal: AbortSignal) {
  const token = await transport.tokens.ensureFreshAccessToken({ signal });
  if (!token) throw new AuthError('UNAUTHORIZED', 'identity is unavailable');
  const response = await transport.fetch(url, {
    headers: { Authorization: `Bearer ${token}` },
    signal,
    dovriBodyIdleTimeoutMs: 0,
  });
  await assertOk(response);
  for await (const data of readServerEvents(response)) yield parseJson(data);
}
