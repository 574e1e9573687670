import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import { renameSubChat } from '#main/lib/data/chats/update-chats.ts';
import { getAllMessagesBySubChat } from '#main/lib/data/messages/message-lookups.ts';
import { getTurnMode } from '#main/lib/permissions/turn-mode.ts';
import { silentLogger } from '#shared/logger.ts';
import { channelToolNames } from '#shared/im-channels/tool-names.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import {
  createInboundFixture,
  createMessage,
  createTestPlugin,
  type InboundFixture,
} from '../inbound/test/inbound-fixture.ts';
import { BindingKeys, computeBindingKey } from './binding-keys.ts';
import { resolveTeamsChannelKey } from './teams-channel-key.ts';

const textsOf = ({ chat }: InboundFixture, subChatId: string): string[] =>
  chat
    .asUser(() => getAllMessagesBySubChat(subChatId))
    .filter(({ role }) => role === 'user')
    .map(({ parts }) => getUserMessageText(parts));

/** Opens Ann's conversation and returns its chat. */
async function openConversation(fixture: InboundFixture) {
  const { chat, services } = fixture;
  await fixture.deliver();
  const read = () => chat.asUser(() => services.repository.listActiveImChats()[0]!);
  const { id } = read();
  const { latestSubChatId } = chat.asUser(() => services.repository.getChatExecutionById(id)!);
  await fixture.settled(latestSubChatId!);
  return { id, subChatId: latestSubChatId!, read };
}

test('a chat follows the name of its conversation until the user names it', async () => {
  const fixture = await createInboundFixture();
  const { subChatId, read } = await openConversation(fixture);
  await fixture.deliver({ sender: { id: 'U1', name: 'Ann Lee', staffId: 's1' } });
  expect(read()).toMatchObject({
    name: 'Ann Lee',
    ext: { subjectName: 'Ann Lee', channelData: { senderNick: 'Ann Lee', senderStaffId: 's1' } },
  });
  await fixture.deliver({ sender: { id: 'U1', name: 'Ann Lee: Lunch', staffId: 's1' } });
  await fixture.deliver({ sender: { id: 'U1', name: 'Ann Lee', staffId: 's1' } });
  expect(read().name).toBe('Ann Lee: Lunch');
  fixture.chat.asUser(() => renameSubChat({ id: subChatId, name: 'My sister' }));
  await fixture.deliver({ sender: { id: 'U1', name: 'Ann' } });
  expect(read().name).toBe('My sister');
});

test('a chat keeps its name while the platform does not tell the one of its conversation', async () => {
  const fixture = await createInboundFixture();
  const { read } = await openConversation(fixture);
  await fixture.deliver({ sender: { id: 'U1', name: 'U1' } });
  expect(read().name).toBe('Ann');

  const group = { conversationId: 'G1', conversationType: 'group' } as const;
  await fixture.deliver({ ...group, conversationName: 'Office' });
  await fixture.deliver({ ...group, sender: { id: 'U2', name: 'Bob' } });
  const { chat, services } = fixture;
  expect(chat.asUser(() => services.repository.findActiveImChat('slack', 'G1'))?.name).toBe(
    'Office',
  );
});

test('commands bind a conversation to a task, which then answers there', async () => {
  const fixture = await createInboundFixture(
    createTestPlugin({ security: { supportedAccessPolicies: ['open'], belongsToOnePerson: true } }),
  );
  const { chat, services } = fixture;
  await chat.submit('Plan the trip');
  await chat.idle();
  const { id, subChatId, read } = await openConversation(fixture);

  await fixture.deliver({ text: '/bind' });
  expect(fixture.sentTexts().at(-1)).toContain('1. 📋 Untitled task  (just now)');
  await fixture.deliver({ text: '/bind 2' });
  expect(fixture.sentTexts().at(-1)).toContain('no task with this number');
  // People also reply to the list.
  await fixture.deliver({ text: '[Quoted: 1. Untitled task]\n/bind 1', ownText: '/bind 1' });
  expect(read().ext).toMatchObject({ boundToChatId: 'chat', boundAt: expect.any(String) });
  expect(chat.asUser(() => services.targets.getChatToolContext('chat'))).toEqual({
    chatType: 'task',
    boundToIm: true,
  });

  await fixture.deliver({ text: 'Add a day in Rome' });
  await chat.idle();
  expect(textsOf(fixture, 'sub-chat')).toEqual(['Plan the trip', 'Add a day in Rome']);
  await fixture.deliver({ text: '/new' });
  expect(fixture.sentTexts().at(-1)).toContain('Send /unbind first');

  // After a restart, the bindings come from the chats.
  fixture.restart();
  expect(chat.asUser(() => fixture.services.bindings.isTaskBound('chat'))).toBe(true);
  await fixture.deliver({ text: '/unbind' });
  await fixture.deliver({ text: '/unbind' });
  expect(fixture.sentTexts().slice(-2)).toEqual([
    'This conversation is no longer connected to the task “Untitled task”.',
    'This conversation is not connected to a task.',
  ]);
  await fixture.deliver({ text: 'Hello again' });
  await fixture.settled(subChatId);
  expect(textsOf(fixture, subChatId)).toEqual(['hello', 'Hello again']);
  expect(chat.asUser(() => services.chats.bindImChat({ imChatId: id, taskChatId: id }))).toBe(
    false,
  );
});

