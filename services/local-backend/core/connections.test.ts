import { gzipSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { applicationProxyHeader } from '#shared/address-map.ts';
import { startProxy, startServer } from '#test/http-servers.ts';
import { Connections } from './connections.ts';

test('requests use the proxy of the application, except into the local network', async () => {
  const port = await startServer((_incoming, outgoing) => void outgoing.end('found'));
  const proxy = await startProxy({ 'site.example': port });
  const connections = new Connections();
  const call = { headers: { [applicationProxyHeader]: proxy.url } };
  const fetch = connections.fetchBy(call);
  expect(await (await fetch('http://site.example/')).text()).toBe('found');
  expect(proxy.seen).toEqual(['CONNECT site.example:80']);
  const direct = connections.by({ headers: { [applicationProxyHeader]: '' } }, 'http://a.example/');
  expect(connections.by(call, 'http://192.168.1.5:8080/')).toBe(direct);
  expect(connections.by(call, 'http://192.168.example/')).not.toBe(direct);
});

test('a small response that unpacks to a huge one does not fill the memory', async () => {
  const packed = gzipSync(Buffer.alloc(100_000_000));
  const headers = { 'content-encoding': 'gzip' };
  const port = await startServer(
    (_incoming, outgoing) => void outgoing.writeHead(200, headers).end(packed),
  );
  const response = await new Connections().fetchBy({ headers: {} })(`http://127.0.0.1:${port}/`);
  await expect(response.blob()).rejects.toThrow('too large');
});
