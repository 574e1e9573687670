import { expect, test } from 'vitest';
import { createTestChat } from '#main/lib/chat-sessions/test/test-chat.ts';
import { observeConversation } from '#main/lib/data/session-history/conversation-facts.ts';
import { validWebAgentEvent } from '#shared/embedded-apps/agent-event-records.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { LocalEventProjection } from './local-event-projection.ts';

interface Fragment {
  _meta: { local: { fragmentId: string; index: number; count: number; json: string } };
}

test('a running turn becomes valid records, without repeating what was reported', () => {
  const projection = new LocalEventProjection({
    sessionId: 's',
    idPrefix: 'p',
    t: createTranslator('en'),
  });
  const apply = (fact: Parameters<typeof projection.apply>[0]) => {
    const records = projection.apply(fact);
    expect(records.filter((record) => !validWebAgentEvent(record))).toEqual([]);
    return records;
  };
  const show = (...parts: object[]) =>
    apply({
      kind: 'message-patch',
      hostTurnId: 't',
      message: { id: 'm', role: 'assistant', parts: parts as MessagePart[], metadata: {} },
    });
  const call = { type: 'tool-Read', toolCallId: 'c', toolName: 'Read', state: 'input-available' };
  const updates = [
    show({ type: 'text', text: 'Hel' }),
    show({ type: 'text', text: 'Hello' }, call),
    show({ type: 'text', text: 'Hello' }, call),
    show({ type: 'text', text: 'Hello' }, { ...call, state: 'output-available', output: 'x' }),
  ].map((records) => records.map(({ update }) => update));
  expect(updates).toMatchObject([
    [{ messageId: 'm#0', content: { text: 'Hel' } }],
    [{ content: { text: 'lo' } }, { sessionUpdate: 'tool_call', status: 'in_progress' }],
    [],
    [{ sessionUpdate: 'tool_call_update', status: 'completed' }],
  ]);

  const large = { type: 'text', text: '"é'.repeat(100_000) };
  const fragments = show({ type: 'text', text: 'Hello' }, large);
  expect(fragments.map(({ seqId }) => seqId)).toEqual(fragments.map((_, index) => 5 + index));
  const pieces = fragments.map(({ update }) => (update as unknown as Fragment)._meta.local);
  expect(pieces).toMatchObject(
    pieces.map((_, index) => ({ fragmentId: 'p:fragment:5', index, count: pieces.length })),
  );
  const whole = JSON.parse(pieces.map(({ json }) => json).join('')) as object;
  expect(whole).toMatchObject({ messageId: 'm#1', content: large });

  const end = { kind: 'terminal', status: 'completed' } as const;
  expect(apply({ ...end, hostTurnId: 't' })).toMatchObject([
    {
      type: 'result',
      sub_type: 'prompt_response',
      turnId: 't',
      result: { stopReason: 'end_turn' },
    },
  ]);
  expect(apply({ ...end, hostTurnId: 't' })).toEqual([]);
  expect(apply({ ...end, hostTurnId: 'u', status: 'failed' })).toMatchObject([
    { type: 'error', sub_type: null, error: { code: -32603 } },
  ]);
  expect(() => projection.apply({ kind: 'invalidated', code: 'rollback' })).toThrow(
    'HISTORY_STALE',
  );
});

test('a conversation reports its turn from the beginning to the end', async () => {
  const chat = await createTestChat();
  chat.account.backend.models.arrange([{ text: 'Hello.' }]);
  const t = createTranslator('en');
  const projection = new LocalEventProjection({ sessionId: 'sub-chat', idPrefix: 'p', t });
  const reported: unknown[] = [];
  const stop = chat.asUser(() =>
    observeConversation('sub-chat', (fact) => {
      if (fact.kind === 'invalidated') return;
      for (const { update, result } of projection.apply(fact)) reported.push(update ?? result);
    }),
  );
  await chat.submit('Hi');
  await chat.idle();
  stop();
  const texts = reported.map((record) => JSON.stringify(record));
  expect(texts.at(0)).toContain('"status":"running"');
  expect(texts.join('')).toContain('"text":"Hello."');
  expect(texts.some((text) => text.includes('"stopReason":"end_turn"'))).toBe(true);
  expect(texts.at(-1)).toContain('"status":"idle"');
  expect(texts.join('')).not.toContain('Hi');
});
