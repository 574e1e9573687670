import { createServer } from 'node:net';
import { setImmediate } from 'node:timers/promises';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { SystemProxySettings } from '#main/lib/system/platform/system-proxy-settings.ts';
import { silentLogger } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { closedPort, listen, startProxy, startServer } from '#test/http-servers.ts';
import { createTestProxyNetwork } from '#test/network.ts';
import { startHttpProxy, startSocksProxy } from '#test/proxy-servers.ts';
import { ProxySuspicion } from '../transport/proxy-suspicion.ts';
import { ChromiumProxy } from './chromium-proxy.ts';
import { withProxyEnvironment } from './proxy-environment.ts';
import { normalizeSystemBypassRule, SystemProxyBypass } from './system-bypass.ts';
import { SystemProxyResolver } from './system-proxy-resolver.ts';
import { SystemProxy } from './system-proxy.ts';

/** Starts a server at an address that reaches this machine without matching a bypass rule. */
async function startTarget(): Promise<string> {
  return `http://0.0.0.0:${await startServer((_incoming, outgoing) => outgoing.end('hello'))}/`;
}

function systemWith(settings: Partial<SystemProxySettings>) {
  const readSettings = async () => ({ bypass: [], ...settings });
  return new SystemProxyResolver({ environment: {}, readSettings });
}

it.for([
  ['HTTP', startHttpProxy],
  ['SOCKS', startSocksProxy],
] as const)(
  'signs in to a real %s proxy with a password outside Latin-1',
  async ([, start], context) => {
    const target = await startTarget();
    const proxy = await start('密码пароль', context);
    const { controller, fetch, diagnostics } = createTestProxyNetwork();
    await controller.apply({ mode: 'manual', url: proxy.url });
    expect(await (await fetch(target)).text()).toBe('hello');
    await eventually(proxy.readLog).toContain(new URL(target).host);
    expect(JSON.stringify(diagnostics.getProxyDiagnosticsSnapshot())).not.toMatch(/密码|%E5/);

    await controller.apply({ mode: 'manual', url: proxy.url.replace('密码', '') });
    expect(
      await fetch(target).then(
        ({ ok }) => ok,
        () => false,
      ),
    ).toBe(false);
  },
);

it('holds requests until the system proxy has been probed, then restarts the engines', async () => {
  const [target, proxy] = [await startTarget(), await startProxy()];
  const { controller, fetch } = createTestProxyNetwork({
    systemResolver: systemWith({ http: new URL(proxy.url).host }),
    readSystemBypass: async () => ['*.Corp.test;<local>', '.corp.test'],
    getProbeUrl: () => `${target}ping`,
  });
  const disposeAgentRuntimesAfterProxyChange = vi.fn<() => Promise<void>>(async () => {});
  controller.registerAgentRuntimes({ disposeAgentRuntimesAfterProxyChange });
  await controller.apply({});
  await fetch(target);
  expect(proxy.seen).toEqual([`HEAD ${target}ping`, `GET ${target}`]);
  expect(disposeAgentRuntimesAfterProxyChange).toHaveBeenCalledOnce();
  const environment = withProxyEnvironment({ Http_Proxy: 'old', PATH: '/bin' }, controller.route);
  expect(environment).not.toHaveProperty('Http_Proxy');
  expect(environment).toMatchObject({
    PATH: '/bin',
    https_proxy: `${proxy.url}/`,
    NO_PROXY: 'localhost,127.0.0.1,::1,.corp.test',
    NODE_USE_ENV_PROXY: '1',
  });
});

it('takes up the system proxy of another network, and drops it after the return', async () => {
  const [target, proxy] = [await startTarget(), await startProxy()];
  const settings: Partial<SystemProxySettings> = {};
  const { controller, fetch, effectiveProxy } = createTestProxyNetwork({
    systemResolver: systemWith(settings),
    getProbeUrl: () => `${target}ping`,
  });
  await controller.apply({});
  await fetch(target);
  settings.http = new URL(proxy.url).host;
  await controller.followSystemProxy();
  await fetch(target);
  expect(proxy.seen).toEqual([`HEAD ${target}ping`, `GET ${target}`]);
  delete settings.http;
  await controller.followSystemProxy();
  expect(effectiveProxy.current.proxyUrl).toBeUndefined();
});

