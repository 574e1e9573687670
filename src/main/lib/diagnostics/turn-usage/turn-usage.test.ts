import { expect, it, onTestFinished } from 'vitest';
import { createTestChat } from '#main/lib/chat-sessions/test/test-chat.ts';
import type { TrackingEvent } from '#main/lib/observability/tracking-transport.ts';
import { AgentToolCallTrackingService } from './tool-call-tracking.ts';
import { TrackingTurnReporter } from './turn-reporter.ts';
import { followTurnUsage } from './turn-usage.ts';

async function followChat({ isReported = true } = {}) {
  const chat = await createTestChat();
  const events: TrackingEvent[] = [];
  const track = (event: TrackingEvent): void => void events.push(event);
  const tracking = new AgentToolCallTrackingService({ track });
  const reporter = new TrackingTurnReporter();
  reporter.init({ track });
  const stop = followTurnUsage({
    extensions: chat.extensions,
    isReported: () => isReported,
    track,
    tracking: () => tracking,
    getReporter: () => reporter,
    describeContext: ({ hostTurnId, subChatId, engineSessionId, route }) => ({
      turnId: hostTurnId,
      subChatId,
      sessionId: engineSessionId,
      harness: route?.harness,
    }),
    describeKit: () => kit,
    describeResource: () => undefined,
  });
  onTestFinished(stop);
  return { chat, events };
}

const kit = {
  resource_type: 'kit',
  resource_id: 'kit:market:hr',
  resource_name: 'hr',
  resource_origin: 'installed',
};
const toolCall = { name: 'Read', input: { file_path: '/nowhere.txt' } };

it('reports a turn with its calls and its end, and nothing that was written', async () => {
  const { chat, events } = await followChat();
  chat.account.backend.models.arrange([{ toolCalls: [toolCall] }, { text: 'Ms Secret.' }]);
  await chat.submit('Who is Ms Secret?');
  await chat.idle();
  const turnId = events[0]!.turn_id;
  expect(events.map(({ event_type, result, status }) => [event_type, result ?? status])).toEqual([
    ['chat_task_start', undefined],
    ['module_resource_used', undefined],
    ['tool_agent_call_start', undefined],
    ['tool_agent_call_result', 'failure'],
    ['chat_task_complete', 'success'],
    ['chat_task_terminal', 'completed'],
  ]);
  expect(events.every((event) => event.turn_id === turnId)).toBe(true);
  expect(events.at(-1)).toMatchObject({ input_tokens: expect.any(Number), tool_call_count: 1 });
  expect(events[1]).toMatchObject({ ...kit, usage_type: 'task_context' });
  expect(events[3]).toMatchObject({
    tool_family: 'engine',
    tool_key: 'Read',
    entry_source: 'desktop',
  });
  expect(JSON.stringify(events)).not.toMatch(/Secret|nowhere/);
});

it('reports why a turn has failed', async () => {
  const { chat, events } = await followChat();
  chat.account.backend.faultInjector.arrange([
    { path: '/v1/messages', status: 500 },
    { path: '/v1/messages', status: 400, times: 5 },
  ]);
  await chat.submit('Hello');
  await chat.idle();
  expect(events.at(-2)).toMatchObject({
    event_type: 'chat_task_failed',
    result: 'failure',
    error_stage: 'task_execution',
    retry_count: 1,
    retry_exhausted: true,
  });
});

it('reports nothing while nobody receives it', async () => {
  const { chat, events } = await followChat({ isReported: false });
  await chat.submit('Hello');
  await chat.idle();
  expect(events).toEqual([]);
});
