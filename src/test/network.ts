import { isIP, type LookupFunction } from 'node:net';
import { createSecureContext } from 'node:tls';
import { loadHttpdnsSdk } from '#main/lib/network/httpdns/httpdns-client.ts';
import { NetworkRuntime } from '#main/lib/network/network-runtime.ts';
import {
  ProxyController,
  type ProxyControllerDeps,
} from '#main/lib/network/proxy/proxy-controller.ts';
import { ProxyDiagnostics } from '#main/lib/network/proxy/proxy-diagnostics.ts';
import { EffectiveProxy } from '#main/lib/network/proxy/proxy-snapshot.ts';
import { SystemProxyResolver } from '#main/lib/network/proxy/system-proxy-resolver.ts';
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

/** Returns a resolver that gives each of these answers once, and then the last one again. */
export function lookupOf(...answers: (string | string[])[]): LookupFunction {
  return (_host, _options, callback) => {
    const answer = answers.length > 1 ? answers.shift()! : answers[0]!;
    const addresses = [answer].flat().map((address) => ({ address, family: isIP(address) }));
    callback(null, addresses);
  };
}

/** Creates a runtime with its proxy controller. By default the system has no proxy and the probe passes. */
export function createTestProxyNetwork(
  { environment = {}, log = silentLogger, ...deps }: Partial<ProxyControllerDeps> = {},
  options: Partial<Options> = {},
) {
  const effectiveProxy = new EffectiveProxy({ environment, log });
  const diagnostics = new ProxyDiagnostics(environment);
  const systemResolver =
    deps.systemResolver ??
    new SystemProxyResolver({ environment, readSettings: async () => ({ bypass: [] }) });
  const runtime = createTestNetworkRuntime({
    log,
    getNoProxy: () => effectiveProxy.current.noProxy,
    systemProxyResolver: systemResolver.resolveProxy,
    ...options,
  });
  const controller = new ProxyController({
    environment,
    runtime,
    effectiveProxy,
    diagnostics,
    systemResolver,
    readSystemBypass: async () => [],
    getProbeUrl: () => 'data:,',
    log,
    ...deps,
  });
  return { controller, runtime, fetch: runtime.getFetch(), effectiveProxy, diagnostics };
}
