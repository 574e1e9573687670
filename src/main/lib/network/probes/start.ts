import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { getNetworkRuntime } from '../network-runtime.ts';
import { AutoProbe, defaultAutoProbeConfig } from './auto-probe.ts';
import { getNetworkProber } from './network-prober.ts';
import { NETWORK_PROBE_OPERATION } from './probe-steps.ts';

/** Probes one of the product's services whenever a request to it fails, until disposed. */
export function startAutoProbes(): Dispose {
  const runtime = getNetworkRuntime();
  const probes = new AutoProbe({
    getNetworkTelemetryConfig: () => defaultAutoProbeConfig,
    runProbe: (options) => getNetworkProber().runProbe(options),
    log: createCategoryLogger('NetworkProbe'),
  });
  const stop = runtime.onAttemptFailed(({ url, operation, failure }) => {
    if (operation === NETWORK_PROBE_OPERATION || !failure || !URL.canParse(url)) return;
    const address = new URL(url);
    if (!runtime.describeHost(address).isManaged) return;
    void probes.startAutoProbe(failure.type, address.origin);
    probes.scheduleRecoveryProbe(failure.type, address.origin);
  });
  return () => {
    stop();
    probes.cancelRecoveryProbe();
  };
}
