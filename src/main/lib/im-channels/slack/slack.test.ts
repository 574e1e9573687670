import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { ChannelFake } from '../test/channel-behaviours.ts';
import { answerTo, startChannel, type StartedChannel } from '../test/start-channel.ts';
import { readChannelType } from './conversations.ts';
import { bindSlackSlashCommandToResponse } from './slash-commands.ts';
import { openFakeSlackChannel } from './test/fake-slack-channel.ts';
import type { SlackStandIn } from './test/slack-stand-in.ts';

let fake: ChannelFake & { slack: SlackStandIn };
let slack: SlackStandIn;
let channel: StartedChannel;
beforeEach(async () => {
  // Only the channel's own files may be sent.
  fake = await openFakeSlackChannel({ assertDeliverable: async (file) => file });
  slack = fake.slack;
  channel = await startChannel(fake.plugin, fake.config);
});
afterEach(async () => {
  await channel.stop();
  await fake.close();
});

const send = (request: ReturnType<typeof answerTo>) =>
  fake.plugin.message.adapter.sendFinal(request);
const received = (count: number) =>
  vi.waitFor(() => {
    expect(channel.received).toHaveLength(count);
    return channel.received.at(-1)!;
  });

it('answers in threads, where it then needs no mention', async () => {
  await slack.say('ann', 'lunch?', { channel: 'general' });
  const ts = await slack.say('ann', 'what is the plan & for whom?', {
    channel: 'general',
    mention: true,
  });
  const message = await received(1);
  expect(message).toMatchObject({
    conversation: {
      id: `slack:${slack.teamId}:channel:C000000001:thread:${ts}`,
      type: 'group',
      name: '#general',
    },
    sender: { name: 'ann' },
    content: { parts: [{ kind: 'text', text: 'what is the plan & for whom?' }] },
  });
  await send(answerTo(message, 'This one'));
  expect(slack.shown('general')).toMatchObject([{ thread: ts, text: 'This one' }]);

  await slack.say('bob', 'and then?', { channel: 'general', thread: ts });
  expect((await received(2)).conversation.id).toBe(message.conversation.id);
  await slack.say('bob', `<@${await slack.userId('ann')}> do you know?`, {
    channel: 'general',
    thread: ts,
  });
  await slack.say('ann', 'no', { channel: 'general', thread: ts });
  const parts = (await received(3)).content.parts;
  expect(parts).toEqual([{ kind: 'text', text: 'no' }]);
});

it('says in which thread of a direct conversation a message stands', async () => {
  const thread = await slack.say('ann', 'hello');
  await slack.say('ann', 'yes', { thread });
  const [first, second] = [await received(2), channel.received[0]];
  expect([first.thread, second?.thread]).toEqual([thread, undefined]);
  expect(first.conversation.id).toBe(second?.conversation.id);
});

it('takes a thread that went on while the application was away', async () => {
  await channel.stop();
  const options = { channel: 'general' };
  const thread = await slack.say('ann', 'what is the plan?', { ...options, mention: true });
  await slack.say('bob', 'and then?', { ...options, thread });
  channel = await startChannel(fake.plugin, fake.config);
  expect((await received(2)).content.parts).toEqual([{ kind: 'text', text: 'and then?' }]);
});

it('knows a thread after the next start although it could not be stored at first', async () => {
  const { state } = channel.context;
  const store = vi.spyOn(state, 'set').mockImplementationOnce(() => {
    throw new Error('The disk is full');
  });
  await slack.say('ann', 'hi', { channel: 'general', mention: true });
  await vi.waitFor(() => expect(store).toHaveBeenCalled());
  slack.events.repeat();
  const { conversation } = await received(1);
  expect(state.get('threads')).toEqual([conversation.id]);
});

