import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installLocalIdentitySource } from '#main/auth/identity/scope.ts';
import type { Message } from '#shared/messages/message.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import { type ConversationFact, SessionMessageTurnProjector } from './turn-projector.ts';

const identityScope = { identityKey: 'me', identityVersion: 1, activationId: 'a' };
let activeScope: typeof identityScope | undefined;
let saved: Message[];
let facts: ConversationFact[];
let searched: number[];
let uninstall: () => void;

beforeEach(() => {
  vi.useFakeTimers();
  activeScope = identityScope;
  [saved, facts, searched] = [[], [], []];
  uninstall = installLocalIdentitySource({
    get activeScope() {
      return activeScope;
    },
    pausedScope: undefined,
    requireScope: () => identityScope,
    waitForScope: async () => {},
  });
});
afterEach(() => {
  uninstall();
  vi.useRealTimers();
});

function createProjector(): SessionMessageTurnProjector {
  return new SessionMessageTurnProjector(
    { chatId: 'c', subChatId: 's', assistantMessageId: 'm', identityScope },
    {
      messages: { saveMessage: ({ message }) => void saved.push(message) },
      publishFact: (_subChatId, make) => void facts.push(make()),
      vault: {
        projectionMetadataCacheKey: () => 'key',
        projectionMetadata: (parts, _subChatId, known) => {
          searched.push(parts.length);
          const found = JSON.stringify(parts).match(/§\w+/g) ?? [];
          return { sensitiveProtection: { identityHash: 'h', surrogates: [...known, ...found] } };
        },
      },
    },
  );
}

const say = (id: string, delta: string): SessionEvent[] => [
  { type: 'text-delta', id, delta },
  { type: 'text-end', id },
];

test('the running message is saved now and then, and at the end with its outcome', () => {
  const projector = createProjector();
  for (const event of [...say('1', 'One §a'), ...say('2', 'Two')]) projector.project(event);
  expect(saved).toEqual([]);
  vi.advanceTimersByTime(1000);
  projector.project({ type: 'text-delta', id: '3', delta: 'Thr' });
  vi.advanceTimersByTime(1000);
  expect(saved.map(({ parts }) => parts.map((part) => 'text' in part && part.text))).toEqual([
    ['One §a', 'Two'],
    ['One §a', 'Two', 'Thr'],
  ]);
  const protection = { identityHash: 'h', surrogates: ['§a'] };
  expect(saved[1]?.metadata).toEqual({
    status: 'streaming',
    taskStatus: 'running',
    sensitiveProtection: protection,
  });
  // Only what is new is searched while the message grows, everything at its end.
  projector.flushAssistantSnapshot('completed', 'completed');
  expect(searched).toEqual([2, 1, 3]);
  expect(saved[2]?.metadata).toMatchObject({ status: 'completed', taskStatus: 'completed' });
  vi.advanceTimersByTime(10_000);
  expect(saved).toHaveLength(3);
});

test('nothing is written for another identity or after the message was discarded', () => {
  const projector = createProjector();
  projector.project({ type: 'text-delta', id: '1', delta: 'One' });
  activeScope = { ...identityScope, activationId: 'b' };
  vi.advanceTimersByTime(1000);
  expect(() => projector.flushAssistantSnapshot('completed')).toThrow('IDENTITY_SCOPE_STALE');
  activeScope = identityScope;
  projector.project({ type: 'text-delta', id: '1', delta: 'Two' });
  projector.discard();
  projector.project({ type: 'text-delta', id: '1', delta: 'Three' });
  vi.advanceTimersByTime(10_000);
  expect(saved).toEqual([]);
});

test('observers learn of the message, and of what the user has to decide', () => {
  const projector = createProjector();
  projector.project({ type: 'text-start', id: '1' });
  projector.project({ type: 'ask-user-question-result', toolUseId: 't', answers: {} });
  expect(facts.map((fact) => fact.kind)).toEqual(['interaction', 'message-patch', 'interaction']);
});
