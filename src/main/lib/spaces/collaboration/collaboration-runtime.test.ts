import { randomUUID } from 'node:crypto';
import { expect, onTestFinished, test, vi } from 'vitest';
import { SharedChannel } from '#main/lib/device-sync/gateway/shared-channel.ts';
import { createGateway } from '#main/lib/device-sync/gateway/test/test-gateway.ts';
import { createCollaborationDiagnostics } from '#main/lib/observability/collaboration/collaboration-diagnostics.ts';
import { ScriptedRunner } from '#services/local-backend/sessions/test-runner.ts';
import { TestMember } from '#services/local-backend/space-conversations/test/test-member.ts';
import { addressMapVariable } from '#shared/address-map.ts';
import { silentLogger } from '#shared/logger.ts';
import { SPACE_STREAM } from '#shared/spaces/conversation.ts';
import type { WatchNotice } from '#shared/spaces/watch.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { openTestSpaces } from '../test/open-spaces.ts';
import { toCollaborationAccount } from './account-binding.ts';
import type { CollaborationContext } from './collaboration-context.ts';
import type { ConversationPage } from './conversation/conversation-reader.ts';
import { CollaborationRuntime } from './collaboration-runtime.ts';
import { createCollaborationProtocolLogger } from './diagnostics/protocol-logger.ts';
import { SPACES_CONSUMER } from './live/live-channel.ts';
import { SpacePushService } from './live/space-push-service.ts';

/** Opens the spaces of Alex, whose computer is connected, and lets Robin take part from another computer. */
async function openTestRuntime({ isLive = true } = {}) {
  openTestDatabase();
  const account = await openTestSpaces({ taskRunner: new ScriptedRunner() });
  const { backend, manager, spaceApi: api, scope, space } = account;
  vi.stubEnv(addressMapVariable, backend.addressMapFile);
  onTestFinished(() => void vi.unstubAllEnvs());
  const gateway = createGateway(account);
  const channel = new SharedChannel({
    gateway,
    consumers: { [SPACES_CONSUMER]: { scope: 'office', streams: [SPACE_STREAM] } },
    getUserDataDirectory: temporaryDirectory,
    getAuthRealm: () => 'standard',
    getEnvironment: () => 'test',
    log: silentLogger,
  });
  const log = createCollaborationProtocolLogger('Test', undefined, silentLogger);
  /** Whether the account service has confirmed who is signed in. */
  const identity = { isConfirmed: true };
  const runtime = new CollaborationRuntime({
    account: toCollaborationAccount(manager),
    accounts: manager,
    configuration: {
      enabled: true,
      appKey: 'nuvikwork-desktop',
      gatewayNamespace: 'test',
      syncDiscovery: (isLive && backend.addressMap.gatewayDiscovery) || null,
      operationRetryWindowMs: 60_000,
    },
    isBlocked: false,
    isFrozen: false,
    isEnabled: () => true,
    getDevSession: () => undefined,
    getVerifiedScope: () =>
      identity.isConfirmed && manager.isIdentityCalibrated() ? scope : undefined,
    api,
    gateway,
    channel,
    pushes: new SpacePushService(silentLogger),
    diagnostics: createCollaborationDiagnostics({ log: () => {} }),
    report: async () => {},
    log,
    pollMs: 20,
  });
  onTestFinished(() => runtime.dispose());
  const release = runtime.use();
  await eventually(() => runtime.service.getStatus()).toMatchObject({ phase: 'ready', isLive });
  const address = { spaceId: space.id, conversationId: space.conversation_id };
  const robin = await TestMember.connect(backend, 'robin-harbour', space);
  return { ...account, gateway, runtime, release, address, robin, identity };
}

const message = (text: string, more: object = {}) => ({
  kind: 'send' as const,
  commandId: randomUUID(),
  text,
  files: [],
  replyTo: null,
  isForAssistant: false,
  ...more,
});

/** Collects what a page is told. */
function follow({ notices }: CollaborationContext): WatchNotice[] {
  const received: WatchNotice[] = [];
  void (async () => {
    for await (const notice of notices.follow()) received.push(notice);
  })();
  return received;
}

