import { expect, it } from 'vitest';
import { EffectiveProxy } from '#main/lib/network/proxy/proxy-snapshot.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { WorkerProxy } from './worker-proxy.ts';

function createWorker() {
  const proxies: unknown[] = [];
  const callInternalTool = async (_tool: string, { proxyUrl }: Record<string, unknown>) => {
    proxies.push(proxyUrl);
    return { reply: {}, isError: false };
  };
  return { proxies, isLost: false, callInternalTool };
}

it('passes changes on to the latest worker, even before its tools are offered', () =>
  runWithTestIdentity(async () => {
    const effectiveProxy = new EffectiveProxy({ environment: {}, log });
    const change = (proxyUrl: string) =>
      effectiveProxy.updateEffectiveProxySnapshot({ source: 'manual', proxyUrl }, 'changed');
    const proxy = new WorkerProxy({
      label: 'Google',
      followsProxy: () => true,
      effectiveProxy,
      log,
    });
    const [old, latest] = [createWorker(), createWorker()];
    proxy.ensureProxySubscription(testIdentityScope('ann'));
    await proxy.attach(old);
    change('http://first:1');
    await eventually(() => old.proxies).toEqual([undefined, 'http://first:1']);
    await proxy.attach(latest);
    change('http://second:1');
    await eventually(() => latest.proxies).toEqual(['http://first:1', 'http://second:1']);
    expect(old.proxies).toHaveLength(2);
  }, 'ann'));