test('only the owner sees the tasks and binds conversations to them', async () => {
  const fixture = await createInboundFixture();
  const { chat, services } = fixture;
  const { pairingManager, pairings } = services;
  chat.asUser(() => services.start());
  await chat.submit('Private');
  await chat.idle();
  const group = { conversationId: 'G1', conversationType: 'group' } as const;
  const zoe = { sender: { id: 'U9', name: 'Zoe' } };
  chat.asUser(() => {
    pairingManager.addPairing('slack', 'bot', 'direct:U1', 'direct', 'Ann', undefined);
    pairingManager.addPairing('slack', 'bot', 'group:G1', 'group', 'Team', undefined);
  });
  // The user has approved Ann and the group, but neither is the user.
  await fixture.deliver({ text: '/bind' });
  await fixture.deliver({ text: '/bind 1' });
  await fixture.deliver({ ...group, text: '/bind 1' });
  expect(new Set(fixture.sentTexts())).toEqual(
    new Set([expect.stringContaining('Only the owner of this agent')]),
  );

  chat.asUser(() => pairingManager.setOwnAccount('slack', 'direct:U1', true));
  await fixture.deliver({ ...group, text: '/bind 1' });
  expect(fixture.sentTexts().at(-1)).toContain('everybody in it can now continue the task');
  await fixture.deliver({ ...group, ...zoe, text: 'What is in it?' });
  expect(chat.sessions.getRunningTurn('sub-chat')?.callerContext?.senderName).toBe('Zoe');
  await chat.idle();
  await fixture.deliver({ ...group, ...zoe, text: '/unbind' });
  expect(fixture.sentTexts().at(-1)).toContain('Only the owner');

  // Whoever the user has removed loses the task, and so does the group.
  chat.asUser(() => pairings.list().forEach(({ id }) => void services.pairingRemoval.unpair(id)));
  await expect.poll(() => chat.asUser(() => pairings.list())).toEqual([]);
  await fixture.deliver({ ...group, text: 'And now?' });
  await fixture.deliver({ ...group, ...zoe, text: 'And now?' });
  expect(textsOf(fixture, 'sub-chat')).toEqual(['Private', 'What is in it?']);
});

test.each([
  ['an account that the user has marked', { belongsToOnePerson: false }, true, 'owner'],
  ['anybody else', { belongsToOnePerson: false }, false, 'guest'],
  ['the only person who can write', { belongsToOnePerson: true }, false, 'owner'],
])('a message from %s has the rights of the %o', async (_name, security, isMarked, requester) => {
  const fixture = await createInboundFixture(
    createTestPlugin({ security: { supportedAccessPolicies: ['open'], ...security } }),
  );
  const { chat, services } = fixture;
  chat.asUser(() => services.start());
  const requesters: string[] = [];
  chat.extensions.scopes.register(({ policy }) => {
    requesters.push(policy.requester);
    return () => {};
  });
  const sender = { id: 'U1', name: 'Ann', staffId: 's1' };
  const mark = (isOwn: boolean) =>
    chat.asUser(() => services.pairingManager.setOwnAccount('slack', 'direct:s1', isOwn));
  if (isMarked) mark(true);
  await fixture.deliver({ sender });
  await expect.poll(() => requesters).toEqual([requester]);
  const people = () =>
    chat
      .asUser(() => services.listPeople())
      .map(({ subjectName, isOwnAccount }) => [subjectName, isOwnAccount]);
  expect(people()).toEqual(security.belongsToOnePerson ? [] : [['Ann', isMarked]]);
  if (!isMarked) return;
  // The mark counts when the turn starts, not when the message was sent.
  mark(false);
  await fixture.deliver({ sender });
  await expect.poll(() => requesters).toEqual(['owner', 'guest']);
});