it('keeps the system proxy while the system does not say which it is', async () => {
  const proxy = await startProxy();
  const answers = [async () => ({ bypass: [], https: new URL(proxy.url).host })];
  const readSettings = (): Promise<SystemProxySettings> =>
    answers[0]?.() ?? Promise.reject(new Error('gsettings timed out'));
  const { controller, effectiveProxy } = createTestProxyNetwork({
    systemResolver: new SystemProxyResolver({ environment: {}, readSettings }),
  });
  await controller.apply({});
  await controller.whenSettled();
  const disposeAgentRuntimesAfterProxyChange = vi.fn<() => Promise<void>>(async () => {});
  controller.registerAgentRuntimes({ disposeAgentRuntimesAfterProxyChange });
  answers.pop();
  await controller.followSystemProxy();
  expect(effectiveProxy.current.proxyUrl).toBe(proxy.url);
  expect(disposeAgentRuntimesAfterProxyChange).not.toHaveBeenCalled();
});

it('notices within a minute that the system has a proxy now', async () => {
  const proxy = await startProxy();
  const settings: Partial<SystemProxySettings> = {};
  const { controller, effectiveProxy } = createTestProxyNetwork({
    systemResolver: systemWith(settings),
  });
  await controller.apply({});
  await controller.whenSettled();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  onTestFinished(controller.watchSystemProxy());
  settings.https = new URL(proxy.url).host;
  await vi.advanceTimersByTimeAsync(60_000);
  await eventually(() => effectiveProxy.current.proxyUrl).toBeDefined();
  expect(effectiveProxy.current).toMatchObject({ source: 'system', proxyUrl: proxy.url });
});

it('leaves out a system proxy that has died everywhere, until it is back', async () => {
  const port = await closedPort();
  const address = `http://127.0.0.1:${port}`;
  const proxy = createServer();
  await listen(proxy, port);
  const { controller, effectiveProxy } = createTestProxyNetwork({
    environment: { HTTP_PROXY: address },
  });
  const disposeAgentRuntimesAfterProxyChange = vi.fn<() => Promise<void>>(async () => {});
  controller.registerAgentRuntimes({ disposeAgentRuntimesAfterProxyChange });
  await controller.apply({ mode: 'system' });
  await controller.whenSettled();
  const listUses = () => {
    const { HTTPS_PROXY } = withProxyEnvironment({}, controller.route);
    return { shared: effectiveProxy.current.proxyUrl, programs: HTTPS_PROXY };
  };
  const uses = { shared: address, programs: `${address}/` };
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const follow = async (): Promise<void> => {
    let isDone = false;
    void controller.followSystemProxy().finally(() => (isDone = true));
    while (!isDone) {
      await setImmediate();
      await vi.advanceTimersByTimeAsync(10);
    }
  };
  await follow();
  expect(listUses()).toEqual(uses);
  expect(disposeAgentRuntimesAfterProxyChange).toHaveBeenCalledTimes(1);
  await new Promise((resolve) => proxy.close(resolve));
  await follow();
  expect(listUses()).toEqual({});
  await listen(createServer(), port);
  await follow();
  expect(listUses()).toEqual(uses);
  expect(disposeAgentRuntimesAfterProxyChange).toHaveBeenCalledTimes(3);
});

it.each([
  ['tcp', closedPort],
  [
    'end-to-end',
    () => listen(createServer((socket) => socket.on('error', () => {}).end('nonsense\r\n\r\n'))),
  ],
])('stays direct when the system proxy fails at the %s stage', async (stage, startBrokenProxy) => {
  const target = await startTarget();
  const environment = { HTTP_PROXY: `127.0.0.1:${await startBrokenProxy()}` };
  const { controller, fetch } = createTestProxyNetwork({ environment, getProbeUrl: () => target });
  await controller.apply({ mode: 'system' });
  expect(await (await fetch(target)).text()).toBe('hello');
  const { proxyApplyError } = await controller.whenSettled();
  expect(proxyApplyError).toMatch(`system_proxy_unreachable: ${stage}: `);
});

it.each(['system', 'direct'] as const)(
  'holds requests in the "%s" mode until it is ready',
  async (mode) => {
    const target = await startTarget();
    const { controller, fetch, runtime } = createTestProxyNetwork({ getProbeUrl: () => target });
    let release = (): void => {};
    const ready = new Promise<void>((resolve) => (release = resolve));
    await controller.apply({ mode }, 'startup', ready);
    const answer = fetch(target);
    await setImmediate();
    expect(runtime.getRecentAttempts()).toEqual([]);
    release();
    expect(await (await answer).text()).toBe('hello');
  },
);

