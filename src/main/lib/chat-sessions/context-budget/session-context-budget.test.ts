import { expect, test } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { buildNormalizedMessages } from './normalized-messages.ts';
import { SessionContextBudgetService } from './session-context-budget-service.ts';

function evaluate(
  texts: string[],
  more: { currentUserMessage?: string; offloadHistory?: () => string } = {},
) {
  return new SessionContextBudgetService({ log: silentLogger }).evaluate({
    subChatId: 's',
    route: {
      harness: 'dovri-cli',
      apiProtocol: 'anthropic',
      limits: { contextWindow: 300, maxOutputTokens: 100 },
      catalogVersion: '1',
      catalogScopeId: 'scope',
    },
    history: texts.map((content) => ({ role: 'user', content })),
    currentUserMessage: 'Hi',
    ...more,
  });
}

const [older, newer] = ['a'.repeat(200), 'b'.repeat(200)];

test.each([
  ['pass-through', ['a  b'], {}, ['a  b']],
  ['host-checkpoint', [`a${' '.repeat(400)}b`], {}, ['a b']],
  ['host-checkpoint', [older, newer], {}, [newer]],
  ['offloaded', [older, newer], { offloadHistory: () => 'See file' }, ['See file', newer]],
])('fits the history into the budget: %s', (action, texts, more, expected) => {
  const decision = evaluate(texts, more);
  expect(decision).toMatchObject({ action, inputBudgetTokens: 100 });
  expect(decision.history.map(({ content }) => content)).toEqual(expected);
  expect(decision.estimatedInputTokens).toBeLessThanOrEqual(100);
  expect(decision.checkpoint === undefined).toBe(action === 'pass-through');
});

test('fails when the message or the latest history cannot fit', () => {
  expect(() => evaluate([], { currentUserMessage: older + newer })).toThrow('input_too_large');
  expect(() => evaluate([older + newer])).toThrow('session_context_recovery_unavailable');
});

test('orders the input and counts only inline attachments', () => {
  const attachments = (['path-reference', 'inline'] as const).map((representation) => ({
    id: representation,
    description: 'File',
    representation,
    estimatedTokens: 10.2,
  }));
  const input = { systemPrompt: 'Rules', attachments, currentUserMessage: 'Hi' };
  expect(buildNormalizedMessages(input, [{ role: 'assistant', content: 'Hello' }])).toMatchObject([
    { kind: 'system-prompt', required: true },
    { kind: 'history', required: false, originalIndex: 0 },
    { id: 'attachment:path-reference', attachmentTokens: 0 },
    { id: 'attachment:inline', attachmentTokens: 11 },
    { kind: 'current-user' },
  ]);
});