it('pairs a channel once for all its threads, and finds a conversation again', async () => {
  await slack.say('ann', 'hi', { channel: 'general', mention: true });
  const { conversation, replyTarget, ...message } = await received(1);
  const { conversation: names, security, buildChannelData, buildReplyContextFromExt } = fake.plugin;
  const inbound = {
    ...message,
    conversationId: conversation.id,
    conversationType: conversation.type,
    content: { text: '[Quoted: Bob: Hello]\nhi' },
    replyContext: replyTarget.opaqueRoute,
  };
  const sent = { ...inbound, conversationName: conversation.name };
  expect(names?.formatChatName?.(sent)).toBe('#general: hi');
  const answer = { ...sent.replyContext, messageTs: '2.0' };
  expect(names?.formatChatName?.({ ...sent, replyContext: answer })).toBeUndefined();
  const bindingKey = {
    bindingKey: `slack:${slack.teamId}:channel:C000000001`,
    kind: 'conversationId',
  };
  expect(security.resolveBindingKey?.(inbound)).toEqual(bindingKey);
  const { key, data } = buildChannelData!(inbound)!;
  const stored = {
    channelPlatform: 'slack',
    imConversationId: conversation.id,
    conversationType: 'group' as const,
    channelData: { [key]: data },
  };
  expect(security.resolveBindingKeyCandidatesFromStored?.(stored)).toEqual([bindingKey]);
  expect(buildReplyContextFromExt?.(stored)).toMatchObject({
    channelId: 'C000000001',
    threadTs: replyTarget.opaqueRoute?.threadTs,
  });
  expect(buildReplyContextFromExt?.({ ...stored, channelData: {} })).toBeUndefined();
});

it('marks a request until it is answered, and shows how it ended', async () => {
  const ask = async (text: string) => {
    const ts = await slack.say('ann', text);
    const message = await vi.waitFor(() => {
      const found = channel.received.find(({ messageId }) => messageId.endsWith(ts));
      expect(found).toBeDefined();
      return found!;
    });
    const [place = ''] = message.messageId.split(':');
    const shows = (...names: string[]) =>
      vi.waitFor(async () => expect(await slack.reactions(place, ts)).toEqual(names));
    await shows('eyes');
    return { message, shows };
  };
  const done = await ask('do it');
  // A command is answered while the agent works.
  await slack.say('ann', '/skill');
  const deliveryHints = { purpose: 'system', forcePlainText: true, turnComplete: true } as const;
  await send({ ...answerTo(await received(2), 'No skills'), deliveryHints });
  slack.refuse('chat.postMessage', 'fatal_error');
  await send(answerTo(done.message, 'Done'));
  await done.shows('x');
  slack.accept('chat.postMessage');
  await send(answerTo(done.message, 'Done'));
  await done.shows('white_check_mark');
  const failed = await ask('again');
  await send(answerTo(failed.message, { kind: 'error', title: 'Failed', description: 'No model' }));
  await failed.shows('x');
  const stopped = await ask('once more');
  await send(answerTo(stopped.message, 'The task was stopped.'));
  await stopped.shows('no_entry_sign');
  // Of several messages that wait for the user's approval, the last one is answered.
  const waiting = await ask('may I?');
  await slack.say('ann', 'please');
  await send(answerTo(await received(6), 'Yes'));
  await waiting.shows('white_check_mark');
  await ask('thanks');
});

it('repeats a command in the conversation and opens a thread for it', async () => {
  await slack.command('ann', '/agent', 'what’s <new>?', 'general');
  const message = await received(1);
  const [question] = slack.shown('general');
  expect(question?.text).toBe(`<@${await slack.userId('ann')}> asks: what’s &lt;new&gt;?`);
  expect(message.conversation.id).toContain(`:thread:${question?.ts}`);
  expect(message.replyTarget.opaqueRoute).toMatchObject({ initialResponseTs: question?.ts });

  await slack.command('ann', '/agent', 'new');
  const direct = await received(2);
  expect(direct.conversation).toMatchObject({
    type: 'direct',
    id: expect.not.stringContaining('thread'),
  });
  expect(direct.content.parts).toEqual([{ kind: 'text', text: '/new' }]);

  slack.refuse('chat.postMessage', 'not_in_channel');
  await slack.command('ann', '/agent', 'hello?', 'random');
  await slack.command('ann', '/agent', '  ');
  await vi.waitFor(() =>
    expect(slack.events.responses).toEqual([
      { text: expect.stringContaining('/invite') },
      { text: expect.stringContaining('/agent What') },
    ]),
  );
});

