import { afterEach, expect, it, vi } from 'vitest';
import { ServiceRegistry } from '#main/lib/system/lifecycle/service-registry.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { initMcpPoolAndAdaptor } from './start.ts';

afterEach(() => vi.useRealTimers());

const dispose = (): void => {};

function start(initMcpClientPool: () => Promise<() => void>) {
  const services = new ServiceRegistry({ log });
  const runtime = { initMcpClientPool, startMcpAdaptor: async () => dispose };
  return { services, isHealthy: initMcpPoolAndAdaptor({ runtime, services, log }) };
}

it('starts the adaptor whether the pool starts or fails', async () => {
  const healthy = start(async () => dispose);
  expect([await healthy.isHealthy, healthy.services.names]).toEqual([
    true,
    ['mcpPool', 'mcpAdaptor'],
  ]);
  const failed = start(() => Promise.reject(new Error('no')));
  expect([await failed.isHealthy, failed.services.names]).toEqual([false, ['mcpAdaptor']]);
});

it('starts the adaptor without a slow pool, which registers itself later', async () => {
  vi.useFakeTimers();
  let finishPool = (): void => {};
  const { services, isHealthy } = start(
    () => new Promise((resolve) => (finishPool = () => resolve(dispose))),
  );
  await vi.runAllTimersAsync();
  expect([await isHealthy, services.names]).toEqual([false, ['mcpAdaptor']]);
  finishPool();
  await vi.runAllTimersAsync();
  expect(services.names).toContain('mcpPool');
});
