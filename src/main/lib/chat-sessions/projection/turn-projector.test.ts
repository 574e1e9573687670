import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installLocalIdentitySource } from '#main/auth/identity/scope.ts';
import { closeDatabase, initDatabase } from '#main/lib/data/db/database.ts';
import { connectDatabase } from '#main/lib/data/db/open-database.ts';
import type { ConversationFact } from '#main/lib/data/session-history/conversation-facts.ts';
import { getMessageById } from '#main/lib/data/messages/message-lookups.ts';
import { saveMessage } from '#main/lib/data/messages/message-writes.ts';
import { MessagePartProjectionAccumulator } from '#shared/messages/message-accumulator.ts';
import type { Message } from '#shared/messages/message.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { SessionMessageTurnProjector } from './turn-projector.ts';

const identityScope = { identityKey: 'me', identityVersion: 1, activationId: 'a' };
let activeScope: typeof identityScope | undefined;
let saved: Message[];
let canSave: boolean;
let facts: ConversationFact[];
let uninstall: () => void;

beforeEach(() => {
  vi.useFakeTimers();
  activeScope = identityScope;
  [saved, facts, canSave] = [[], [], true];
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
      messages: {
        saveMessage({ message }) {
          if (!canSave) throw new Error('The disk is full');
          saved.push(message);
        },
      },
      publishFact: (_subChatId, make) => void facts.push(make()),
    },
  );
}

const say = (id: string, delta: string): SessionEvent[] => [
  { type: 'text-delta', id, delta },
  { type: 'text-end', id },
];

test('the running message is saved now and then, and at the end with its outcome', () => {
  const projector = createProjector();
  for (const event of [...say('1', 'One'), ...say('2', 'Two')]) projector.project(event);
  expect(saved).toEqual([]);
  vi.advanceTimersByTime(1000);
  projector.project({ type: 'text-delta', id: '3', delta: 'Thr' });
  vi.advanceTimersByTime(1000);
  expect(saved.map(({ parts }) => parts.map((part) => 'text' in part && part.text))).toEqual([
    ['One', 'Two'],
    ['One', 'Two', 'Thr'],
  ]);
  expect(saved[1]?.metadata).toEqual({ status: 'streaming', taskStatus: 'running' });
  projector.flushAssistantSnapshot('completed', 'completed');
  expect(saved[2]?.metadata).toMatchObject({ status: 'completed', taskStatus: 'completed' });
  vi.advanceTimersByTime(10_000);
  expect(saved).toHaveLength(3);
});

test('nothing is written for another identity', () => {
  const projector = createProjector();
  projector.project({ type: 'text-delta', id: '1', delta: 'One' });
  activeScope = { ...identityScope, activationId: 'b' };
  vi.advanceTimersByTime(1000);
  expect(() => projector.flushAssistantSnapshot('completed')).toThrow('IDENTITY_SCOPE_STALE');
  expect(saved).toEqual([]);
});

test('the card of an online resource is stored before it is shown', () => {
  const projector = createProjector();
  const link = {
    type: 'artifact-link-available' as const,
    artifactId: 'l',
    eventData: {
      resourceType: 'document',
      resourceId: 'r',
      targetUrl: 'https://example.com/d',
      _meta: { tool_call_id: 't' },
    },
  };
  expect(projector.commitArtifactLinkForDelivery(link)).toBe(true);
  expect(saved.at(-1)?.parts).toMatchObject([{ type: 'artifact-link', artifactId: 'l' }]);
  canSave = false;
  expect(projector.commitArtifactLinkForDelivery({ ...link, artifactId: 'm' })).toBe(false);
  expect(saved).toHaveLength(1);
});

test('observers learn of the message, and of what the user has to decide', () => {
  const projector = createProjector();
  projector.project({ type: 'text-start', id: '1' });
  projector.project({ type: 'ask-user-question-result', toolUseId: 't', answers: {} });
  expect(facts.map((fact) => fact.kind)).toEqual(['interaction', 'message-patch', 'interaction']);
});

test('a turn reads back after a restart as the pages have shown it', () => {
  const file = openTestDatabase().$client.name;
  const conversation = createTestConversation();
  const call = { toolCallId: 't', toolName: 'Bash', parentToolUseId: null };
  const turn: SessionEvent[] = [
    { type: 'reasoning', toolCallId: 'r', text: 'Hm ', parentToolUseId: null },
    { type: 'reasoning-delta', toolCallId: 'r', delta: 'so "it" is' },
    ...say('1', '列出 files\u2028\0 👩‍👩‍👧'),
    { type: 'tool-input-start', ...call },
    { type: 'tool-input-available', ...call, input: { command: 'ls' } },
    { type: 'tool-output-available', toolCallId: 't', output: { stdout: 'a\nb', exitCode: 0 } },
    { type: 'message-metadata', messageMetadata: { traceId: 'trace' } },
    { type: 'text-delta', id: '2', delta: 'cut o' },
  ];
  const shown = new MessagePartProjectionAccumulator();
  runWithTestIdentity(() => {
    const projector = new SessionMessageTurnProjector(
      { ...conversation, assistantMessageId: 'm', identityScope: testIdentityScope() },
      { messages: { saveMessage }, publishFact: () => {} },
    );
    for (const event of turn) {
      shown.apply(event);
      projector.project(event);
      projector.flushAssistantSnapshot();
    }
  });
  closeDatabase();
  initDatabase({ consume: () => connectDatabase(file) });
  const stored = runWithTestIdentity(() => getMessageById(conversation.subChatId, 'm'));
  expect(stored?.parts).toEqual(shown.getProjectedPartsSnapshot());
  expect(stored?.metadata).toMatchObject({ ...shown.getMetadata(), status: 'streaming' });
});
