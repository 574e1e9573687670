import { createServer } from 'node:http';
import { expect, it, onTestFinished } from 'vitest';
import { listen, startProxy } from '#test/http-servers.ts';
import { createTestNetworkRuntime } from '#test/network.ts';

it('sends a proxy password outside Latin-1 as UTF-8', async () => {
  const port = await listen(createServer((_request, response) => response.end('ok')));
  const proxy = await startProxy({ 'service.test': port });
  const runtime = createTestNetworkRuntime();
  onTestFinished(() => runtime.reset());
  runtime.initialize({ proxy: proxy.url.replace('//', '//user:密码@') });
  expect(await (await runtime.getFetch()('http://service.test/')).text()).toBe('ok');
  expect(proxy.authorizations).toEqual([`Basic ${Buffer.from('user:密码').toString('base64')}`]);
});