it('names its commands as Slack takes them', async () => {
  await slack.command('ann', '/agent', 'skill Weekly Report for May');
  expect(await received(1)).toMatchObject({
    commandPrefix: '/agent ',
    content: { parts: [{ kind: 'text', text: '/skill Weekly Report for May' }] },
  });
});

it('takes what is written into the thread of a command before the agent knows it', async () => {
  const { context } = channel;
  let release = (): void => {};
  const released = new Promise<void>((resolve) => (release = resolve));
  let calls = 0;
  context.whenActive = async (work) => {
    if (++calls === 1) await released;
    return work();
  };
  await slack.command('ann', '/agent', 'what is the plan?', 'general');
  await vi.waitFor(() => expect(calls).toBe(1));
  const [{ ts: thread } = { ts: '' }] = slack.shown('general');
  await slack.say('ann', 'for May', { channel: 'general', thread });
  await vi.waitFor(() => expect(calls).toBe(2));
  await new Promise(setImmediate);
  release();
  expect((await received(2)).content.parts).toEqual([{ kind: 'text', text: 'for May' }]);
});

it('lets nobody call a whole channel through the bot', async () => {
  // Slack escapes what people type, so these are ordinary characters.
  await slack.command('ann', '/agent', '&lt;!channel&gt; free cake', 'general');
  await send(answerTo(await received(1), 'The mail begins: "<!channel> free cake".'));
  const shown = slack.shown('general').map(({ text, blocks }) => text + JSON.stringify(blocks));
  expect(shown).toHaveLength(2);
  expect(shown.join()).not.toContain('<!channel>');
});

it('asks for permission with buttons, and passes on who pressed', async () => {
  await slack.say('ann', 'delete it', { channel: 'general', mention: true });
  const message = await received(1);
  await send(
    answerTo(message, {
      kind: 'permission',
      requestId: 'call-1',
      title: 'Approval',
      subject: `rm <https://a.com|b>${' x'.repeat(2000)} end`,
      notes: 'Deletes a file',
      actions: [],
    }),
  );
  const [card] = slack.shown('general');
  expect(card?.buttons).toEqual(['Allow', 'Deny', 'Stop the task']);
  expect(JSON.stringify(card?.blocks)).toMatch(/Deletes a file.*rm <https:\/\/a\.com\|b>.* end/);
  const bob = await slack.userId('bob');
  await slack.press('bob', 'Allow');
  await vi.waitFor(() => expect(slack.shown('general')[0]?.buttons).toEqual([]));
  expect(JSON.stringify(slack.shown('general')[0]?.blocks)).toContain(`Allowed by <@${bob}>`);
  expect(channel.presses).toEqual([
    {
      cardId: `C000000001:${card?.ts}`,
      action: 'allow',
      conversationId: message.conversation.id,
      userId: bob,
    },
  ]);
});

it('tells somebody else that they cannot answer', async () => {
  channel.context.handleCardPress = () => false;
  await slack.say('ann', 'delete it', { channel: 'general', mention: true });
  const message = await received(1);
  const permission = {
    requestId: '1',
    title: '',
    subject: '',
    notes: '',
  };
  await send(answerTo(message, { kind: 'permission', ...permission, actions: [] }));
  await slack.press('bob', 'Allow');
  await vi.waitFor(() =>
    expect(slack.calls.find(({ method }) => method === 'chat.postEphemeral')?.body).toMatchObject({
      user: expect.any(String),
      // Slack shows nothing if the card's own timestamp is given.
      thread_ts: message.replyTarget.opaqueRoute?.threadTs,
      text: expect.stringContaining('Only the person who asked'),
    }),
  );
  expect(slack.shown('general')[0]?.buttons).toContain('Allow');
});

