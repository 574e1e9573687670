import { getCustomModelService } from '#main/lib/agent-engines/engines.ts';
import { getNetworkProber } from '#main/lib/network/probes/network-prober.ts';
import { createProbeTarget, getProbeTargets } from '#main/lib/network/probes/probe-targets.ts';
import { getProxyController } from '#main/lib/network/proxy/proxy-controller.ts';
import { describeProxy } from '#main/lib/network/transport/proxy-address.ts';
import { identityProcedure, router } from './trpc.ts';

export const networkProcedures = router({
  /** Returns the proxy in use, without its credentials. In the "system" mode it waits for the probe. */
  getProxyStatus: identityProcedure.query(async () => {
    const { effectiveProxyUrl = '', proxyApplyError } = await getProxyController().whenSettled();
    const proxy = URL.canParse(effectiveProxyUrl) ? new URL(effectiveProxyUrl) : undefined;
    return { proxy: proxy && describeProxy(proxy), hasFailed: proxyApplyError !== undefined };
  }),

  /** Probes the product's services and the servers of the user's own models. */
  runProbe: identityProcedure.query(async ({ signal }) => {
    await getProxyController().whenSettled();
    const prober = getNetworkProber();
    const info = prober.getRuntimeInfo();
    const models = getCustomModelService().list();
    const servers = new Set(models.map(({ address }) => new URL(address).origin));
    const ownTargets = Array.from(servers, (url) =>
      createProbeTarget({ kind: 'custom', url, requireHttpSuccess: false }, info),
    );
    const targets = [...getProbeTargets({}, info), ...ownTargets];
    return prober.runProbe({ reason: 'user', targets, suppressAutoProbe: true, signal });
  }),
});
