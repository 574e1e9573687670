import { expect, test } from 'vitest';
import { startModelServer } from '#platform/agent-sdk/test/model-server.ts';
import { OwnChatServer } from './own-chat-server.ts';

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
  const response = await new OwnChatServer().exchange(Buffer.from(JSON.stringify(request)), {
    post: (body) => fetch(`${server.baseUrl}/v1/chat/completions`, { method: 'POST', body }),
    reportBrokenAnswer: (reason) => reason,
    signal: new AbortController().signal,
  });
  expect(server.received[0]?.rejection).toBeUndefined();
  expect(await response.text()).toContain(`"name":"${name}"`);
});