test('a page hears of every change, and reads only what is new', async () => {
  const { runtime, address, robin } = await openTestRuntime();
  const context = runtime.service.findContext()!;
  const notices = follow(context);
  await context.outbox.send(address, message('Hello'));
  const first = await context.conversations.listMessages({ ...address, limit: 10 });
  expect(first.messages).toMatchObject([{ text: 'Hello', sender: { name: 'Alex' } }]);

  notices.length = 0;
  await robin.send('one run two');
  await eventually(() => notices.flatMap(({ scopes }) => scopes)).toContain('messages');
  expect(notices.at(-1)).toMatchObject({ contextId: context.id, fullRefresh: false });
  const read = (afterRevision: number) =>
    context.conversations.listMessages({ ...address, limit: 10, afterRevision });
  await eventually(async () => (await read(first.revision)).messages.at(-1)).toMatchObject({
    messageStatus: 'final',
    answer: { parts: expect.arrayContaining([expect.objectContaining({ state: 'success' })]) },
  });
  const after = await read(first.revision);
  expect(after.messages.map(({ text }) => text)).toEqual(['one run two', expect.any(String)]);
  expect((await read(after.revision)).messages).toEqual([]);
});

test('a long conversation is read in parts, and a thread by itself', async () => {
  const { runtime, address, robin } = await openTestRuntime();
  const { conversations } = runtime.service.findContext()!;
  const isForAssistant = false;
  const first = await robin.send('1', { isForAssistant });
  for (const text of ['2', '3', '4']) await robin.send(text, { isForAssistant });
  await robin.send('5', { isForAssistant, replyTo: first.messageId });
  const textsOf = ({ messages }: ConversationPage) => messages.map(({ text }) => text).join('');

  const newest = await conversations.listMessages({ ...address, limit: 2 });
  const [{ sequence: before } = { sequence: 0 }] = newest.messages;
  const older = await conversations.readMessageWindow({ ...address, limit: 2, before });
  expect([newest, older].map(textsOf)).toEqual(['45', '23']);
  expect([newest, older].every(({ hasMoreBefore }) => hasMoreBefore)).toBe(true);
  const from = older.messages[0]!.sequence;
  expect(textsOf(await conversations.restoreMessageWindow({ ...address, from }))).toContain('2345');
  const thread = { ...address, limit: 10, threadId: first.messageId };
  expect(textsOf(await conversations.listMessages(thread))).toBe('15');
  // More has changed than one answer holds.
  const changed = await conversations.listMessages({ ...address, limit: 2, afterRevision: 0 });
  expect(textsOf(changed)).toBe('12345');
  const other = { ...address, conversationId: 'other', limit: 1 };
  await expect(conversations.listMessages(other)).rejects.toThrow('another conversation');
});

test('without pushes, pages ask for changes themselves', async () => {
  const { runtime, address, robin } = await openTestRuntime({ isLive: false });
  const context = runtime.service.findContext()!;
  const notices = follow(context);
  await robin.send('Anybody here?', { isForAssistant: false });
  await eventually(() => notices.length).toBeGreaterThan(0);
  const { messages } = await context.conversations.listMessages({ ...address, limit: 10 });
  expect(messages).toMatchObject([{ text: 'Anybody here?' }]);
});

test('a conversation stays unread until a window with the focus has shown it', async () => {
  const { runtime, address, robin } = await openTestRuntime();
  const context = runtime.service.findContext()!;
  expect(await context.readAttention()).toEqual([]);
  await robin.send('News', { isForAssistant: false });
  await eventually(() => context.readAttention()).toEqual([address]);

  const window = { isFocused: false };
  const page = await context.conversations.listMessages({ ...address, limit: 10 });
  context.noteRead(window, address, page);
  expect(await context.readAttention()).toEqual([address]);
  expect(context.attention.noteFocus(window)).toBe(true);
  expect(await context.readAttention()).toEqual([]);
});