it('drops the result of a probe that a newer setting has overtaken', async () => {
  const proxy = await startProxy();
  let answerProbe: (() => void) | undefined;
  const port = await startServer(
    (_incoming, outgoing) => (answerProbe = () => void outgoing.end()),
  );
  const { controller, effectiveProxy } = createTestProxyNetwork({
    environment: { HTTP_PROXY: proxy.url },
    getProbeUrl: () => `http://0.0.0.0:${port}`,
  });
  await controller.apply({ mode: 'system' });
  await eventually(() => answerProbe).toBeDefined();
  await controller.apply({ mode: 'manual', url: 'http://chosen.test:1' });
  answerProbe?.();
  await controller.whenSettled();
  expect(effectiveProxy.current).toMatchObject({
    source: 'manual',
    proxyUrl: 'http://chosen.test:1',
  });
});

it('bypasses a system proxy that has died, and reports the real route', async (context) => {
  const [target, proxy] = [await startTarget(), await startHttpProxy('secret', context)];
  const { controller, fetch, runtime } = createTestProxyNetwork({
    environment: { HTTP_PROXY: proxy.url },
    getProbeUrl: () => target,
  });
  const onLost = vi.fn<() => void>();
  runtime.onProxyLost(onLost);
  await controller.apply({ mode: 'system' });
  await (await fetch(target)).text();
  await proxy.stop();
  expect(await (await fetch(target, { method: 'POST', body: 'a' })).text()).toBe('hello');
  const routes = runtime.getRecentAttempts().map(({ resolution }) => resolution.source);
  expect(routes).toEqual(['proxy', 'direct']);
  expect(onLost).toHaveBeenCalledOnce();
});

it.each([
  ['is down', async () => `http://127.0.0.1:${await closedPort()}`],
  ['is a SOCKS proxy that is down', async () => `socks5://127.0.0.1:${await closedPort()}`],
  ['has an invalid address', async () => 'ftp://proxy.test'],
  ['has lost its address', async () => ''],
])('sends nothing directly when the manual proxy %s', async (_, getUrl) => {
  const respond = vi.fn<Parameters<typeof startServer>[0]>((_incoming, outgoing) => outgoing.end());
  const target = `http://0.0.0.0:${await startServer(respond)}/`;
  const { controller, fetch } = createTestProxyNetwork();
  await controller.apply({ mode: 'manual', url: await getUrl() });
  // The second request would follow a suspicion that the first one raised.
  await fetch(target).catch(() => {});
  await fetch(target).catch(() => {});
  expect(respond).not.toHaveBeenCalled();
});

it('uses a caller’s own connections only for hosts that need no proxy', async () => {
  const [target, proxy] = [await startTarget(), await startProxy()];
  let noProxy = '';
  const { controller, fetch } = createTestProxyNetwork({}, { getNoProxy: () => noProxy });
  await controller.apply({ mode: 'manual', url: proxy.url });
  const dispatcher = {
    dispatch: () => {
      throw new Error('used');
    },
  };
  await fetch(target, { dispatcher });
  expect(proxy.seen).toEqual([`GET ${target}`]);
  noProxy = new URL(target).hostname;
  await expect(fetch(target, { dispatcher })).rejects.toMatchObject({ cause: { message: 'used' } });
});

it('never suspects the fail-closed address of a system proxy', async () => {
  const target = await startTarget();
  const { controller, fetch, runtime } = createTestProxyNetwork();
  const change = { reason: 'test', label: 'test', isCurrent: () => true };
  await controller.applyEffectiveMainProxy('ftp://proxy.test', 'system', change);
  await expect(fetch(target)).rejects.toThrow('fetch failed');
  await expect(fetch(target)).rejects.toThrow('fetch failed');
  expect(runtime.getNetworkDiagnosticsState().proxyRoutes).toEqual({
    [new URL(target).host]: { successes: 0, failures: 2 },
  });
});

