import type { IncomingHttpHeaders } from 'node:http';
import { expect, test } from 'vitest';
import { startServer } from '#test/http-servers.ts';
import { requestCloudTaskHttp } from './cloud-task-http.ts';

test('sends one request with an id, and accepts only a short answer from the service itself', async () => {
  const requests: { url?: string; headers: IncomingHttpHeaders }[] = [];
  const port = await startServer(({ url, headers }, response) => {
    requests.push({ url, headers });
    if (url === '/api/moved') response.writeHead(302, { location: '/api/list' });
    if (url === '/api/refused') response.writeHead(403);
    response.end(url === '/api/long' ? JSON.stringify('a'.repeat(200)) : '{"reason":"none"}');
  });
  const send = (path: string, options?: Parameters<typeof requestCloudTaskHttp>[3]) =>
    requestCloudTaskHttp(
      'CloudTest',
      'list',
      {
        baseUrl: `http://127.0.0.1:${port}/api/`,
        path,
        params: path === 'list' ? { id: [1, 2] } : {},
        maxBytes: 100,
      },
      { fetch, ...options },
    );
  expect(await send('list')).toEqual({ status: 200, data: { reason: 'none' } });
  expect(requests[0]?.url).toBe('/api/list?id=1&id=2');
  expect(requests[0]?.headers['x-request-id']).toMatch(/^[\da-f-]{36}$/);
  await expect(send('moved')).rejects.toThrow(TypeError);
  await expect(send('long')).rejects.toThrow('BODY_TOO_LARGE');
  await expect(send('refused')).rejects.toMatchObject({ status: 403, payload: { reason: 'none' } });
  const validate = (): void => {
    throw new Error('No items');
  };
  await expect(send('list', { validate })).rejects.toThrow('No items');
});