it('exchanges files', async () => {
  await slack.say('ann', 'read this', { files: [{ name: 'notes.txt', content: 'buy milk' }] });
  const message = await received(1);
  const [, file] = message.content.parts as [unknown, { media: { path: string } }];
  expect(file).toMatchObject({ kind: 'file', media: { fileName: 'notes.txt' } });
  expect(path.dirname(file.media.path)).toBe(channel.context.mediaDirectory);
  expect(await readFile(file.media.path, 'utf8')).toBe('buy milk');

  const source = { kind: 'local-file', path: file.media.path } as const;
  const items = [{ id: '1', mediaType: 'file', source, fileName: 'copy.txt' } as const];
  const answer = answerTo(message, { kind: 'media', caption: 'Here', items });
  slack.refuse('files.completeUploadExternal', 'internal_error');
  expect(await send(answer)).toMatchObject({ status: 'partial_failed' });
  slack.accept('files.completeUploadExternal');
  expect(await send(answer)).toMatchObject({ status: 'sent' });
  expect(slack.shown()).toMatchObject([{ text: 'Here' }, { files: ['copy.txt'] }]);

  const again = { ...answer, idempotencyKey: 'again', logicalMessageId: 'again' };
  slack.loseAnswer('files.completeUploadExternal');
  expect(await send(again)).toMatchObject({ status: 'partial_failed' });
  expect(await send(again)).toMatchObject({ status: 'sent' });
  expect(fake.files()).toEqual(['copy.txt', 'copy.txt']);
});

it('reads a forwarded message, and names a file that it cannot get', async () => {
  const user = await slack.userId('ann');
  const attachments = [
    { is_share: true, author_name: 'Bob', text: 'Who is <@UAGENT>?' },
    { from_url: 'https://a.com', text: 'A page' },
  ];
  const files = [{ id: 'F1', name: null }];
  const fields = { type: 'message', channel: 'D9', channel_type: 'im', user, text: 'answer him' };
  const event = { ...fields, ts: '1700000000.000100', attachments, files };
  slack.events.deliver('events_api', { event });
  const { content, ownText, quotes } = await received(1);
  expect(ownText).toBe('answer him');
  expect(JSON.stringify(content)).toMatch(/answer him.*F1/);
  expect(quotes).toEqual([expect.stringMatching(/Bob: Who is @\w+\?/)]);
});

it('sends a suggested reply once, as its label says, and shows who has chosen it', async () => {
  await slack.say('ann', 'hello');
  const message = await received(1);
  expect(message.form).toBe('typed');
  await send(
    answerTo(message, 'Shall I?\n[[button: Show me the list first | allow]]\n[[button: No]]'),
  );
  const press = (): Promise<void> => slack.press('ann', 'Show me the list first');
  await Promise.all([press(), press()]);
  expect(await received(2)).toMatchObject({
    form: 'press',
    content: { parts: [{ kind: 'text', text: 'Show me the list first' }] },
  });
  await vi.waitFor(() => expect(slack.shown()[0]?.buttons).toEqual([]));
  const update = slack.calls.findLast(({ method }) => method === 'chat.update');
  expect(JSON.stringify(update?.body)).toMatch(/<@\w+>: Show me the list first/);
  await slack.say('ann', 'And then?');
  expect((await received(3)).content.parts).toEqual([{ kind: 'text', text: 'And then?' }]);
});

it('never replaces the answer by an earlier state of it', async () => {
  await slack.say('ann', 'hello');
  const message = await received(1);
  const { adapter } = fake.plugin.message;
  const lane = 'turn-1';
  const sourceSubChatId = 'long-report';
  const answer = { lane, sequence: 1, sourceSubChatId };
  const state = (text: string) => ({ ...answerTo(message, text), ...answer });
  await adapter.updateLive!(state('One'));
  // The second one has to wait, because Slack allows few edits.
  const waiting = [
    adapter.updateLive!(state('One two')),
    adapter.updateLive!(state('One two three')),
  ];
  // "/new" has begun another agent conversation, which answers in the same place.
  const reset = (subChatId: string): void =>
    fake.plugin.interaction!.resetConversationStreamState!(message.conversation.id, subChatId);
  reset('short-question');
  await send(state('The whole answer'));
  await Promise.all(waiting);
  expect(slack.shown()).toMatchObject([{ text: 'The whole answer' }]);

  reset(sourceSubChatId);
  await adapter.updateLive!(state('Next'));
  expect(slack.shown()).toMatchObject([{ text: 'The whole answer' }, { text: 'Next' }]);
});