it('suspects a proxy only until it listens again', async () => {
  const port = await closedPort();
  const suspicion = new ProxySuspicion({
    proxy: new URL(`http://127.0.0.1:${port}`),
    log: silentLogger,
  });
  expect(await suspicion.confirmUnreachable()).toBe(true);
  expect(await suspicion.runProxyHealthProbe()).toBe(false);
  await listen(createServer(), port);
  expect(await suspicion.runProxyHealthProbe()).toBe(true);
  expect(await suspicion.confirmUnreachable()).toBe(false);
});

it.each([
  ['PROXY h:8080; DIRECT', 'http://h:8080'],
  ['socks4 h:1080', 'socks5h://h:1080'],
  ['HTTPS h:443', 'http://h:443'],
  ['SOCKS h:1080', undefined],
  ['DIRECT; PROXY h:1', undefined],
])('reads the system’s answer "%s" after a failed query', async (answer, expected) => {
  const resolveProxy = vi.fn<() => Promise<string>>();
  resolveProxy.mockRejectedValueOnce(new Error('busy')).mockResolvedValue(answer);
  const system = new SystemProxy({
    environment: {},
    resolveProxy,
    getProbeUrl: () => 'https://a.test',
    async testProxy() {},
    diagnostics: { setSystemProxyAnswer() {} },
    log: silentLogger,
  });
  expect(await system.resolveSystemProxyUrl(() => true)).toBe(expected);
});

it.each([
  ['*.Example.COM:0080', '.example.com:80'],
  ['bücher.test', 'xn--bcher-kva.test'],
  ['::1', '[::1]'],
  ['*', '*'],
  ['a.test:70000', undefined],
  ['[nonsense]', undefined],
  ['a b', undefined],
  ['169.254/16', '169.254.0.0/16'],
  ['192.168.*', '192.168.0.0/16'],
  ['10.0.0.0/8', '10.0.0.0/8'],
  ['10.300.*', undefined],
  ['10.0.0.0/33', undefined],
  ['a*.test', undefined],
])('normalises the bypass rule "%s"', (rule, expected) => {
  expect(normalizeSystemBypassRule(rule)).toBe(expected);
});

it('goes past the system proxy to hosts without a domain, if the system says so', async () => {
  const proxies = { http: 'h:80', https: 'h:80' };
  const answers = [['10.*;<local>'], []].map((bypass) =>
    Promise.all(
      ['http://wiki/page', 'https://a.test/', 'http://[fd00::1]/'].map(
        systemWith({ ...proxies, bypass }).resolveProxy,
      ),
    ),
  );
  expect(await Promise.all(answers)).toEqual([
    ['DIRECT', 'PROXY h:80', 'PROXY h:80'],
    ['PROXY h:80', 'PROXY h:80', 'PROXY h:80'],
  ]);
});

it('drops system exceptions that arrive after the mode has changed', async () => {
  const bypass = new SystemProxyBypass(async () => ['a.test']);
  await Promise.all(['system', 'manual'].map((mode) => bypass.refreshSystemProxyBypass(mode)));
  expect(bypass.value).toBe('');
});

it('announces a snapshot once, also past a failing listener', async () => {
  const { effectiveProxy } = createTestProxyNetwork();
  const seen: string[] = [];
  effectiveProxy.onChange(() => Promise.reject(new Error('broken')));
  effectiveProxy.onChange(({ source }) => seen.push(source));
  for (const proxyUrl of ['http://a:1', 'http://a:1', undefined]) {
    effectiveProxy.updateEffectiveProxySnapshot({ source: 'manual', proxyUrl }, 'test');
  }
  expect(seen).toEqual([]);
  await eventually(() => seen).toEqual(['manual', 'direct']);
});

it('gives every browser session the proxy without its password, and names those that fail', async () => {
  const applied: Record<string, unknown> = {};
  const browser = new ChromiumProxy({
    getSession: (name) => ({
      async setProxy(proxy) {
        if (name === 'default') throw new Error('gone');
        applied[name] = proxy;
      },
    }),
    log: silentLogger,
  });
  const config = { mode: 'manual', proxyUrl: 'socks5h://me:secret@h:9' } as const;
  await expect(browser.applyChromiumProxy(config)).rejects.toThrow('default: gone');
  await browser.registerChromiumProxyPartition('site');
  const proxy = { mode: 'fixed', server: 'socks5://h:9' };
  expect(applied).toEqual({ 'persist:main': proxy, site: proxy });
});
