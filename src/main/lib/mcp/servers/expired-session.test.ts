import { expect, test } from 'vitest';
import { eventually } from '#test/eventually.ts';
import { startHttpEchoServer } from '../test/http-echo-server.ts';
import { startTestRuntime } from '../test/runtime.ts';

test('an expired session repeats the calls that the server refused, but not one that it had accepted', async () => {
  const server = await startHttpEchoServer();
  const { runtime, service, scope, waitFor } = await startTestRuntime();
  const headers = { authorization: 'Bearer open' };
  await service.createCustomMcpServer(scope!, 'echo', { url: server.url, headers });
  await waitFor('echo', 'connected');
  const instance = runtime.pool.instances.target(scope!, 'echo');
  const say = (text: string) => instance.callTool('echo', { text }, new AbortController().signal);

  let release!: () => void;
  server.holdNextCall(new Promise((resolve) => (release = resolve)));
  const accepted = say('accepted');
  await eventually(() => server.requests.map(({ method }) => method)).toContain('tools/call');
  server.forgetSessions();
  await Promise.all([say('first'), say('second')]);
  release();

  expect(await accepted).toMatchObject({ content: [{ text: 'accepted' }] });
  expect(server.executed.toSorted()).toEqual(['accepted', 'first', 'second']);
});