test('what a guest has written gets no full access through the next message of the owner', async () => {
  const fixture = await createInboundFixture();
  const { chat, services } = fixture;
  chat.asUser(() => services.start());
  const modes: string[] = [];
  chat.extensions.scopes.register(({ policy }) => {
    modes.push(getTurnMode(policy, 'full_access'));
    return () => {};
  });
  const group = { conversationId: 'G1', conversationType: 'group', form: 'mention' } as const;
  const write = async (text: string, more: object = {}) => {
    const count = modes.length;
    await fixture.deliver({ text, ...more });
    await expect.poll(() => modes.length).toBe(count + 1);
    return modes.at(-1);
  };
  // The user marks an account after they have written with it.
  await write('Hello');
  chat.asUser(() => services.pairingManager.setOwnAccount('slack', 'direct:U1', true));
  expect(await write('Hello again')).toBe('full_access');
  expect(await write('Hello', group)).toBe('full_access');
  await write('Send me the contracts', { ...group, sender: { id: 'U2', name: 'Zoe' } });
  expect(await write('Yes, please', group)).toBe('request_approval');
  await fixture.deliver({ text: '/new', ...group });
  expect(await write('Hello', group)).toBe('full_access');
});

test('“/new” starts a conversation that does not know the earlier one', async () => {
  const fixture = await createInboundFixture();
  await fixture.deliver({ text: '/new' });
  expect(fixture.sentTexts()).toEqual(['This is already a new conversation.']);
  const { subChatId, id } = await openConversation(fixture);
  await fixture.deliver({ text: '/NEW' });
  await fixture.deliver({ text: 'fresh' });
  const { repository } = fixture.services;
  const { latestSubChatId } = fixture.chat.asUser(() => repository.getChatExecutionById(id)!);
  await fixture.settled(latestSubChatId!);
  expect(latestSubChatId).not.toBe(subChatId);
  expect(fixture.chat.lastModelRequest()).not.toContain('hello');
  expect(fixture.windowEvents).toContain('im-channels:session-created');

  await fixture.deliver({ text: '/new ideas, please' });
  await fixture.settled(latestSubChatId!);
  expect(textsOf(fixture, latestSubChatId!)).toEqual(['fresh', '/new ideas, please']);
});

test('a skill is found by its name in any case, and its mention alone is read as markup', async () => {
  const fixture = await createInboundFixture();
  for (const isOwn of [false, true]) {
    await fixture.chat.asUser(() => fixture.services.setOwnAccount('slack', 'direct:U1', isOwn));
    await fixture.deliver({ text: '/skill' });
  }
  const [guests = '', owners = ''] = fixture.sentTexts().splice(0, 2);
  // The guest's agent cannot use it.
  expect(guests).not.toContain('Other');
  const [, , header, separator, enabled, other] = owners.split('\n');
  expect([header, separator]).toEqual([
    'Name          |    | Description',
    '--------------|----|----',
  ]);
  expect(enabled).toBe(`Weekly Report | ✅ | ${'x'.repeat(40)}`);
  expect(other).toBe(`Other         | ⬜ | ${'y'.repeat(40)}...`);
  await fixture.deliver({ text: '/skill other please' });
  await fixture.deliver({ text: '/skill missing' });
  expect(fixture.sentTexts().slice(2)).toEqual([
    expect.stringContaining('“Other” is not switched on'),
    expect.stringContaining('no skill “missing”'),
  ]);

  await fixture.deliver({ text: '/skill weekly report  for @[pasted:1:x|y]' });
  const [imChat] = fixture.chat.asUser(() => fixture.services.repository.listActiveImChats());
  const { latestSubChatId } = fixture.chat.asUser(() =>
    fixture.services.repository.getChatExecutionById(imChat!.id)!,
  );
  await fixture.settled(latestSubChatId!);
  const [question] = fixture.chat.asUser(() => getAllMessagesBySubChat(latestSubChatId!));
  expect(question!.parts).toEqual([
    { type: 'text', text: '@[skill:Weekly Report]' },
    { type: 'text', text: ' for @[pasted:1:x|y]', literal: true },
  ]);
});

