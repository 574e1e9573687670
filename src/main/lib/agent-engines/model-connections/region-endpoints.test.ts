import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { ServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { getGateRegistry } from '#main/lib/config/gates/gate-registry.ts';
import { keepGatesOnAccount } from '#main/lib/remote-config/follow-account.ts';
import { ConfigService } from '#main/lib/remote-config/service/config-service.ts';
import { createValueCache } from '#main/lib/remote-config/service/value-cache.ts';
import { callModel } from '#platform/agent-sdk/call-model.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { AppProfileFacade } from '#shared/profile/app-profile.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { eventually } from '#test/eventually.ts';
import { ModelGateway } from '../model-gateway/model-gateway.ts';
import { createTestEngines } from '../test/engines.ts';
import { RegionEndpoints } from './region-endpoints.ts';

const american = 'https://us.models.example';

test("model requests go to the gateway of the user's region, and never to that of another user", async () => {
  const { account, directory, gateway: standard } = await createTestEngines();
  const { backend, manager } = account;
  const profile = new AppProfileFacade();
  profile.bootstrap(profileDefinition);
  const endpoints = new ServiceEndpoints({
    profile,
    readDeviceEnvironment: () => ({}),
    processEnvironment: {},
    log,
  });
  const network = {
    updateEndpoint: vi.fn<(baseUrl: string) => void>(),
    configureFallbackIPs: vi.fn<(map: object) => void>(),
  };
  const region = new RegionEndpoints({
    endpoints,
    network,
    getCacheFile: () => path.join(directory, 'region.json'),
    onEndpointChanged() {},
    log,
  });
  onTestFinished(region.follow());
  let isOnline = true;
  const service = new ConfigService({
    accounts: manager,
    registry: getGateRegistry(),
    resolveParams: () => ({ baseUrl: serviceOrigins.config }),
    resolveConfigServiceClientVersion: () => '1.0.0',
    fetch: (input, init) =>
      isOnline ? backend.fetch(input, init) : Promise.reject(new Error('offline')),
    cache: createValueCache(log),
    log,
  });
  onTestFinished(() => service.stopConfigService('test'));
  onTestFinished(keepGatesOnAccount(manager, service, () => () => {}));

  const asked: string[] = [];
  const gateway = new ModelGateway({
    getOrigin: () => endpoints.getModelCatalogEndpoint().origin,
    credentials: {
      getKey: (owner) =>
        standard.acquire({ ...owner, reason: 'request' }).then(({ token }) => token),
      peek: () => undefined,
      reject: () => false,
    },
    fetch(input, init) {
      const { origin, pathname } = new URL(input instanceof Request ? input.url : input);
      asked.push(origin);
      return backend.fetch(`${serviceOrigins.models}${pathname}`, init);
    },
  });
  const ask = async (): Promise<string | undefined> => {
    await callModel({
      model: { id: 'practice', contextWindow: 9000, maxOutputTokens: 100 },
      gateway: gateway.connect({ scope: captureLocalIdentityScope(), sessionId: 'one' }),
      prompt: 'Hello',
    });
    return asked.at(-1);
  };
  const setRegion = async (value: unknown): Promise<void> => {
    backend.configuration.set('feature@user-local', 'models.region', value);
    expect(await service.refreshConfigService()).toEqual({ status: 'success' });
  };

  expect(await ask()).toBe(serviceOrigins.models);
  const fallbackIpMap = { 'us.models.example': ['192.0.2.1'] };
  await setRegion({ endpoint: american, fallbackIpMap });
  expect(await ask()).toBe(american);
  expect(network.configureFallbackIPs).toHaveBeenLastCalledWith(fallbackIpMap);

  isOnline = false;
  await service.restartConfigService();
  expect(await ask()).toBe(american);
  isOnline = true;
  await setRegion({ endpoint: 'http://us.models.example' });
  expect(await ask()).toBe(serviceOrigins.models);

  await setRegion({ endpoint: american });
  await manager.logout();
  await eventually(() => endpoints.getModelCatalogEndpoint().origin).toBe(serviceOrigins.models);
});
