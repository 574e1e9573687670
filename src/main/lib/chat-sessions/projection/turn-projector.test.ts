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
import type { ArtifactMetricsTurn, TurnProjectorDependencies } from './projector-dependencies.ts';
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

function createProjector(
  deps: Partial<TurnProjectorDependencies> = {},
): SessionMessageTurnProjector {
  return new SessionMessageTurnProjector(
    { chatId: 'c', subChatId: 's', assistantMessageId: 'm', identityScope, presentationId: 'turn' },
    {
      ...deps,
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

test('the running message is saved periodically, and at the end with its outcome', () => {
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
  projector.flushAssistantSnapshot('turn-ended', true, 'completed', 'completed');
  expect(saved[2]?.metadata).toMatchObject({ status: 'completed', taskStatus: 'completed' });
  vi.advanceTimersByTime(10_000);
  expect(saved).toHaveLength(3);
});

test('the cards of files are saved at once and together, so that the files can be opened', () => {
  const projector = createProjector();
  for (const path of ['/home/ann/offer.md', '/home/ann/prices.md']) {
    const artifact = {
      artifactId: path,
      path,
      disposition: 'published',
      mediaType: 'file',
    } as const;
    projector.project({ type: 'artifact-available', artifact });
  }
  vi.advanceTimersByTime(0);
  expect(saved.map(({ parts }) => parts)).toMatchObject([
    [{ path: '/home/ann/offer.md' }, { path: '/home/ann/prices.md' }],
  ]);
});

test('nothing is written for another identity', () => {
  const projector = createProjector();
  projector.project({ type: 'text-delta', id: '1', delta: 'One' });
  activeScope = { ...identityScope, activationId: 'b' };
  vi.advanceTimersByTime(1000);
  expect(() => projector.flushAssistantSnapshot('turn-ended', true, 'completed')).toThrow(
    'IDENTITY_SCOPE_STALE',
  );
  expect(saved).toEqual([]);
});

test('the card of an online resource is stored before it is shown', () => {
  const observeOnlineArtifactCard = vi.fn<ArtifactMetricsTurn['observeOnlineArtifactCard']>();
  const projector = createProjector({
    artifactMetrics: { findLocalArtifactMetricsTurn: () => ({ observeOnlineArtifactCard }) },
  });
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
  expect(projector.commitArtifactLinkForDelivery(link, true)).toBe(link);
  expect(saved).toEqual([]);
  expect(projector.commitArtifactLinkForDelivery(link)).toEqual({
    ...link,
    assistantMessageId: 'm',
  });
  expect(saved.at(-1)?.parts).toMatchObject([{ type: 'artifact-link', artifactId: 'l' }]);
  canSave = false;
  expect(projector.commitArtifactLinkForDelivery({ ...link, artifactId: 'm' })).toBeUndefined();
  expect(saved).toHaveLength(1);

  // Only a card whose top-level tool call is part of the message is counted.
  canSave = true;
  projector.project({
    type: 'tool-input-start',
    toolCallId: 'u',
    toolName: 'Doc',
    parentToolUseId: null,
  });
  const eventData = { ...link.eventData, resourceId: 'r2', _meta: { tool_call_id: 'u' } };
  projector.commitArtifactLinkForDelivery({ ...link, artifactId: 'n', eventData });
  expect(observeOnlineArtifactCard.mock.calls).toEqual([
    ['document', 'https://example.com/d', { messageId: 'm', resourceId: 'r2', artifactId: 'n' }],
  ]);
});

test('observers receive message patches, interactions and the end of the turn', () => {
  const projector = createProjector();
  projector.project({ type: 'text-start', id: '1' });
  projector.project({ type: 'ask-user-question-result', toolUseId: 't', answers: {} });
  expect(facts.map((fact) => fact.kind)).toEqual(['interaction', 'message-patch', 'interaction']);
  projector.flushAssistantSnapshot('turn-ended', true, 'cancelled', 'interrupted');
  expect(facts.at(-1)).toMatchObject({ kind: 'terminal', status: 'interrupted' });
});

test('parts that a precheck holds back are hidden from windows and observers, and saved on release', () => {
  let release = () => {};
  const projector = createProjector({
    prechecks: {
      registerProjection: (_subChatId, _turnId, _messageId, onRelease) =>
        void (release = onRelease),
      visibleParts: (_subChatId, parts) => parts.slice(0, 1),
    },
  });
  for (const event of [...say('1', 'Shown'), ...say('2', 'Held')]) projector.project(event);
  expect(projector.getSnapshot().parts).toMatchObject([{ text: 'Shown' }]);
  expect(facts.at(-1)).toMatchObject({ message: { parts: [{ text: 'Shown' }] } });
  release();
  expect(saved).toMatchObject([{ parts: [{ text: 'Shown' }, { text: 'Held' }] }]);
});

test('finished parts are scanned for secrets once while streaming, and again at the end', () => {
  const scanned: string[] = [];
  const projector = createProjector({
    vault: {
      projectionMetadataCacheKey: () => 'key',
      projectionMetadata(parts, _subChatId, known) {
        const texts = parts.flatMap((part) => (part.type === 'text' ? part.text : []));
        scanned.push(texts.join());
        return { sensitiveProtection: { identityHash: 'h', surrogates: [...known, ...texts] } };
      },
    },
  });
  for (const event of say('1', 'a')) projector.project(event);
  for (const delta of ['b', 'c']) {
    projector.project({ type: 'text-delta', id: '2', delta });
    projector.flushAssistantSnapshot('event', true);
  }
  expect(saved.at(-1)?.metadata).toMatchObject({
    sensitiveProtection: { surrogates: ['a', 'bc'] },
  });
  projector.flushAssistantSnapshot('turn-ended', true, 'completed');
  expect(scanned).toEqual(['a', 'b', 'bc', 'a,bc']);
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
      projector.flushAssistantSnapshot('event', true);
    }
  });
  closeDatabase();
  initDatabase({ consume: () => connectDatabase(file) });
  const stored = runWithTestIdentity(() => getMessageById(conversation.subChatId, 'm'));
  expect(stored?.parts).toEqual(shown.getProjectedPartsSnapshot());
  expect(stored?.metadata).toMatchObject({ ...shown.getMetadata(), status: 'streaming' });
});
