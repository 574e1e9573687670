import { isDeepStrictEqual } from 'node:util';
import * as z from 'zod';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import { NuvikWorkApiSession, type TokenSource } from '#main/auth/api/api-session.ts';
import { executeAuthFetch } from '#main/auth/api/auth-fetch.ts';
import { createServiceClient } from '#main/auth/api/service-client.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import {
  createNuvikWorkApiConfig,
  getNuvikWorkClientHeaders,
  noReadRetry,
} from '#main/lib/config/product-api/api-config.ts';
import type { ApiRequest } from '#main/lib/config/product-api/send-request.ts';
import { hubResourceIdSchema } from '#shared/skill-hub/connector-records.ts';
import { hubDetailPath } from '#shared/skill-hub/paths.ts';

type Query = ApiRequest['query'];

export interface SkillHubReader {
  /** Returns the parsed answer. Unless `recoverUnauthorized` is false, a rejected token is renewed once. */
  read(path: string, query?: Query, recoverUnauthorized?: boolean): Promise<unknown>;
}

interface ReaderDeps {
  deploymentServices: () => { apiBaseUrl?: string } | undefined;
  authRealm: () => string;
  productBaseUrl: () => string;
  tokens: () => TokenSource;
  fetch: typeof globalThis.fetch;
}

const expertKitSchema = z.object({
  id: hubResourceIdSchema,
  connector_refs: z.array(z.string()).nullish(),
});

/** Creates a reader of the skill hub that serves only the caller's identity and the current deployment. */
export function createNativeSkillHubReader(
  timeoutMs: number,
  appModeId: string | undefined,
  beforeSend?: () => void,
  deps: ReaderDeps = defaultDeps(),
): SkillHubReader {
  const services = deps.deploymentServices();
  const baseUrl =
    services?.apiBaseUrl ?? (deps.authRealm() === 'standard' ? deps.productBaseUrl() : undefined);
  if (!baseUrl) throw new Error('Native Skill Hub requires a configured deployment');
  const assertCurrent = (): void => {
    beforeSend?.();
    if (!isDeepStrictEqual(deps.deploymentServices(), services)) {
      throw new Error('Skill market deployment changed');
    }
  };
  const client = createServiceClient({
    baseUrl,
    timeoutMs,
    readRetry: noReadRetry,
    getClientHeaders: () => getNuvikWorkClientHeaders({ appModeId }),
    createSession: (config) =>
      new NuvikWorkApiSession({ config, fetchImpl: deps.fetch, resolveAuthManager: deps.tokens }),
  });
  return {
    async read(path, query, recoverUnauthorized = true) {
      const request = { method: 'GET', path, query, assertCurrent, recoverUnauthorized };
      return (await client.send(request)).data;
    },
  };
}

/** Returns the connectors that an expert kit refers to, each once. */
export async function fetchNativeExpertKitConnectorRefs(
  kitId: string,
  options: { timeoutMs: number; appModeId?: string; beforeSend?: () => void },
  deps?: ReaderDeps,
): Promise<string[]> {
  if (!hubResourceIdSchema.safeParse(kitId).success) return [];
  const { timeoutMs, appModeId, beforeSend } = options;
  const reader = createNativeSkillHubReader(timeoutMs, appModeId, beforeSend, deps);
  try {
    const answer = await reader.read(hubDetailPath('expert_kit', kitId), undefined, false);
    const kit = expertKitSchema.parse(answer);
    if (kit.id !== kitId) throw new Error('Expert kit response identity mismatch');
    return Array.from(new Set(kit.connector_refs));
  } catch (error) {
    if (error instanceof ApiHttpError && !appModeId) return [];
    throw error;
  }
}

function defaultDeps(): ReaderDeps {
  const endpoints = getServiceEndpoints();
  return {
    deploymentServices: () => endpoints.getDeploymentServices(),
    authRealm: () => getAuthManagerV2().getOpenApiSessionContext().authRealm,
    productBaseUrl: () => createNuvikWorkApiConfig().baseUrl,
    tokens: getAuthManagerV2,
    fetch: executeAuthFetch,
  };
}
