import path from 'node:path';
import { onTestFinished } from 'vitest';
import { NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import { captureLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { capturePublicConnectorMarketContext } from '#main/lib/extensions/skill-hub/market-context.ts';
import { createNativeSkillHubReader } from '#main/lib/extensions/skill-hub/skill-hub-reader.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { featureOrigins, serviceOrigins } from '#shared/profile/origins.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { HubRequests } from '../../gateway-providers/hosted/hub-requests.ts';
import { startTestRuntime } from '../../test/runtime.ts';
import { resolveMcpMarketDistribution } from '../catalog/distribution.ts';
import { createConnectorMarkets } from '../create-markets.ts';

interface LocalBackend {
  fetch: typeof fetch;
  signIn: () => { accessToken: string };
  close: () => Promise<void>;
}

/** Starts the markets of a signed-in identity against the local back end. No request leaves this computer. */
export async function startTestMarkets<Backend extends LocalBackend>(
  backend: Backend,
  {
    answerOutside = (_request: Request): Response => {
      throw new TypeError('fetch failed');
    },
  } = {},
) {
  onTestFinished(() => backend.close());
  const { accessToken } = backend.signIn();
  /** The requests to servers of others. By default they fail. */
  const outside: Request[] = [];
  const fetch: typeof globalThis.fetch = async (input, init) => {
    const request = new Request(input, init);
    if (new URL(request.url).hostname.endsWith('.test')) return backend.fetch(input, init);
    outside.push(request);
    return answerOutside(request);
  };
  const runtime = await startTestRuntime({ fetch, policyIdentity: { organizationId: null } });
  const tokens = {
    ensureFreshAccessToken: async () => accessToken,
    recoverAccessTokenFromUnauthorized: async () => null,
  };
  const state = { usesHub: true, prefersApi: true };
  const selection = { identityEpoch: 1, industrySelectionRevision: 0, appModeId: 'standard' };
  const folder = temporaryDirectory();
  const markets = createConnectorMarkets({
    runtime: runtime.runtime,
    fetch,
    createReader: (timeoutMs, appModeId, beforeSend) =>
      createNativeSkillHubReader(timeoutMs, appModeId, beforeSend, {
        deploymentServices: () => ({ apiBaseUrl: serviceOrigins.api }),
        authRealm: () => 'standard',
        productBaseUrl: () => serviceOrigins.api,
        tokens: () => tokens,
        fetch,
      }),
    hubRequests: () =>
      new HubRequests({
        baseUrl: serviceOrigins.api,
        createSession: (config) =>
          new NuvikWorkApiSession({ config, fetchImpl: fetch, resolveAuthManager: () => tokens }),
        getClientHeaders: () => ({}),
      }),
    captureContext: (industryCode) =>
      capturePublicConnectorMarketContext(industryCode, {
        readSnapshot: () => ({ ...selection }),
        activation: () => undefined,
        captureScope: captureLocalIdentityScope,
      }),
    usesBizPublicConnectorCatalog: () => state.usesHub,
    marketSource: { resolve: () => ({ prefersApi: state.prefersApi }) },
    getSortOrder: () => 'comprehensive',
    organizationId: () => undefined,
    appModeId: () => selection.appModeId,
    presets: () => [],
    distribution: () =>
      resolveMcpMarketDistribution({
        product: 'zevudazevud',
        profileId: 'default',
        cdnDownloadDomain: featureOrigins.contentNetwork,
      }),
    readVariable: () => undefined,
    dataPath: (...segments) => path.join(folder, ...segments),
    dialogs: () => ({ open: async () => [] }),
    dropProviderTokens() {},
    log,
  });
  return {
    ...runtime,
    backend,
    markets,
    outside,
    state,
    selection,
    folder,
    /** Runs as the signed-in identity, as the procedures for pages do. */
    asUser: <Result>(work: () => Promise<Result>): Promise<Result> =>
      runWithChatIdentityScope(captureLocalIdentityScope(), work),
  };
}