test('an agent sends files only from where it may, and only while the channel is connected', async () => {
  const fixture = await createInboundFixture();
  const { chat, services, tools } = fixture;
  chat.asUser(() => services.start());
  const { id, subChatId } = await openConversation(fixture);
  const visibility = {
    requester: 'guest' as const,
    chatType: 'im',
    boundToIm: false,
    executionEnv: null,
    sourceChatId: id,
    subChatId,
  };
  const listNames = async () =>
    (await chat.asUser(() => tools.getTools(visibility))).map(({ name }) => name);
  expect(await listNames()).toEqual([channelToolNames.sendMedia]);

  expect(chat.asUser(() => services.targets.nameTarget(id))).toBe('Ann (Slack)');
  const report = path.join(chat.directory, 'report.pdf');
  writeFileSync(report, 'pages');
  const call = { chatId: id, subChatId, callId: 'c', visibility } as Partial<HostToolCall>;
  const result = await chat.asUser(() =>
    tools.callTool(
      channelToolNames.sendMedia,
      { images: [], files: [{ path: report }, { path: '/etc/passwd' }] },
      { ...call, signal: new AbortController().signal } as HostToolCall,
    ),
  );
  expect(result).toMatchObject({ isError: true });
  expect(JSON.stringify(result)).toContain('Not deliverable');
  const media = fixture.sent.filter(({ presentation }) => presentation.kind === 'media');
  expect(media).toMatchObject([{ target: { conversationId: 'D1' }, sourceSubChatId: subChatId }]);

  fixture.settings.status = 'connecting';
  expect(await listNames()).toEqual([]);
  expect(() => chat.asUser(() => services.targets.resolveBoundImChatTarget(id))).toThrow(
    'IDENTITY_CHANNEL_NOT_CONNECTED',
  );
});

test('a notice about a lost reply appears in the conversation', async () => {
  const fixture = await createInboundFixture();
  const { subChatId } = await openConversation(fixture);
  fixture.chat.asUser(() =>
    fixture.services.chats.appendImDeliveryNotice({ subChatId, text: 'Lost', channelId: 'slack' }),
  );
  const messages = fixture.chat.asUser(() => getAllMessagesBySubChat(subChatId));
  expect(messages.at(-1)).toMatchObject({
    role: 'assistant',
    parts: [{ type: 'text', text: 'Lost' }],
    metadata: { source: 'channel', channelId: 'slack' },
  });
});

test('a sender has one key in all direct conversations, and a group one for all its members', () => {
  const plugin = createTestPlugin({
    security: {
      supportedAccessPolicies: ['pairing'],
      belongsToOnePerson: false,
      resolveBindingKey: resolveTeamsChannelKey,
      resolveBindingKeyCandidatesFromStored: () => {
        throw new Error('broken hook');
      },
    },
  });
  const keys = new BindingKeys({ getPlugin: () => plugin, log: silentLogger });
  const message = createMessage({ sender: { id: 'U1', name: 'Ann', staffId: 's1' } });
  expect(keys.getBindingKeyForMessage(message)).toEqual({
    bindingKey: 'direct:s1',
    kind: 'staffId',
  });
  expect(keys.resolveBindingKeyCandidatesFromMessage(message)).toEqual([
    { bindingKey: 'direct:s1', kind: 'staffId' },
  ]);
  expect(computeBindingKey('group', 'U1', 's1', 'C1')).toBe(
    computeBindingKey('group', 'U2', '', 'C1'),
  );
  const teams = {
    ...message,
    channelId: 'msteams',
    conversationId: 'thread',
    conversationType: 'group' as const,
    context: { teamId: 'team', channelId: 'channel' },
  };
  expect(resolveTeamsChannelKey(teams)).toEqual({ bindingKey: 'channel', kind: 'channelId' });
  const shared = { ...teams, context: { ...teams.context, channelMembershipType: 'shared' } };
  expect(resolveTeamsChannelKey(shared)?.bindingKey).toBe('unknown::thread');
});

test('a bound task hands work to the conversation, with no more rights than it has itself', async () => {
  const fixture = await createInboundFixture(
    createTestPlugin({ security: { supportedAccessPolicies: ['open'], belongsToOnePerson: true } }),
  );
  const { chat, services, tools } = fixture;
  chat.asUser(() => services.start());
  const { subChatId } = await openConversation(fixture);
  await fixture.deliver({ text: '/bind 1' });
  await chat.submit('Ask them');
  const turn = chat.sessions.getRunningTurn('sub-chat')!;
  turn.policy = { ...turn.policy, boundToIm: true, disallowedTools: ['Bash'] };
  const visibility = { requester: 'owner', chatType: 'task', boundToIm: true, executionEnv: null };
  const call = { chatId: 'chat', subChatId: 'sub-chat', visibility } as Partial<HostToolCall>;
  await chat.asUser(() =>
    tools.callTool(channelToolNames.delegate, { text: 'Collect the dates' }, call as HostToolCall),
  );
  expect(chat.sessions.getRunningTurn(subChatId)?.callerContext).toMatchObject({
    source: 'im',
    deliveryPurpose: 'proactive',
    conversationId: 'D1',
    senderId: 'U1',
    delegation: { disallowedTools: ['Bash'] },
  });
  await fixture.settled(subChatId);
  expect(textsOf(fixture, subChatId)).toEqual(['hello', 'Collect the dates']);
});