it('goes on with an answer and its question after a reconnect', async () => {
  const ts = await slack.say('ann', 'hello');
  const message = await received(1);
  const answer = (text: string) => ({ ...answerTo(message, text), lane: 'turn-1', sequence: 1 });
  await fake.plugin.message.adapter.updateLive!(answer('One'));
  const question = { title: 'Approval', subject: '', notes: '' };
  const permission = answerTo(message, {
    kind: 'permission',
    requestId: '1',
    ...question,
    actions: [],
  });
  await send({ ...permission, deliveryHints: { purpose: 'system' } });

  await channel.stop('reconnect');
  channel = await startChannel(fake.plugin, fake.config);
  await slack.press('ann', 'Allow');
  await vi.waitFor(() => expect(slack.shown().at(-1)?.buttons).toEqual([]));
  await send(answer('One two'));
  expect(slack.shown()).toMatchObject([
    { text: 'One two' },
    { text: expect.stringContaining('Approval') },
  ]);
  const [place = ''] = message.messageId.split(':');
  await vi.waitFor(async () => {
    expect(await slack.reactions(place, ts)).toEqual(['white_check_mark']);
  });
});

it('receives a mention although the sign-in expires while the message is read', async () => {
  const { context } = channel;
  const set = context.state.set.bind(context.state);
  let isPaused = false;
  context.state.set = (key, value) => {
    if (isPaused) throw new Error('IDENTITY_AUTHORIZATION_PAUSED');
    set(key, value);
  };
  context.whenActive = async (work) => {
    isPaused = false;
    const result = work();
    isPaused = true;
    return result;
  };
  await slack.say('ann', 'lunch?', { channel: 'general', mention: true });
  expect((await received(1)).conversation.type).toBe('group');
});

it('does not repeat a message whose acceptance was not reported', async () => {
  await slack.say('ann', 'hello');
  const answer = answerTo(await received(1), 'Hello');
  slack.loseAnswer('chat.postMessage');
  expect(await send(answer)).toMatchObject({ status: 'failed' });
  expect(await send(answer)).toMatchObject({ status: 'sent' });
  expect(slack.shown()).toMatchObject([{ text: 'Hello' }]);
});

it('shows a question once although its acceptance was not reported', async () => {
  await slack.say('ann', 'delete it', { channel: 'general', mention: true });
  const message = await received(1);
  const question = { title: 'Approval', subject: '', notes: '' };
  const permission = { kind: 'permission', requestId: 'call-1', ...question } as const;
  const request = answerTo(message, { ...permission, actions: [] });
  slack.loseAnswer('chat.postMessage');
  expect(await send(request)).toMatchObject({ status: 'failed' });
  await channel.stop('reconnect');
  channel = await startChannel(fake.plugin, fake.config);
  expect(await send(request)).toMatchObject({ status: 'sent' });
  await slack.press('ann', 'Allow');
  await vi.waitFor(() =>
    expect(slack.shown()).toMatchObject([
      { text: expect.stringContaining('Approval'), buttons: [] },
    ]),
  );
});

it('sends a long answer whose notification would end within an emoji', async () => {
  await slack.say('ann', 'hello');
  const answer = answerTo(await received(1), `${'x'.repeat(2999)}😀 end`);
  expect(await send(answer)).toMatchObject({ status: 'sent' });
});

it('keeps the direct messages of a group one conversation', () => {
  const conversationId = 'slack:T1:channel:C1';
  const message = {
    channelId: 'slack',
    conversationId,
    conversationType: 'group' as const,
    sender: { id: 'U1', name: 'Ann' },
    form: 'typed' as const,
    content: { text: 'hi' },
    messageId: '',
    timestamp: 0,
    replyContext: { teamId: 'T1', channelId: 'C1' },
  };
  const bind = (channelType: unknown) =>
    bindSlackSlashCommandToResponse({ ...message, context: { channelType } }, '1.2').conversationId;
  expect(bind(readChannelType('mpdm-ann--bob-1'))).toBe(conversationId);
  expect(bind(readChannelType('general'))).toBe(`${conversationId}:thread:1.2`);
});
