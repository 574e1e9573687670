import { createSecureContext } from 'node:tls';
import { loadHttpdnsSdk } from '#main/lib/network/httpdns/httpdns-client.ts';
import { NetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from './temporary.ts';

type Options = ConstructorParameters<typeof NetworkRuntime>[0];

/** Creates a network runtime that ignores the machine's environment and uses only the given options. */
export function createTestNetworkRuntime(options: Partial<Options> = {}): NetworkRuntime {
  return new NetworkRuntime({
    log: silentLogger,
    globals: { fetch },
    getTrustedContext: () => createSecureContext(),
    readAddressMap: () => undefined,
    getNoProxy: () => undefined,
    shouldHandleRequest: () => false,
    isHttpdnsAllowed: () => true,
    loadHttpdnsSdk,
    getCacheDirectory: temporaryDirectory,
    telemetrySink() {},
    ...options,
  });
}
