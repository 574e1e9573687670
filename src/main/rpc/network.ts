import { getCustomModelService } from '#main/lib/agent-engines/engines.ts';
import { getNetworkProber } from '#main/lib/network/probes/network-prober.ts';
import { createProbeTarget, getProbeTargets } from '#main/lib/network/probes/probe-targets.ts';
import { getProxyController } from '#main/lib/network/proxy/proxy-controller.ts';
import { describeProxy } from '#main/lib/network/transport/proxy-address.ts';
import type { ProbeTarget } from '#shared/network-probe.ts';
import { identityProcedure, publicProcedure, router } from './trpc.ts';

async function probe(
  signal: AbortSignal | undefined,
  listOwnTargets: () => ProbeTarget[] = () => [],
) {
  await getProxyController().whenSettled();
  const prober = getNetworkProber();
  const targets = [...getProbeTargets({}, prober.getRuntimeInfo()), ...listOwnTargets()];
  return prober.runProbe({ reason: 'user', targets, suppressAutoProbe: true, signal });
}

/** Returns the servers of the user's own models. */
function listModelTargets(): ProbeTarget[] {
  const info = getNetworkProber().getRuntimeInfo();
  const models = getCustomModelService().list();
  const servers = new Set(models.map(({ address }) => new URL(address).origin));
  return Array.from(servers, (url) =>
    createProbeTarget({ kind: 'custom', url, requireHttpSuccess: false }, info),
  );
}

export const networkProcedures = router({
  /** Returns the proxy in use, without its credentials. In the "system" mode it waits for the probe. */
  getProxyStatus: publicProcedure.query(async () => {
    const { effectiveProxyUrl = '', proxyApplyError } = await getProxyController().whenSettled();
    const proxy = URL.canParse(effectiveProxyUrl) ? new URL(effectiveProxyUrl) : undefined;
    return { proxy: proxy && describeProxy(proxy), hasFailed: proxyApplyError !== undefined };
  }),

  /** Probes the product's services and the servers of the user's own models. */
  runProbe: identityProcedure.query(({ signal }) => probe(signal, listModelTargets)),

  /** Probes only the product's services, also before sign-in. */
  probeServices: publicProcedure.query(({ signal }) => probe(signal)),
});
