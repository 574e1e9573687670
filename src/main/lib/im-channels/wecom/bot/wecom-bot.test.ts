import { readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { t } from '#main/lib/desktop/language.ts';
import { silentLogger } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { buildAutoReplyFromQueueState } from '../../framework/platform-adapter/auto-reply.ts';
import { toInboundMessage } from '../../framework/plugins/inbound-envelope.ts';
import { createAutoReplyFinalMessageRequest } from '../../framework/platform-adapter/message-requests.ts';
import { answerTo, startChannel, type StartedChannel } from '../../test/start-channel.ts';
import { WecomBotStandIn } from '../test/bot-stand-in.ts';
import { formatAutoReply } from './auto-reply.ts';
import { EnterChatDeduper } from './enter-chat-deduper.ts';
import { WecomInboundMedia } from './inbound-media.ts';
import { sendMediaAttachments } from './media-attachments.ts';
import { createWecomBotPlugin } from './plugin.ts';
import { type UserListState, WecomUserNames } from './user-names.ts';

describe('the record of welcomed users', () => {
  it('claims a key once for a time', () => {
    const deduper = new EnterChatDeduper({ ttlMs: 100 });
    const claims = [0, 99, 100].map((now) => deduper.tryClaim('ann', now));
    expect([...claims, deduper.tryClaim(''), deduper.size]).toEqual([true, false, true, true, 1]);
  });

  it('forgets the oldest key when it is full', () => {
    const deduper = new EnterChatDeduper({ maxEntries: 1 });
    const claims = ['ann', 'bob', 'bob', 'ann'].map((key) => deduper.tryClaim(key));
    expect([claims, deduper.size]).toEqual([[true, true, false, true], 1]);
  });
});

describe('the automatic reply', () => {
  const waiting = (text: string) => ({ text, senderName: 'Ann', hasImage: false, hasFile: false });

  it('lists who waits for what', () => {
    const pendingMessages = [waiting('one'), waiting('two')];
    const state = { status: 'queued', currentTask: null, pendingMessages } as const;
    expect(formatAutoReply(state).split('\n\n')).toEqual([
      t('channels.autoReply.queued'),
      t('channels.autoReply.pending'),
      '- Ann: "one"',
      '- Ann: "two"',
      '---',
      t('channels.autoReply.stopHint'),
    ]);
    const currentTask = { ...waiting('now'), elapsedSeconds: 5 };
    expect(formatAutoReply({ ...state, currentTask }).split('\n\n')).toHaveLength(7);
  });
});

describe('the names of WeCom users', () => {
  const open = (answer: object) => {
    const calls: unknown[] = [];
    const callTool = async (...call: unknown[]) => {
      calls.push(call);
      return { content: [{ type: 'text' as const, text: JSON.stringify(answer) }] };
    };
    const names = new WecomUserNames({
      callTool,
      assertLookupActivation: () => {},
      log: silentLogger,
    });
    const cache = new Map([['known', 'Before']]);
    const state: UserListState = { lastFetchedAt: 0, refreshing: false };
    const resolve = (userId: string) => names.resolveUserName(userId, cache, state);
    return { calls, resolve, cache, state };
  };

  it('come from one list, also for users who are not in it', async () => {
    const list = [{ userid: 'ann', name: 'Ann' }, { userid: 'bob' }];
    const { calls, resolve } = open({ errcode: 0, userlist: list });
    const names = [await resolve('ann'), await resolve('bob'), await resolve('carl')];
    expect([names, calls]).toEqual([['Ann', undefined, undefined], [['get_userlist', {}]]]);
  });

  it('are answered from an old list while a new one is fetched', async () => {
    const { calls, resolve, state } = open({ userlist: [{ userid: 'known', name: 'After' }] });
    state.lastFetchedAt = 1;
    expect(await resolve('known')).toBe('Before');
    await eventually(() => resolve('known')).toBe('After');
    expect(calls).toHaveLength(1);
  });

  it('stay as they are if the list is refused', async () => {
    const { resolve, cache, state } = open({ errcode: 60_011, userlist: [] });
    expect(await resolve('ann')).toBeUndefined();
    expect([cache.size, state.lastFetchedAt]).toEqual([1, 0]);
  });
});

describe('files on WeCom', () => {
  it('are sent without the ones that fail', async () => {
    const file = path.join(import.meta.dirname, 'plugin.ts');
    const paths = [file, '/no/such.png', file];
    const tracked: unknown[] = [];
    const track = async (event: object) => tracked.push(event);
    const client = {
      uploadMedia: async () => ({ type: 'file' as const, media_id: 'm', created_at: '0' }),
      sendMediaMessage: async () => ({ headers: { req_id: '' } }),
    };
    const attachments = paths.map((name) => ({ path: name, type: 'file' as const }));
    const result = await sendMediaAttachments(client, 'chat', attachments, {
      log: silentLogger,
      track,
    });
    expect(result).toEqual({ sent: 2, failed: 1, lastError: expect.stringContaining('ENOENT') });
    expect(tracked).toMatchObject([{ success: true }, { success: false }, { success: true }]);
  });

  it('are saved under different names, with the type of their content', async () => {
    const mediaDirectory = temporaryDirectory();
    const media = new WecomInboundMedia({ mediaDirectory, log: silentLogger });
    const webp = Buffer.from('RIFF0000WEBPVP8 ');
    const saved = await media.downloadAndSaveImages(
      ['a', 'b', 'c'],
      new Map([['a', 'key']]),
      async (url) => {
        if (url === 'b') throw new Error('gone');
        return { buffer: webp };
      },
    );
    expect(saved).toHaveLength(2);
    expect(new Set(saved.map((file) => file.path)).size).toBe(2);
    for (const file of saved) expect(path.basename(file.path)).toMatch(/^image-\d+-.+\.webp$/);
  });
});

describe('a WeCom bot', () => {
  let wecom: WecomBotStandIn;
  let channel: StartedChannel;
  let bot: ReturnType<typeof createWecomBotPlugin>;

  const start = async (config: object = {}) => {
    const mcp = {
      start: () => async () => {},
      refresh: async () => {},
      callTool: () => Promise.reject(new Error('no')),
    };
    bot = createWecomBotPlugin({
      loadMcp: async () => mcp,
      assertDeliverableFile: async (file) => file,
    });
    channel = await startChannel(bot, { ...wecom.config, ...config });
  };
  const received = async (count = 1) => {
    await eventually(() => channel.received).toHaveLength(count);
    return channel.received.at(-1)!;
  };
  const welcomes = () => wecom.frames.filter(({ cmd }) => cmd === 'aibot_respond_welcome_msg');

  beforeEach(async () => {
    wecom = await WecomBotStandIn.start();
  });
  afterEach(async () => {
    await channel.stop();
    await wecom.close();
  });

  it('welcomes a user once, also after the event is repeated', async () => {
    await start();
    wecom.sendEvent('enter_chat');
    await eventually(() => welcomes()).toHaveLength(1);
    const key = `welcomed:${wecom.botId}:${wecom.userId}`;
    await eventually(() => channel.context.state.get(key)).toBe(true);
    wecom.repeat();
    wecom.say('hello');
    await received();
    expect(welcomes()).toHaveLength(1);
  });

  it('takes pictures, files and quoted text from a group', async () => {
    await start();
    const picture = Buffer.from('89504e470d0a1a0a00', 'hex');
    const msg_item = [
      { msgtype: 'text', text: { content: '@Agent compare these' } },
      { msgtype: 'image', image: wecom.addFile(picture) },
      { msgtype: 'image', image: wecom.addFile(picture, 'second.png') },
    ];
    const quote = { msgtype: 'text', text: { content: 'last year' } };
    wecom.send({ msgtype: 'mixed', chattype: 'group', chatid: 'g1', mixed: { msg_item }, quote });
    const { conversation, content, quotes } = await received();
    expect(conversation).toEqual({ id: 'g1', type: 'group', name: 'WeCom group g1' });
    expect(quotes).toEqual([t('channels.weixin.quotedMessage', { quote: 'last year' })]);
    expect(content.parts).toMatchObject([
      { kind: 'text', text: 'compare these' },
      { kind: 'image', media: { mimeType: 'image/png' } },
      { kind: 'image', media: { fileName: 'second.png' } },
    ]);
    const [, saved] = content.parts as unknown as { media: { path: string } }[];
    expect(await readFile(saved!.media.path)).toEqual(picture);
  });

  it('takes the file that a question quotes, also from somebody who only names the bot', async () => {
    await start();
    for (const [index, content] of ['@Agent what is new?', '@Agent '].entries()) {
      const quote = { msgtype: 'file', file: wecom.addFile(Buffer.from('plan'), 'plan.txt') };
      wecom.send({ msgtype: 'text', chattype: 'group', chatid: 'g1', text: { content }, quote });
      const parts = (await received(index + 1)).content.parts;
      expect(parts.at(-1)).toMatchObject({ kind: 'file', media: { fileName: 'plan.txt' } });
    }
  });

  it('answers in the message’s stream, and beside it once WeCom has closed that', async () => {
    await start();
    wecom.say('hello');
    const message = await received();
    const deliveryHints = { purpose: 'system' } as const;
    const question = { ...answerTo(message, 'May I?'), idempotencyKey: 'q', deliveryHints };
    const live = { ...answerTo(message, 'Let me see'), lane: 'turn', sequence: 1 };
    await bot.message.adapter.updateLive!(live);
    await bot.message.adapter.sendFinal(question);
    expect([wecom.shown, wecom.openStreams]).toEqual([['Let me see', 'May I?'], ['Let me see']]);
    wecom.acceptsStreams = false;
    const outcome = await bot.message.adapter.sendFinal(answerTo(message, 'Done'));
    expect([outcome.status, wecom.shown]).toEqual(['sent', ['Let me see', 'May I?', 'Done']]);
  });

  it('shows an answer once if the connection breaks before WeCom confirms it', async () => {
    await start();
    wecom.say('hello');
    const message = await received();
    wecom.losesNextEnd = true;
    const answer = answerTo(message, 'Hi');
    expect(await bot.message.adapter.sendFinal(answer)).toMatchObject({ status: 'sent' });
    expect([wecom.shown, wecom.openStreams]).toEqual([['Hi'], []]);
  });

  it('sends files, and only the missing ones when a reply is repeated', async () => {
    await start();
    wecom.say('files, please');
    const message = await received();
    const directory = channel.context.mediaDirectory;
    const toItem = (name: string) => {
      const source = { kind: 'local-file', path: path.join(directory, name) } as const;
      return { id: name, mediaType: 'file', source } as const;
    };
    const items = [toItem('large.bin'), toItem('late.txt')];
    await writeFile(items[0]!.source.path, Buffer.alloc(1_500_000));
    const reply = answerTo(message, { kind: 'media', items });
    const first = await bot.message.adapter.sendFinal(reply);
    expect([first.status, wecom.files]).toEqual(['partial_failed', ['large.bin']]);
    await writeFile(items[1]!.source.path, 'late');
    const second = await bot.message.adapter.sendFinal(reply);
    expect([second.status, wecom.files]).toEqual(['sent', ['large.bin', 'late.txt']]);
    expect([wecom.shown, wecom.openStreams]).toEqual([[t('channels.wecomBot.files')], []]);
  });

  it('shows in the stream that it works, until the answer takes its place', async () => {
    await start();
    wecom.say('hello');
    const message = await received();
    const inboundMessage = toInboundMessage(message);
    const context = buildAutoReplyFromQueueState(inboundMessage, false, { queued: [] });
    await bot.message.adapter.sendFinal(createAutoReplyFinalMessageRequest({ context }));
    expect(wecom.openStreams).toEqual([t('channels.wecomBot.processingEllipsis')]);
    await bot.message.adapter.sendFinal(answerTo(message, 'Hi'));
    expect([wecom.shown, wecom.openStreams]).toEqual([['Hi'], []]);
  });

  it('leaves no answer growing when it stops', async () => {
    await start();
    wecom.say('hello');
    const live = { ...answerTo(await received(), 'Half an'), lane: 'turn', sequence: 1 };
    await bot.message.adapter.updateLive!(live);
    await channel.stop();
    expect([wecom.shown, wecom.openStreams]).toEqual([['Half an'], []]);
  });

  it('fails with WeCom’s reason if the secret is wrong', async () => {
    await start({ secret: 'wrong' });
    await eventually(() => channel.statuses.at(-1)).toMatch(/^failed/);
    expect(channel.statuses.at(-1)).toContain('853000');
  });

  it('gives way to another computer that uses the same bot', async () => {
    await start();
    await eventually(() => channel.statuses.at(-1)).toBe('connected');
    wecom.sendEvent('disconnected_event');
    const reason = `failed: ${t('channels.wecomBot.takenOver')}`;
    await eventually(() => channel.statuses.at(-1)).toMatch(/^failed/);
    expect(channel.statuses.at(-1)).toBe(reason);
  });
});
