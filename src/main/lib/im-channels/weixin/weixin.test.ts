import { readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { t } from '#main/lib/desktop/language.ts';
import { eventually } from '#test/eventually.ts';
import { buildAutoReplyFromQueueState } from '../framework/platform-adapter/auto-reply.ts';
import { toInboundMessage } from '../framework/plugins/inbound-envelope.ts';
import { createAutoReplyFinalMessageRequest } from '../framework/platform-adapter/message-requests.ts';
import type { FinalMessageRequest } from '../framework/plugins/reply-records.ts';
import { answerTo, startChannel, type StartedChannel } from '../test/start-channel.ts';
import { combinePartOutcomes, UnconfirmedSends } from './delivery-record.ts';
import { MessageItemType } from './ilink/ilink-records.ts';
import { bodyFromItemList } from './inbound-body.ts';
import { toWeixinPayload } from './payload.ts';
import { createWeixinPlugin } from './plugin.ts';
// Loads the channel's code before the tests, whose time is limited.
import './runtime.ts';
import { IlinkStandIn } from './test/ilink-stand-in.ts';

type Part = Parameters<typeof combinePartOutcomes>[1][number];

const { TEXT, VOICE, IMAGE, FILE } = MessageItemType;
const text = (content: string, ref_msg?: object) => ({
  type: TEXT,
  text_item: { text: content },
  ...(ref_msg && { ref_msg }),
});

describe('a WeChat message', () => {
  it.each([
    ['the first text', [text('one'), text('two')], 'one'],
    ['an empty text', [text(''), text('two')], ''],
    ['a transcription', [{ type: VOICE, voice_item: { text: 'spoken' } }], 'spoken'],
    ['nothing for a picture', [{ type: IMAGE }], ''],
    ['no quoted picture', [text('look', { title: 'x', message_item: { type: IMAGE } })], 'look'],
  ])('reads as %s', (_name, items, body) => {
    expect(bodyFromItemList(items)).toBe(body);
  });

  it('begins with the message that it quotes', () => {
    const quoted = { title: 'Ann', message_item: text('lunch?') };
    const quote = t('channels.weixin.quotedMessage', { quote: 'Ann | lunch?' });
    expect(bodyFromItemList([text('yes', quoted)])).toBe(`${quote}\nyes`);
  });
});

describe('a reply on WeChat', () => {
  it('shows only the last tool', () => {
    const steps = [{ toolName: 'A' }, { toolName: 'B', safeDetail: 'x' }];
    const show = (status: string, shown = steps) =>
      toWeixinPayload({ kind: 'tool-progress', status, steps: shown }).text;
    expect([show('running'), show('completed', steps.slice(0, 1)), show('running', [])]).toEqual([
      '🔧 B：x',
      '✅ A',
      '',
    ]);
  });

  it('reports which parts failed', () => {
    const receipt = { channelId: 'weixin', platformMessageId: '1', timestamp: 0 };
    const sent: Part = { partId: 'a', status: 'sent', receipts: [receipt] };
    const failed: Part = { partId: 'b', status: 'failed', receipts: [] };
    const error = { code: 'x', message: 'no', retryable: false };
    const combine = (...parts: Part[]) =>
      combinePartOutcomes(
        parts.flatMap(({ receipts }) => receipts),
        parts,
      );
    expect(combine(sent, failed, sent)).toMatchObject({
      status: 'partial_failed',
      error: { code: 'weixin_delivery_failed', retryable: true },
      retry: { strategy: 'retry-failed-parts' },
    });
    expect(combine({ ...failed, error })).toMatchObject({
      status: 'failed',
      error,
      retry: { strategy: 'none' },
    });
    expect(combine()).toMatchObject({ status: 'suppressed', reason: 'empty_presentation' });
  });

  it('raises one alert for each run of unconfirmed messages', () => {
    const alerts: number[] = [];
    const sends = new UnconfirmedSends({ threshold: 3, alert: (count) => alerts.push(count) });
    const count = (pattern: string) => {
      for (const mark of pattern) sends.count(mark === '+');
    };
    count('--+--+');
    expect(alerts).toEqual([]);
    count('-----+---');
    expect(alerts).toEqual([3, 3]);
  });
});

describe('the WeChat channel', () => {
  let wechat: IlinkStandIn;
  let channel: StartedChannel;
  const start = async (accept?: Parameters<typeof startChannel>[2]) => {
    plugin = createWeixinPlugin({
      endpoints: wechat.endpoints,
      assertDeliverableFile: async (file) => file,
    });
    channel = await startChannel(plugin, wechat.config, accept);
  };
  let plugin: ReturnType<typeof createWeixinPlugin>;
  const send = (request: FinalMessageRequest) => plugin.message.adapter.sendFinal(request);
  const received = async (count = 1) => {
    await eventually(() => channel.received).toHaveLength(count);
    return channel.received.at(-1)!;
  };
  const callsOf = (name: string) => wechat.calls.filter((call) => call.name === name);

  beforeEach(async () => {
    wechat = await IlinkStandIn.start();
  });
  afterEach(async () => {
    await channel.stop();
    await wechat.close();
  });

  it('hands over a voice message as text and a file with its name and content', async () => {
    await start();
    const content = Buffer.from('quarterly figures');
    const file = { media: wechat.addFile(content), file_name: 'figures.txt' };
    wechat.send([
      { type: VOICE, voice_item: { text: 'summarise this', media: wechat.addFile(content) } },
      { type: FILE, file_item: file },
    ]);
    const { parts } = (await received()).content;
    expect(parts).toMatchObject([
      { kind: 'text', text: 'summarise this' },
      { kind: 'file', media: { fileName: 'figures.txt', mimeType: 'text/plain' } },
    ]);
    const saved = parts[1] as unknown as { media: { path: string } };
    expect(path.dirname(saved.media.path)).toBe(channel.context.mediaDirectory);
    expect(await readFile(saved.media.path)).toEqual(content);
  });

  it('takes the words under a quoted question as the answer to it', async () => {
    await start();
    wechat.send([text('yes', { title: 'May I delete it?' })]);
    const message = toInboundMessage(await received());
    expect(message).toMatchObject({
      content: { text: 'yes' },
      quotes: [expect.stringContaining('May I delete it?')],
    });
  });

  it('tells apart messages whose long ids differ in the last digit', async () => {
    await start();
    wechat.say('one');
    wechat.say('two');
    await received(2);
    expect(new Set(channel.received.map(({ messageId }) => messageId)).size).toBe(2);
  });

  it('remembers its position in the updates', async () => {
    await start();
    wechat.say('before');
    await received();
    const { state } = channel.context;
    await eventually(() => state.get('updates')).toBeDefined();
    expect(state.get('updates')).toMatchObject({ cursor: '1' });
  });

  it('offers a message again that could not be stored', async () => {
    let failures = 1;
    await start(() => {
      if (failures-- > 0) throw new Error('the database is locked');
    });
    wechat.say('hello');
    await received();
    expect(failures).toBe(-1);
  });

  it('stops while a file is still on its way', async () => {
    await start();
    wechat.holdsDownloads = true;
    wechat.send([{ type: FILE, file_item: { media: wechat.addFile(Buffer.from('figures')) } }]);
    await eventually(() => wechat.heldDownloads).toBe(1);
    await channel.stop();
    expect(callsOf('notifystop')).toHaveLength(1);
  });

  it('counts as connected only while the service answers', async () => {
    wechat.answers.set('notifystart', { ret: -1 });
    wechat.answers.set('getupdates', { ret: -1, errmsg: 'out of order' });
    await start();
    await eventually(() => channel.statuses.at(-1)).toMatch(/^connecting: .*out of order/);
    expect(channel.statuses).not.toContain('connected');
    wechat.answers.clear();
    await eventually(() => channel.statuses.at(-1)).toBe('connected');
  });

  it('asks the user to log in again when the login has expired', async () => {
    wechat.answers.set('getupdates', { ret: 0, errcode: -14, errmsg: 'session timeout' });
    await start();
    const failure = `failed: ${t('channels.weixin.loginExpired')}`;
    await eventually(() => channel.statuses.at(-1)).toMatch(/^failed/);
    expect(channel.statuses.at(-1)).toBe(failure);
  });

  it('shows that the agent types until its turn ends', async () => {
    await start();
    wechat.say('hello');
    const message = await received();
    const inboundMessage = toInboundMessage(message);
    const context = buildAutoReplyFromQueueState(inboundMessage, false, { queued: [] });
    const outcome = await send(createAutoReplyFinalMessageRequest({ context }));
    expect(outcome.status).toBe('suppressed');
    await eventually(() => callsOf('sendtyping')).toHaveLength(1);
    await plugin.interaction!.cleanupTyping!(wechat.userId);
    const user = { ilink_user_id: wechat.userId, typing_ticket: 'ticket-context-1' };
    expect(callsOf('sendtyping').map(({ body }) => body)).toMatchObject([
      { ...user, status: 1 },
      { ...user, status: 2 },
    ]);
  });

  it('shows that the agent types when the turn of a waiting message begins', async () => {
    await start();
    wechat.say('hello');
    const inboundMessage = toInboundMessage(await received());
    const context = buildAutoReplyFromQueueState(inboundMessage, true, { queued: [] });
    await send(createAutoReplyFinalMessageRequest({ context }));
    expect([wechat.sent.length, callsOf('sendtyping')]).toEqual([1, []]);
    plugin.interaction!.resetConversationStreamState!(wechat.userId, 'sub');
    await eventually(() => callsOf('sendtyping')).toHaveLength(1);
    await plugin.interaction!.cleanupTyping!(wechat.userId);
  });

  it('shows no typing without a ticket, and answers all the same', async () => {
    wechat.answers.set('getconfig', { ret: 5, errmsg: 'no' });
    await start();
    wechat.say('hello');
    const message = await received();
    await plugin.interaction!.cleanupTyping!(wechat.userId);
    expect(await send(answerTo(message, 'Hi'))).toMatchObject({ status: 'sent' });
    expect(callsOf('sendtyping')).toEqual([]);
    expect(wechat.sent).toMatchObject([{ context_token: 'context-1' }]);
  });

  it('sends the missing parts only when a reply is repeated', async () => {
    await start();
    wechat.say('report, please');
    const message = await received();
    const directory = channel.context.mediaDirectory;
    const file = path.join(directory, 'report.pdf');
    await writeFile(file, '%PDF-1.7');
    const source = { kind: 'local-file', path: file } as const;
    const items = [{ id: '1', mediaType: 'file', source } as const];
    const reply = answerTo(message, { kind: 'media', caption: 'Here it is', items });
    wechat.answers.set('getuploadurl', { ret: 9, errmsg: 'try later' });
    expect(await send(reply)).toMatchObject({
      status: 'partial_failed',
    });
    wechat.answers.clear();
    expect(await send(reply)).toMatchObject({
      status: 'sent',
      receipts: [{}, {}],
    });
    expect(wechat.shown()).toEqual(['Here it is', 'report.pdf']);
    const { media } = wechat.sent[1]!.item_list[0]!.file_item as { media: Record<string, string> };
    expect(wechat.readUpload(media.encrypt_query_param!).toString()).toBe('%PDF-1.7');
  });
});
