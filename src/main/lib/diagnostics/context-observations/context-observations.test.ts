import { expect, it, onTestFinished, test, vi } from 'vitest';
import { createTestChat } from '#main/lib/chat-sessions/test/test-chat.ts';
import { createObservation, trackingEvent } from './tracking-event.ts';
import { type ObservationTurnInput, registerObservationTurn } from './observation-turn.ts';
import { observeContexts } from './start.ts';

const turn = { sessionId: 'session', subChatId: 'sub-chat', turnId: 'turn' };

function createInput(more: Partial<ObservationTurnInput> = {}): ObservationTurnInput {
  return {
    ...turn,
    runId: 'run',
    current: () => true,
    getEngine: () => 'opencode',
    readContextUsage: () => ({ totalTokens: 900, maxTokens: 1000, updatedAt: 1 }),
    ...more,
  };
}

it('names the source of each measurement', () => {
  const event = (name: string, attributes: Record<string, string | number>, engine?: string) =>
    trackingEvent({ ...turn, engine }, createObservation(name, attributes));
  expect(
    event('agent.context.budget', {
      'nk.context.scope': 'last_observed_context',
      'nk.context.input_budget_tokens': 1000,
      'nk.context.native_auto_compact': 'disabled',
    }),
  ).toMatchObject({
    event_type: 'agent_context_budget_observed',
    engine: 'unknown',
    context_source: 'cached_usage',
    budget_source: 'host_runtime',
    native_auto_compact: false,
  });
  expect(
    event('agent.context.budget', { 'nk.context.measurement_state': 'estimated' }, 'codex'),
  ).toMatchObject({
    engine: 'codex',
    context_source: 'host_estimate',
    budget_source: 'unknown',
    native_auto_compact: 'unknown',
  });
  const size = { 'nk.tool.result.returned_bytes': 5 };
  expect(event('agent.tool.result.size', size)).toMatchObject({
    event_type: 'agent_tool_result_size_observed',
    returned_bytes: 5,
    association_state: 'missing_public_id',
  });
  expect(event('agent.tool.result.size', { ...size, 'nk.tool.call.id': 'c' })).toMatchObject({
    tool_call_id: 'c',
    association_state: 'exact',
  });
});

it('observes one turn of a conversation, and not too many conversations', () => {
  const first = registerObservationTurn(createInput());
  expect(registerObservationTurn(createInput())).toBe(first);
  const others = Array.from({ length: 63 }, (_, index) =>
    registerObservationTurn(createInput({ subChatId: `other-${index}` })),
  );
  expect(registerObservationTurn(createInput({ subChatId: 'one-more' }))).toBeUndefined();
  const next = registerObservationTurn(createInput({ turnId: 'next' }));
  expect(next).toBeDefined();
  expect(next).not.toBe(first);
  expect(registerObservationTurn(createInput({ turnId: 'no id' }))).toBeUndefined();
  expect(registerObservationTurn(createInput({ current: () => false }))).toBeUndefined();
  for (const entry of [next, ...others]) entry?.finish();
});

it('repeats an event that has not arrived, unless the user has changed', async () => {
  let isCurrent = true;
  const send = vi.fn<(event: object) => Promise<boolean>>(async () => false);
  const backend = { current: () => isCurrent, retry: false, send };
  const observed = registerObservationTurn(createInput({ backend }))!;
  onTestFinished(() => observed.finish());
  observed.observe({ type: 'finish' });
  await vi.waitFor(() => expect(send).toHaveBeenCalledTimes(2));
  expect(send.mock.calls[0]).toMatchObject([{ used_tokens: 900, context_state: 'warning' }]);
  isCurrent = false;
  observed.observe({ type: 'tool-output-available', toolCallId: 'call', output: 'text' });
  await Promise.resolve();
  expect(send).toHaveBeenCalledTimes(2);
});

test('a traced turn shows how large the results of its tools are', async () => {
  const chat = await createTestChat();
  const record = vi.fn<(operation: object) => void>();
  let isTraced = false;
  const findTrace = () => (isTraced ? { record } : undefined);
  onTestFinished(observeContexts({ extensions: chat.extensions, traces: { findTrace } }));
  const ask = async (): Promise<void> => {
    chat.account.backend.models.arrange([
      { toolCalls: [{ name: 'Bash', input: { command: 'echo hello' } }] },
      { text: 'Done' },
    ]);
    await chat.submit('Go on');
    await chat.idle();
  };
  await ask();
  expect(record).not.toHaveBeenCalled();
  isTraced = true;
  await ask();
  expect(record).toHaveBeenCalledWith(
    expect.objectContaining({
      name: 'agent.tool.result.size',
      attributes: expect.objectContaining({
        'nk.tool.key': 'Bash',
        'nk.tool.result.returned_bytes': expect.any(Number) as number,
      }) as object,
    }),
  );
});
