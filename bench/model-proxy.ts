// Measures how much later a streamed chunk reaches an engine through the model proxy than without it.
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { InProcessLocalModelProxy } from '#main/lib/agent-engines/model-proxy/model-proxy.ts';
import { silentLogger } from '#shared/logger.ts';
import { quantile, report } from './figures.ts';

const chunkCount = 1000;

async function sendChunks(response: ServerResponse): Promise<void> {
  response.writeHead(200, { 'content-type': 'text/event-stream' });
  for (let index = 0; index < chunkCount; index++) {
    const delta = { type: 'text_delta', text: `sent at ${performance.now()}` };
    response.write(`data: ${JSON.stringify({ type: 'content_block_delta', delta })}\n\n`);
    await sleep(2);
  }
  response.end('data: {"type":"message_stop"}\n\n');
}

const server = createServer((_request, response) => void sendChunks(response));
await once(server.listen(0, '127.0.0.1'), 'listening');
const serverUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`;

/** Returns the time within which 95 % of the chunks arrive after they were sent. */
async function measureDelay(baseUrl: string, apiKey: string): Promise<number> {
  const init = { method: 'POST', headers: { 'x-api-key': apiKey }, body: '{}' };
  const { body } = await fetch(`${baseUrl}/messages`, init);
  const delays: number[] = [];
  for await (const chunk of body ?? []) {
    const receivedAt = performance.now();
    const times = Buffer.from(chunk)
      .toString()
      .matchAll(/sent at ([\d.]+)/g);
    for (const [, sentAt] of times) delays.push(receivedAt - Number(sentAt));
  }
  return quantile(delays, 0.95);
}

const proxy = new InProcessLocalModelProxy({
  openUpstream: () => ({
    isGateway: true,
    resolve: async (endpoint) => ({
      url: `${serverUrl}/${endpoint}`,
      token: 'gateway-key',
      headers: {},
    }),
  }),
  fetch,
  turns: { getSnapshot: () => undefined },
  log: silentLogger,
});
const { baseUrl, apiKey } = await proxy.openRoute({ runtimeScopeId: 'bench' });
const direct = await measureDelay(serverUrl, 'gateway-key');
const proxied = await measureDelay(baseUrl, apiKey);
report({
  name: 'a chunk through the model proxy, 95th percentile',
  value: proxied,
  unit: 'ms',
  baseline: { name: 'straight from the server', value: direct },
  aim: direct + 2,
});
await proxy.close();
server.close().closeAllConnections();
