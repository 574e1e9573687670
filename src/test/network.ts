import { createSecureContext } from 'node:tls';
import { NetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from './temporary.ts';

type Options = ConstructorParameters<typeof NetworkRuntime>[0];

/** A network runtime that knows only what the test tells it. */
export function createTestNetworkRuntime(options: Partial<Options> = {}): NetworkRuntime {
  return new NetworkRuntime({
    log: silentLogger,
    globals: { fetch },
    getTrustedContext: () => createSecureContext(),
    readAddressMap: () => undefined,
    getNoProxy: () => undefined,
    shouldHandleRequest: () => false,
    isHttpdnsAllowed: () => true,
    loadHttpdnsSdk: () => Promise.reject(new Error('This build has no HTTP-DNS client')),
    getCacheDirectory: temporaryDirectory,
    telemetrySink() {},
    ...options,
  });
}
