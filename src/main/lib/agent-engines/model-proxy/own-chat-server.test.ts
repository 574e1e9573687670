import { expect, test } from 'vitest';
import { startModelServer } from '#platform/agent-sdk/test/model-server.ts';
import { OwnChatServer } from './own-chat-server.ts';

const exchange = (chat: OwnChatServer, baseUrl: string, request: object) =>
  chat.exchange(Buffer.from(JSON.stringify(request)), {
    post: (body) => fetch(`${baseUrl}/v1/chat/completions`, { method: 'POST', body }),
    reportBrokenAnswer: (reason) => reason,
    signal: new AbortController().signal,
  });

test('a tool name of more than 64 characters is short for the server and whole for the engine', async () => {
  const name = `nk-builtin_${'x'.repeat(70)}`;
  const server = await startModelServer([
    ({ text }) => ({ calls: [{ name: /nk-builtin_\w+/.exec(text)![0], input: {} }] }),
  ]);
  const earlierCall = { id: 'one', type: 'function', function: { name, arguments: '{}' } };
  const request = {
    model: 'served',
    stream: true,
    tools: [{ type: 'function', function: { name, parameters: { type: 'object' } } }],
    messages: [
      { role: 'assistant', content: '', tool_calls: [earlierCall] },
      { role: 'tool', tool_call_id: 'one', content: 'Done' },
    ],
  };
  const response = await exchange(new OwnChatServer(), server.baseUrl, request);
  expect(server.received[0]?.rejection).toBeUndefined();
  expect(await response.text()).toContain(`"name":"${name}"`);
});

test('asks for a shorter answer once the server has refused a long one', async () => {
  const error =
    'max_tokens is too large: 32000. This model supports at most 16384 completion tokens, whereas you provided 32000.';
  const server = await startModelServer([{ status: 400, error }, { text: 'One' }, { text: 'Two' }]);
  const chat = new OwnChatServer();
  const messages = [{ role: 'user', content: 'Hello' }];
  const request = { model: 'served', stream: true, max_tokens: 32_000, messages };
  for (const answer of ['One', 'Two'])
    expect(await (await exchange(chat, server.baseUrl, request)).text()).toContain(answer);
  expect(server.received.map(({ body }) => body.max_tokens)).toEqual([32_000, 16_384, 16_384]);
});