test('the first answer to a question counts', async () => {
  const { runtime, address, robin } = await openTestRuntime();
  const context = runtime.service.findContext()!;
  await robin.send('Please ask');
  const readCard = async () => {
    const page = await context.conversations.listMessages({ ...address, limit: 10 });
    return page.messages.find(({ structuredContent }) => structuredContent !== undefined);
  };
  await eventually(readCard).toBeDefined();
  const { messageId, structuredContent = '' } = (await readCard())!;
  const card = Buffer.from(structuredContent, 'base64').toString();
  const { action } = JSON.parse(card) as { action: { interaction: { output_id: string } } };
  const answer = (value: string) =>
    context.submitInteraction({
      ...address,
      outputId: action.interaction.output_id,
      reply: { kind: 'question', answers: [{ questionId: 'q1', values: [value] }] },
    });
  const question = { spaceId: address.spaceId, messageId };
  expect(await context.conversations.readQuestion(question)).toEqual({ isOpen: true });
  expect(await answer('Red')).toMatchObject({ status: 202 });
  expect(await answer('Blue')).toMatchObject({ status: 409 });
  await eventually(() => context.conversations.readQuestion(question)).toMatchObject({
    isOpen: false,
    by: { name: 'Alex' },
  });
});

test('somebody who was removed hears of it, and reads and sends nothing more', async () => {
  const { runtime, robin } = await openTestRuntime();
  const context = runtime.service.findContext()!;
  const body = { name: 'Robin’s', member_ids: ['user-local'] };
  const { data: space } = await robin.call<{ id: string; conversation_id: string }>(
    'POST',
    '/space/v2/spaces',
    body,
  );
  const address = { spaceId: space.id, conversationId: space.conversation_id };
  await context.conversations.listMessages({ ...address, limit: 10 });
  await context.outbox.send(address, message('To nobody', { replyTo: 'unknown' }));
  expect(context.outbox.list(address.conversationId)).toMatchObject([{ status: 'failed' }]);
  const changes: object[] = [];
  runtime.pushes.pushed.on((push) => changes.push(push));
  const members = { member_ids: ['user-local'] };
  await robin.call('POST', `/space/v1/spaces/${space.id}/members/batch-remove`, members);
  const removal = { type: 'space', spaceId: space.id, change: 'removed' };
  await eventually(() => changes).toContainEqual(removal);

  const reading = context.conversations.listMessages({ ...address, limit: 10 });
  await expect(reading).rejects.toMatchObject({ status: 404 });
  // What could never be delivered is not kept.
  expect(context.outbox.list(address.conversationId)).toEqual([]);
  expect(await context.outbox.send(address, message('Still here'))).toMatchObject({
    status: 'FAILED',
  });
  expect(context.outbox.list(address.conversationId)).toEqual([]);
});

test('another account gets a context of its own, and the old one does nothing more', async () => {
  const { runtime, address, signInAs, release } = await openTestRuntime();
  await runtime.stopIdentityRuntime();
  expect(runtime.service.getStatus()).toMatchObject({ contextId: null, phase: 'authenticating' });
  // The user stays after all.
  runtime.update();
  await eventually(() => runtime.service.getStatus().phase).toBe('ready');
  const before = runtime.service.findContext()!;
  await signInAs('robin-harbour');
  runtime.reconcile();
  expect(() => runtime.service.requireContext(before.id)).toThrow('STALE_CONTEXT');
  await expect(before.conversations.listMessages({ ...address, limit: 1 })).rejects.toThrow(
    'identity_changed',
  );
  release();
});

test('the spaces open even if the identity is confirmed anew in the meantime', async () => {
  const { runtime, identity } = await openTestRuntime();
  await runtime.stopIdentityRuntime();
  runtime.update();
  identity.isConfirmed = false;
  await new Promise((resolve) => setTimeout(resolve));
  expect(runtime.service.findContext()).toBeUndefined();
  identity.isConfirmed = true;
  runtime.reconcile();
  await eventually(() => runtime.service.getStatus().phase).toBe('ready');
});
