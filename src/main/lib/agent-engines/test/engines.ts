import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import { createServiceClient } from '#main/auth/api/service-client.ts';
import { captureLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { silentLogger } from '#shared/logger.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { whenFinished } from '#test/finish.ts';
import { createTestSecrets, signInTestAccount, type TestAccount } from '#test/account.ts';
import { openTestDatabase } from '#test/database.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { ConfiguredModels, type CustomModelDeps } from '../custom-models/configured-models.ts';
import { MainSessionRuntimes } from '../main-session/main-session-runtimes.ts';
import type { StreamLifecycleRecord } from '../main-session/stream-lifecycle.ts';
import { GatewayCredentials } from '../model-gateway/gateway-credentials.ts';
import { ModelGateway } from '../model-gateway/model-gateway.ts';
import { UtilityModelClient } from '../model-gateway/utility-model-client.ts';
import { InProcessLocalModelProxy } from '../model-proxy/model-proxy.ts';
import { openModelUpstream } from '../model-proxy/model-upstreams.ts';
import { turnTransportContextRegistry } from '../model-gateway/turn-transport-context.ts';
import { createChatModesProvider } from '../models/catalog-provider.ts';
import { getChosenEngine } from '../models/engine-choice.ts';
import { type ModelCatalogDeps, ModelCatalogService } from '../models/model-catalog-service.ts';
import { SessionModelRouteService } from '../session-routes/session-model-route-service.ts';

export interface TestEngines {
  account: TestAccount;
  directory: string;
  /** Every request goes through this `fetch`. Replace it to simulate network failures. */
  network: { fetch: typeof fetch };
  catalog: ModelCatalogService;
  customModelDeps: CustomModelDeps;
  routes: SessionModelRouteService;
  gateway: ModelGateway;
  utilityModels: UtilityModelClient;
  modelProxy: InProcessLocalModelProxy;
  runtimes: MainSessionRuntimes;
  streamRecords: readonly StreamLifecycleRecord[];
  /** The model count of each successful refresh. */
  refreshes: readonly number[];
  /** Opens a second service on the same files, as a restart would. */
  openCatalog: (overrides?: Partial<ModelCatalogDeps>) => ModelCatalogService;
  /** Runs `work` as the signed-in user. */
  asUser: <Result>(work: () => Result) => Result;
}

/** Creates the engine services for a user of a local back end who has one conversation, "sub-chat". */
export async function createTestEngines(): Promise<TestEngines> {
  const account = await signInTestAccount();
  const directory = temporaryDirectory();
  const network = { fetch: account.backend.fetch };
  const fetchNow: typeof fetch = (input, init) => network.fetch(input, init);
  const getOrigin = (): string => serviceOrigins.models;
  const client = createServiceClient({
    baseUrl: getOrigin,
    createSession: (config) =>
      new NuvikWorkApiSession({
        config,
        fetchImpl: fetchNow,
        resolveAuthManager: () => account.manager,
      }),
  });

  const secrets = createTestSecrets(directory);
  const customModelDeps: CustomModelDeps = {
    getSecrets: () => secrets,
    fetch: globalThis.fetch,
    isEndpointAllowed: () => true,
    log: silentLogger,
  };

  const refreshes: number[] = [];
  const openCatalog = (overrides?: Partial<ModelCatalogDeps>): ModelCatalogService =>
    new ModelCatalogService({
      captureIdentity: captureLocalIdentityScope,
      getAccount: () => {
        const context = account.manager.getCommittedAuthContextSnapshot();
        return { uid: context!.accountId, organizationId: context!.orgId, teamId: context!.teamId };
      },
      getProfileId: () => 'test',
      getEndpoint: () => ({ endpointId: 'test', origin: getOrigin(), region: 'us' }),
      getConfiguration: () => null,
      onIdentityChanged: (listener) => account.manager.onLocalIdentityStatusChanged(listener),
      getCalibrationWaitMs: () => 0,
      providers: [
        createChatModesProvider({
          request: (request) => client.send(request),
          getLanguage: () => 'en',
        }),
      ],
      getProviderId: () => undefined,
      getRequiredHarness: () => undefined,
      fileOf: (_identityKey, scopeId) => path.join(directory, 'catalog', `${scopeId}.json`),
      isModelAllowed: () => true,
      harnesses: {
        isAvailable: () => true,
        getUserChoice: getChosenEngine,
        isMultiHarnessEnabled: () => false,
        isOpenCodeDefault: () => false,
      },
      customModels: new ConfiguredModels(customModelDeps),
      mayBecomeEmpty: () => false,
      onRefreshed: (modelCount) => refreshes.push(modelCount),
      log: silentLogger,
      ...overrides,
    });
  const catalog = openCatalog();
  const gateway = new ModelGateway({
    getOrigin,
    credentials: new GatewayCredentials({ request: (request) => client.send(request) }),
    fetch: fetchNow,
  });
  const routes = new SessionModelRouteService({
    catalog,
    getModelLevel: () => undefined,
    getThinkingLevel: () => undefined,
    getContextWindow: () => undefined,
    log: silentLogger,
  });
  const modelProxy = new InProcessLocalModelProxy({
    openUpstream: (route) => openModelUpstream(route, { gateway, catalog }),
    fetch: (input, init) => {
      const { hostname } = new URL(input instanceof Request ? input.url : input);
      return (hostname === '127.0.0.1' ? globalThis.fetch : fetchNow)(input, init);
    },
    turns: turnTransportContextRegistry,
    log: silentLogger,
  });
  whenFinished(() => modelProxy.close());
  const streamRecords: StreamLifecycleRecord[] = [];
  const runtimes = new MainSessionRuntimes({
    catalog,
    gateway,
    configDirectory: () => path.join(directory, 'config'),
    temporaryDirectory: () => path.join(directory, 'tmp'),
    language: () => 'en',
    recordStream: (record) => streamRecords.push(record),
    log: silentLogger,
  });

  const scope = captureLocalIdentityScope();
  const database = openTestDatabase();
  database.insert(chats).values({ id: 'chat', identityKey: scope.identityKey }).run();
  database.insert(subChats).values({ id: 'sub-chat', chatId: 'chat' }).run();
  mkdirSync(path.join(directory, 'work'));
  return {
    account,
    directory,
    network,
    catalog,
    customModelDeps,
    routes,
    utilityModels: new UtilityModelClient({
      catalog,
      routes,
      gateway,
      fetch: fetchNow,
      log: silentLogger,
    }),
    gateway,
    modelProxy,
    runtimes,
    streamRecords,
    refreshes,
    openCatalog,
    asUser: (work) => runWithChatIdentityScope(scope, work),
  };
}
