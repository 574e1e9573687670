import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { turnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import { silentLogger } from '#shared/logger.ts';
import { createTestConversation } from '#test/conversation.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { isRunning } from '#test/processes.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { channelChanges } from '../identity/loaded-channels.ts';
import type { ChannelPluginInput } from '../plugins/channel-plugin.ts';
import {
  createInboundFixture,
  createTestPlugin,
  type InboundFixture,
} from '../inbound/test/inbound-fixture.ts';
import { PairingCodes } from './pairing-codes.ts';

async function openPairedChannel(overrides?: Partial<ChannelPluginInput>) {
  const fixture = await createInboundFixture(createTestPlugin(overrides));
  fixture.settings.accessPolicy = 'pairing';
  return fixture;
}

const listRequests = ({ chat, services }: InboundFixture) =>
  chat.asUser(() => services.pairingManager.listIdentityPendingRequests());
const sentNotices = (fixture: InboundFixture) => fixture.sentTexts().length;
const lastModelRequest = ({ chat }: InboundFixture) => chat.lastModelRequest() ?? '';

async function untilAnswered({ chat }: InboundFixture): Promise<void> {
  await expect.poll(() => chat.sessions.getRunningTaskIds().length).toBeGreaterThan(0);
  for (const id of chat.sessions.getRunningTaskIds()) {
    await chat.sessions.getRunningTurn(id)?.completion;
  }
}

/** Has turns leave a command running, which the test names. */
function openCommands(fixture: InboundFixture) {
  const { chat } = fixture;
  const folder = temporaryDirectory();
  return {
    startCommand: async (name: string, ask: () => Promise<unknown>): Promise<void> => {
      const command = `echo $$ > ${path.join(folder, name)}; sleep 600`;
      const call = { name: 'Bash', input: { command, run_in_background: true } };
      chat.account.backend.models.arrange([{ toolCalls: [call] }, { text: 'It runs.' }]);
      await chat.asUser(ask);
      await untilAnswered(fixture);
      await expect.poll(() => readdirSync(folder)).toContain(name);
    },
    isRunning: (name: string) => isRunning(Number(readFileSync(path.join(folder, name), 'utf8'))),
  };
}

test('a stranger gets one notice, and an answer as soon as the user allows it', async () => {
  const fixture = await openPairedChannel({
    checkLegacyAdmission: () => ({
      action: 'pairingCodePolicy',
      canConsumePairingCode: true,
      pairedExtraPrompt: 'What was said before',
    }),
  });
  await fixture.deliver({ text: 'x'.repeat(300) });
  await fixture.deliver({ text: 'the latest question' });
  expect(sentNotices(fixture)).toBe(1);
  expect(fixture.notified).toEqual(['Ann']);
  expect(fixture.chat.sessions.getRunningTaskIds()).toEqual([]);

  const [request, ...others] = listRequests(fixture);
  expect(others).toEqual([]);
  expect(request).toMatchObject({ messageContent: 'the latest question', senderId: 'U1' });
  const { bindingKey } = request!;
  const approve = (seen = request!) =>
    fixture.chat.asUser(() => fixture.services.approvePendingRequest('slack', bindingKey, seen));
  const outdated = { ...request!, requestRevision: 1 };
  expect(() => approve(outdated)).toThrow('IDENTITY_CHANNEL_PENDING_STALE');
  approve();
  approve();
  await untilAnswered(fixture);
  await expect.poll(() => lastModelRequest(fixture)).toContain('the latest question');
  expect(lastModelRequest(fixture)).toContain('x'.repeat(300));
  expect(lastModelRequest(fixture)).toContain('What was said before');
  expect(listRequests(fixture)).toEqual([]);

  await fixture.deliver({ text: 'and now' });
  await expect.poll(() => lastModelRequest(fixture)).toContain('and now');
});

test('everything that a group has written before a code pairs it is answered, up to a limit', async () => {
  const fixture = await openPairedChannel();
  const { chat, services } = fixture;
  const group = { conversationId: 'G1', conversationType: 'group' } as const;
  const bob = { sender: { id: 'U2', name: 'Bob' } };
  await fixture.deliver({ ...group, text: 'What does offer 12 cost?' });
  await fixture.deliver({ ...group, ...bob, text: 'When is the fair?' });
  const received = temporaryDirectory();
  for (let count = 3; count <= 22; count++) {
    const file = path.join(received, `${count}.pdf`);
    writeFileSync(file, 'An offer');
    const media = [{ type: 'file' as const, path: file }];
    await fixture.deliver({ ...group, content: { text: `no. ${count}`, media } });
  }
  // Anybody could fill the disk with the files of messages that nobody will see.
  expect(readdirSync(received)).toHaveLength(18);
  expect(fixture.sentTexts()).toEqual([
    expect.stringContaining('You can’t write to this agent yet'),
    expect.stringContaining('first 20 messages'),
  ]);
  const prompts: string[] = [];
  chat.submitter = {
    async submit({ prompt }) {
      prompts.push(prompt);
      return { queued: true, inputId: '' };
    },
  } as typeof chat.submitter;
  const { code } = chat.asUser(() => services.pairingManager.generateCode('slack'));
  await fixture.deliver({ ...group, text: code });
  await expect.poll(() => prompts).toHaveLength(20);
  expect(prompts.slice(0, 3)).toEqual(['What does offer 12 cost?', 'When is the fair?', 'no. 3']);
});

test('requests to an earlier configuration are hidden and cannot be approved', async () => {
  const fixture = await openPairedChannel();
  await fixture.deliver();
  const [request] = listRequests(fixture);
  fixture.settings.revision += 1;
  expect(listRequests(fixture)).toEqual([]);
  const { pairingManager } = fixture.services;
  expect(() =>
    fixture.chat.asUser(() => pairingManager.approve('slack', request!.bindingKey, request!)),
  ).toThrow('IDENTITY_CHANNEL_CONFIG_STALE');
});

test('a code pairs who sends it, once, and wrong codes lock their sender out', async () => {
  const fixture = await openPairedChannel();
  const { chat, services } = fixture;
  const { code } = chat.asUser(() => services.pairingManager.generateCode('slack'));
  await fixture.deliver({ text: ` ${code.toLowerCase()} ` });
  expect(fixture.sentTexts()).toEqual(['Paired. You can write to the agent now.']);

  const bob = { sender: { id: 'U2', name: 'Bob' }, conversationId: 'D2' };
  for (let attempt = 0; attempt < 5; attempt++) await fixture.deliver({ ...bob, text: code });
  const second = chat.asUser(() => services.pairingManager.generateCode('slack')).code;
  await fixture.deliver({ ...bob, text: second });
  expect(fixture.sentTexts().at(-1)).toContain('Too many wrong codes');
  expect(listRequests(fixture)).toEqual([]);
});

test('a code works only on its channel, for its sign-in and for ten minutes', () => {
  let now = 0;
  const codes = new PairingCodes({ now: () => now, log: silentLogger });
  const draw = () => runWithTestIdentity(() => codes.generateCode('slack').code, 'ann');
  const send = (code: string, channelId = 'slack', name = 'ann') =>
    runWithTestIdentity(() => codes.consume(channelId, 'U1', code), name);
  expect(send(draw(), 'feishu')).toBe('wrong');
  expect(send(draw(), 'slack', 'bob')).toBe('wrong');
  const late = draw();
  now = 10 * 60_000;
  expect(send(late)).toBe('wrong');
  expect(send(draw())).toBe('accepted');
});

test('a platform’s own admission decides before the pairing does', async () => {
  const fixture = await openPairedChannel({
    checkLegacyAdmission({ text }) {
      if (text === 'blocked') return { action: 'replyAndBlock', replyText: 'Not here' };
      if (text === 'broken') throw new Error('hook failed');
      return {
        action: 'pairingCodePolicy',
        canConsumePairingCode: false,
        unpairedFallback: { behavior: 'replyOnly', replyText: 'Ask for a code' },
      };
    },
  });
  await fixture.deliver({ text: 'blocked' });
  await fixture.deliver({ text: 'hello' });
  expect(fixture.sentTexts()).toEqual(['Not here', 'Ask for a code']);
  expect(listRequests(fixture)).toEqual([]);
  await fixture.deliver({ text: 'broken' });
  expect(listRequests(fixture)).toHaveLength(1);
});

test('a pairing ends only with the platform’s consent, and its chat then needs a new one', async () => {
  let mayEnd = false;
  const fixture = await openPairedChannel({
    beforeRemovePairing: async () =>
      mayEnd
        ? { action: 'removeLocal' }
        : { action: 'blockRemoval', error: 'The gateway is down', reason: 'timeout' },
  });
  const { chat, services } = fixture;
  const { pairingManager, pairingRemoval, repository } = services;
  chat.asUser(() =>
    pairingManager.addPairing('slack', 'bot', 'direct:U1', 'direct', 'Ann', undefined),
  );
  await fixture.deliver();
  const status = () =>
    chat.asUser(() => pairingManager.checkChatPairingStatus(repository.listActiveImChats()[0]!.id));
  expect(status()).toEqual({ needsPairing: true, isPaired: true });
  const { id } = chat.asUser(() => pairingManager.listPairings())[0]!;
  const unpair = () => chat.asUser(() => pairingRemoval.unpair(id));
  expect(await unpair()).toEqual({ success: false, error: 'The gateway is down' });
  mayEnd = true;
  expect(await unpair()).toEqual({ success: true });
  expect(status()).toEqual({ needsPairing: true, isPaired: false });
});

test('removing a person ends what the agent does for them, also in tasks of its own, and what waits', async () => {
  const fixture = await openPairedChannel();
  const { chat, services } = fixture;
  const { pairingManager, pairingRemoval } = services;
  const people = [
    { sender: { id: 'U1', name: 'Ann' }, conversationId: 'D1' },
    { sender: { id: 'U2', name: 'Ben' }, conversationId: 'D2' },
  ];
  // The names of the conversations are asked for, too.
  const slow = { text: 'Done.', wait: 60_000 };
  chat.account.backend.models.arrange(Array.from({ length: 16 }, () => slow));
  for (const { sender, conversationId } of people) {
    const key = `direct:${sender.id}`;
    chat.asUser(() =>
      pairingManager.addPairing('slack', 'bot', key, 'direct', sender.name, undefined),
    );
    for (const text of ['long work', 'next']) {
      await fixture.deliver({ text, sender, conversationId });
    }
  }
  const listRunning = () => chat.sessions.getRunningTaskIds();
  expect(listRunning()).toHaveLength(2);
  await chat.asUser(async () => {
    for (const subChatId of listRunning()) {
      const { chatId: startedByChatId, identityScope } = chat.sessions.getRunningTurn(subChatId)!;
      const ext = JSON.stringify({ startedByChatId, startedForGuest: true });
      const task = createTestConversation({ ext, identityKey: identityScope.identityKey });
      for (const prompt of ['long work', 'next']) {
        await chat.submitter.submit({ ...task, source: 'mcp', prompt });
      }
    }
  });
  expect(listRunning()).toHaveLength(4);
  const ann = chat
    .asUser(() => pairingManager.listPairings())
    .find((row) => row.subjectName === 'Ann');
  expect(await chat.asUser(() => pairingRemoval.unpair(ann!.id))).toEqual({ success: true });
  await expect.poll(listRunning).toHaveLength(2);
  const waiting = chat.asUser(() => turnInputRepository.getQueueCounts());
  const rest = listRunning().map((subChatId) => ({ subChatId, count: 1 }));
  expect(waiting).toHaveLength(2);
  expect(waiting).toEqual(expect.arrayContaining(rest));
});

test('removing a person ends the commands that the agent has left running for them, and only those', async () => {
  const fixture = await openPairedChannel();
  const { chat, services } = fixture;
  const { pairingManager, pairingRemoval, repository } = services;
  chat.asUser(() =>
    pairingManager.addPairing('slack', 'bot', 'direct:U1', 'direct', 'Ann', undefined),
  );
  const { startCommand, isRunning } = openCommands(fixture);
  await startCommand('guest', () => fixture.deliver());
  const [{ id: chatId } = { id: '' }] = chat.asUser(() => repository.listActiveImChats());
  const { latestSubChatId } = chat.asUser(() => repository.getChatExecutionById(chatId))!;
  const conversation = { chatId, subChatId: latestSubChatId! };
  await startCommand('owner', () =>
    chat.submitter.submit({ ...conversation, source: 'desktop', prompt: 'Export everything' }),
  );
  const { id } = chat.asUser(() => pairingManager.listPairings())[0]!;
  await chat.asUser(() => pairingRemoval.unpair(id));
  await expect.poll(() => isRunning('guest')).toBe(false);
  expect(isRunning('owner')).toBe(true);
  expect(chat.sessions.getRunningTaskIds()).toEqual([]);
});

test.each(['open', 'pairing'] as const)(
  'people of the same name differ by what they have written: %s',
  async (accessPolicy) => {
    const fixture = await createInboundFixture();
    const { chat, services } = fixture;
    fixture.settings.accessPolicy = accessPolicy;
    const people = [
      { sender: { id: 'U1', name: 'Ann' }, conversationId: 'D1', text: 'Where is my report?' },
      { sender: { id: 'U2', name: 'Ann' }, conversationId: 'D2', text: 'Hello' },
    ];
    for (const person of people) {
      const { id, name } = person.sender;
      if (accessPolicy === 'pairing')
        chat.asUser(() =>
          services.pairingManager.addPairing('slack', 'bot', `direct:${id}`, 'direct', name, id),
        );
      await fixture.deliver(person);
      await fixture.deliver({ ...person, text: '/new' });
    }
    const listed = () =>
      chat
        .asUser(() => services.listPeople())
        .map(({ bindingKey, subjectName, latestWords }) => [bindingKey, subjectName, latestWords]);
    await expect.poll(listed).toEqual([
      ['direct:U2', 'Ann', 'Hello'],
      ['direct:U1', 'Ann', 'Where is my report?'],
    ]);
  },
);

test.each([
  ['closed to strangers', { accessPolicy: 'pairing' }],
  ['deleted or switched off', { mayRun: false }],
] as const)('a channel that is %s ends what the agent does for them', async (_, change) => {
  const fixture = await createInboundFixture();
  const { chat, services, settings } = fixture;
  onTestFinished(chat.asUser(() => services.start()));
  const slow = { text: 'Done.', wait: 60_000 };
  chat.account.backend.models.arrange(Array.from({ length: 4 }, () => slow));
  for (const text of ['long work', 'next']) await fixture.deliver({ text });
  channelChanges.emit('slack');
  expect(chat.sessions.getRunningTaskIds()).toHaveLength(1);
  Object.assign(settings, change);
  channelChanges.emit('slack');
  await expect.poll(() => chat.sessions.getRunningTaskIds()).toEqual([]);
  expect(chat.asUser(() => turnInputRepository.getQueueCounts())).toEqual([]);
});

test('taking back "This is me" ends what runs with the rights of the owner', async () => {
  const fixture = await createInboundFixture();
  const { chat, services } = fixture;
  chat.asUser(() => services.start());
  const mark = (isOwn: boolean) =>
    chat.asUser(() => services.setOwnAccount('slack', 'direct:U1', isOwn));
  const slow = { text: 'Done.', wait: 60_000 };
  chat.account.backend.models.arrange(Array.from({ length: 8 }, () => slow));
  const ben = { sender: { id: 'U2', name: 'Ben' }, conversationId: 'D2' };
  await mark(true);
  await fixture.deliver({ text: 'long work' });
  await fixture.deliver({ ...ben, text: 'long work' });
  const listRequesters = () =>
    chat.sessions
      .getRunningTaskIds()
      .map((id) => chat.sessions.getRunningTurn(id)?.policy.requester);
  await expect.poll(listRequesters).toEqual(['owner', 'guest']);
  await mark(false);
  await expect.poll(listRequesters).toEqual(['guest']);
});

test.each(['the user takes back "This is me"', 'the user deletes the channel or switches it off'])(
  'the commands that the account has left running end when %s, and no others',
  async (event) => {
    const fixture = await createInboundFixture();
    const { chat, services } = fixture;
    onTestFinished(chat.asUser(() => services.start()));
    const mark = (isOwn: boolean) =>
      chat.asUser(() => services.setOwnAccount('slack', 'direct:U1', isOwn));
    const { startCommand, isRunning } = openCommands(fixture);
    await mark(true);
    await startCommand('phone', () => fixture.deliver({ text: 'Tell me each new mail' }));
    const conversation = { chatId: 'chat', subChatId: 'sub-chat' };
    await startCommand('window', () =>
      chat.submitter.submit({ ...conversation, source: 'desktop', prompt: 'Export everything' }),
    );
    if (event.includes('channel')) {
      fixture.settings.mayRun = false;
      channelChanges.emit('slack');
    } else await mark(false);
    await expect.poll(() => isRunning('phone')).toBe(false);
    expect(isRunning('window')).toBe(true);
    expect(chat.sessions.getRunningTaskIds()).toEqual([]);
  },
);

test.each(['the user takes back "This is me"', 'the user deletes the channel or switches it off'])(
  'the tasks that the user has scheduled from their account pause when %s',
  async (event) => {
    const fixture = await createInboundFixture();
    const { chat, services, getScheduledTasks } = fixture;
    onTestFinished(chat.asUser(() => services.start()));
    const mark = (isOwn: boolean) =>
      chat.asUser(() => services.setOwnAccount('slack', 'direct:U1', isOwn));
    await mark(true);
    const { cronService } = getScheduledTasks();
    const schedule = { kind: 'every', everyMs: 3_600_000 } as const;
    const definition = { name: 'Mail', schedule, payload: { message: 'Send me each new mail' } };
    const { id } = await chat.asUser(() => cronService.createTask(definition));
    const task = () => chat.asUser(() => cronService.getTask(id));
    channelChanges.emit('slack');
    await mark(true);
    expect(task().enabled).toBe(true);
    if (event.includes('channel')) {
      fixture.settings.mayRun = false;
      channelChanges.emit('slack');
    } else await mark(false);
    await expect
      .poll(task)
      .toMatchObject({ enabled: false, nextRunAt: null, hasLostChatAccount: true });
    chat.asUser(() => cronService.toggleEnabled(id, true));
    expect(task().hasLostChatAccount).toBeUndefined();
  },
);
