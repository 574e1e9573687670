import { expect, test } from 'vitest';
import { applicationProxyHeader } from '#shared/address-map.ts';
import { startProxy, startServer } from '#test/http-servers.ts';
import { Connections } from './connections.ts';

test('requests use the proxy of the application, except into the local network', async () => {
  const port = await startServer((_incoming, outgoing) => void outgoing.end('found'));
  const proxy = await startProxy({ 'site.example': port });
  const fetch = new Connections().fetchBy({ headers: { [applicationProxyHeader]: proxy.url } });
  expect(await (await fetch('http://site.example/')).text()).toBe('found');
  const signal = AbortSignal.timeout(50);
  await expect(fetch('http://10.255.255.1:9/', { signal })).rejects.toThrow(/timeout|fetch failed/);
  expect(proxy.seen).toEqual(['CONNECT site.example:80']);
});
