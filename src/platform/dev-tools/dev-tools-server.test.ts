import { once } from 'node:events';
import { expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { serveDevTools } from './dev-tools-server.ts';

test.each([
  ['while they load', false],
  ['after they have connected', true],
])('tools that the user closes %s end their use', async (_time, hasConnected) => {
  const use = new AbortController();
  const url = await serveDevTools({
    frontEnd: 'js_app',
    signal: use.signal,
    connect: () => async () => ({}),
    onLeft: () => use.abort(),
    ...(!hasConnected && { connectTimeoutMs: 1 }),
  });
  if (hasConnected) {
    const address = `ws://${new URL(url).searchParams.get('ws')}`;
    const tools = new WebSocket(address, { origin: 'devtools://devtools' });
    await once(tools, 'open');
    tools.close();
  }
  await expect.poll(() => use.signal.aborted).toBe(true);
});
