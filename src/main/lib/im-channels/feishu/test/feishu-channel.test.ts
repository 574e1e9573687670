import { readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { t } from '#main/lib/desktop/language.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type {
  ChannelPluginDefinition,
  PermissionCard,
} from '../../framework/plugins/channel-plugin.ts';
import type { ChannelInboundEnvelope } from '../../framework/plugins/inbound-message.ts';
import type {
  FinalMessageRequest,
  LiveMessageRequest,
  Presentation,
} from '../../framework/plugins/reply-records.ts';
import { answerTo, startChannel, type StartedChannel } from '../../test/start-channel.ts';
import { feishuAddressesAt } from '../api/addresses.ts';
import { createFeishuPlugin } from '../plugin.ts';
import { FeishuStandIn } from './feishu-stand-in.ts';

let feishu: FeishuStandIn;
let plugin: ChannelPluginDefinition;
let channel: StartedChannel;
let registered: Map<string, PermissionCard>;

const start = (): Promise<StartedChannel> =>
  startChannel(plugin, { enabled: true, appId: feishu.appId, appSecret: feishu.appSecret });

beforeEach(async () => {
  feishu = await FeishuStandIn.start();
  registered = new Map();
  plugin = createFeishuPlugin('feishu', {
    getAddresses: () => feishuAddressesAt(feishu.origin),
    registerPermissionCard: (_channelId, requestId, card) => void registered.set(requestId, card),
    async assertDeliverable(file) {
      if (file.includes('secret')) throw new Error('Not allowed');
      return file;
    },
  });
  channel = await start();
  await eventually(() => channel.statuses.at(-1)).toBe('connected');
});
afterEach(async () => {
  await channel.stop();
  feishu.close();
});

const received = async (count = 1): Promise<ChannelInboundEnvelope> => {
  await eventually(() => channel.received.length).toBe(count);
  return channel.received.at(-1)!;
};
const grow = (message: ChannelInboundEnvelope, text: string, presentation?: Presentation) =>
  plugin.message.adapter.updateLive!({
    ...answerTo(message, presentation ?? text),
    lane: `answer:${message.messageId}`,
    sequence: 1,
  } satisfies LiveMessageRequest);
const send = (
  message: ChannelInboundEnvelope,
  presentation: string | Presentation,
  fields: Partial<FinalMessageRequest> = {},
) =>
  plugin.message.adapter.sendFinal({
    ...answerTo(message, presentation),
    ...fields,
  });

const systemMessage = (id: string): Partial<FinalMessageRequest> => ({
  logicalMessageId: id,
  idempotencyKey: id,
  deliveryHints: { purpose: 'system' },
});

it('reads who wrote what, and ignores group messages that do not mention the robot', async () => {
  feishu.say('not for you', { isGroup: true, mentionsBot: false });
  feishu.say('summarise this', { isGroup: true });
  expect(await received()).toMatchObject({
    conversation: { id: 'oc_group', type: 'group', name: 'Office' },
    sender: { id: 'ou_ann', name: 'Ann' },
    content: { parts: [{ kind: 'text', text: 'summarise this' }] },
    replyTarget: { opaqueRoute: { chatId: 'oc_group' } },
  });
});

it('takes what a question replies to, with its file, but not its own answers', async () => {
  feishu.resources.set('file_1', { type: 'text/plain', content: 'plan' });
  const group = { isGroup: true };
  const silent = { isGroup: true, mentionsBot: false };
  const content = { file_key: 'file_1', file_name: 'plan.txt' };
  const file = feishu.say('', { ...silent, type: 'file', content });
  feishu.say('summarise this', { ...group, replyTo: file });
  const question = await received();
  expect(question.content.parts).toMatchObject([
    { kind: 'text', text: 'summarise this' },
    { kind: 'file', media: { fileName: 'plan.txt' } },
  ]);

  const remark = feishu.say('又改期了', silent);
  feishu.say('translate this', { ...group, replyTo: remark });
  const quote = t('channels.weixin.quotedMessage', { quote: '又改期了' });
  expect(await received(2)).toMatchObject({
    content: { parts: [{ kind: 'text', text: 'translate this' }] },
    quotes: [quote],
  });

  await send(question, 'Done', systemMessage('done'));
  feishu.say('thanks', { ...group, replyTo: feishu.messages.at(-1)!.id });
  expect((await received(3)).content.parts).toEqual([{ kind: 'text', text: 'thanks' }]);
});

it('stays out of the talk of a group while it cannot read its own id', async () => {
  feishu.intercept = ({ path: url }) =>
    url.includes('/bot/v3/info') ? { body: { code: 1 } } : undefined;
  await channel.stop();
  channel = await start();
  feishu.say('not for you', { isGroup: true, mentionsBot: false });
  feishu.say('summarise this', { isGroup: true });
  const { content, form } = await received();
  expect(JSON.stringify(content)).toContain('summarise this');
  // It may mention a colleague, and then its "yes" must allow nothing.
  expect(form).toBe('typed');
});

it('keeps every picture of a message, and says which file is missing', async () => {
  feishu.resources.set('img_1', { type: 'image/png', content: 'first' });
  feishu.resources.set('img_2', { type: 'image/png', content: 'second' });
  const picture = (image_key: string) => ({ tag: 'img', image_key });
  const paragraph = [{ tag: 'text', text: 'compare ' }, picture('img_1'), picture('img_2')];
  feishu.say('', { type: 'post', content: { content: [paragraph] } });
  const { content } = await received();
  const [text, ...pictures] = content.parts;
  expect(text).toEqual({ kind: 'text', text: 'compare' });
  const files = pictures.map((part) => ('media' in part ? part.media.path : ''));
  expect(await Promise.all(files.map((file) => readFile(file, 'utf8')))).toEqual([
    'first',
    'second',
  ]);
  expect(feishu.requests.filter(({ path: url }) => url.endsWith('?type=image'))).toHaveLength(2);

  feishu.say('', { type: 'file', content: { file_key: 'gone', file_name: 'a (1).pdf' } });
  const missing = '[file "a (1).pdf": could not be downloaded]';
  expect((await received(2)).content.parts).toEqual([{ kind: 'text', text: missing }]);
});

it('lets an answer go on below a question, and accepts a press with the name of its presser', async () => {
  feishu.say('clean up');
  const message = await received();
  await grow(message, 'I will delete two files.');
  const question: Presentation = {
    kind: 'permission',
    requestId: 'call-1',
    title: 'Allow this command?',
    subject: 'rm **a** b',
    notes: 'Deletes two files.',
    actions: [{ id: 'allow', label: 'Allow', style: 'primary' }],
  };
  await send(message, question, systemMessage('permission'));
  expect(feishu.shown().at(-1)).toContain('Deletes two files.\nrm **a** b');
  feishu.press('ou_bob', 'Allow');
  await eventually(() => feishu.shown().at(-1)).toContain('Allowed');
  expect(channel.presses).toMatchObject([
    { userId: 'ou_bob', action: 'allow', conversationId: 'oc_ou_ann' },
  ]);

  await plugin.message.adapter.updatePermissionCard!(registered.get('call-1')!, 'expired');
  expect(feishu.shown().at(-1)).toContain('No longer needed');

  await grow(message, 'I will delete two files.\n\nMoment.');
  await send(message, { kind: 'text', text: 'Which ones?' }, systemMessage('question'));
  await send(message, 'I will delete two files.\n\nMoment.\n\nDone.');
  const [before, , between, , after] = feishu.shown();
  expect([before, between]).toEqual(['I will delete two files.', 'Moment.']);
  expect(after).toMatch(/^Done\./);
});

it('continues a long answer on further cards, with its code intact', async () => {
  feishu.say('write it all down');
  const message = await received();
  const lines = Array.from({ length: 1500 }, (_, index) => `line ${index} of the program`);
  const text = ['Here it is:', '```', ...lines, '```', 'That is all.'].join('\n');
  await grow(message, text.slice(0, 30_000));
  await send(message, text);
  const shown = feishu.shown();
  expect(shown.length).toBeGreaterThan(2);
  expect(shown.map((card) => card.split('```').length % 2)).toEqual(shown.map(() => 1));
  const numbers = shown.join('\n').match(/line \d+/g);
  expect(numbers).toEqual(lines.map((_, index) => `line ${index}`));
});

it('shows reasoning and tools on the growing card', async () => {
  feishu.say('why?');
  const message = await received();
  await grow(message, '<think>Let me see');
  expect(feishu.shown()).toEqual([expect.stringContaining('**Thinking...**\n\nLet me see')]);
  const lane = `answer:${message.messageId}`;
  const showTools = (status: string) =>
    plugin.message.adapter.updateLive!({
      ...answerTo(message, {
        kind: 'tool-progress',
        status,
        steps: [{ toolName: 'Bash', safeDetail: 'npm test' }],
      }),
      lane: `${lane}:tools`,
      sequence: 2,
    });
  await grow(message, '<think>Let me see</think>Because');
  await showTools('running');
  expect(feishu.shown()).toEqual([expect.stringMatching(/^Because\n\n.*npm test$/)]);
  await showTools('completed');
  await send(message, '<think>Let me see</think>Because of this.');
  expect(feishu.shown()).toEqual([expect.stringMatching(/Let me see[^]*Because of this\./)]);
});

it('ends the card of a turn that brings only a file', async () => {
  feishu.say('draw');
  const message = await received();
  const steps = [{ toolName: 'Draw' }];
  await grow(message, '', { kind: 'tool-progress', status: 'running', steps });
  const file = path.join(temporaryDirectory(), 'drawing.png');
  await writeFile(file, 'png');
  const source = { kind: 'local-file', path: file } as const;
  await send(message, { kind: 'media', items: [{ id: '1', mediaType: 'image', source }] });
  expect(feishu.uploads).toEqual(['drawing.png']);
  expect(feishu.shown()).toEqual(['Done.']);
});

it('answers in plain messages if the platform takes no cards', async () => {
  feishu.intercept = ({ path: url }) =>
    url.includes('/cards') ? { status: 403, body: { code: 99991672 } } : undefined;
  feishu.say('hello');
  const message = await received();
  expect(await grow(message, 'Hi')).toMatchObject({ status: 'suppressed' });
  expect(await send(message, 'Hi there')).toMatchObject({ status: 'sent' });
  expect(feishu.shown()).toEqual(['Hi there']);
});

it('repairs a card over a new connection if the network fails', async () => {
  feishu.say('hello');
  const message = await received();
  await grow(message, 'Hi');
  let failures = 2;
  feishu.intercept = ({ method, path: url }) =>
    method === 'PUT' && url.includes('/cards') && failures-- > 0 ? 'hang up' : undefined;
  expect(await send(message, 'Hi there')).toMatchObject({ status: 'sent' });
  expect(feishu.shown()).toEqual([expect.stringContaining('Hi there')]);
});

it('does not repeat an answer whose arrival was not reported', async () => {
  feishu.say('hello');
  const message = await received();
  feishu.intercept = ({ path: url }) => (url.endsWith('/reply') ? 'lose the answer' : undefined);
  expect(await send(message, 'Hi')).toMatchObject({ status: 'failed' });
  feishu.intercept = undefined;
  expect(await send(message, 'Hi')).toMatchObject({ status: 'sent' });
  expect(feishu.shown()).toEqual(['Hi']);
});

it('ends a growing card whose arrival was not reported', async () => {
  feishu.say('hello');
  const message = await received();
  const loseAnswers = (): void => {
    feishu.intercept = ({ path: url }) => (url.endsWith('/reply') ? 'lose the answer' : undefined);
  };
  loseAnswers();
  await grow(message, 'Half');
  expect(await send(message, 'Half of it')).toMatchObject({ status: 'failed' });
  feishu.intercept = undefined;
  expect(await send(message, 'Half of it')).toMatchObject({ status: 'sent' });
  expect(feishu.shown()).toEqual(['Half of it']);

  feishu.say('once more');
  const next = await received(2);
  loseAnswers();
  await grow(next, 'Half');
  await channel.stop();
  expect(feishu.shown()).toEqual(['Half of it', 'Aborted.']);
});

it('answers a command without ending the answer that still grows', async () => {
  feishu.say('hello');
  const message = await received();
  await grow(message, 'One');
  feishu.say('/skill');
  const deliveryHints = { purpose: 'system', turnComplete: true } as const;
  await send(await received(2), 'No skills', { deliveryHints });
  await grow(message, 'One moment');
  expect(feishu.shown()).toEqual(['One moment', 'No skills']);
});

it('names a file that could not be sent, and sends only that one again', async () => {
  const directory = temporaryDirectory();
  const files = ['report.pdf', 'secret.txt'].map((name) => path.join(directory, name));
  await Promise.all(files.map((file) => writeFile(file, 'content')));
  feishu.say('send the report');
  const message = await received();
  const media: Presentation = {
    kind: 'media',
    caption: 'Here you are',
    items: files.map((file) => ({
      id: file,
      mediaType: 'file',
      source: { kind: 'local-file', path: file },
    })),
  };
  for (let attempt = 0; attempt < 2; attempt++) {
    expect(await send(message, media)).toMatchObject({
      status: 'partial_failed',
      parts: [{ partId: 'media-2' }],
    });
  }
  expect(feishu.uploads).toEqual(['report.pdf']);
  expect(feishu.shown()).toEqual(['Here you are']);
});

it('shows a file once whose confirmation was lost', async () => {
  const file = path.join(temporaryDirectory(), 'report.pdf');
  await writeFile(file, 'content');
  feishu.say('send the report');
  const message = await received();
  const source = { kind: 'local-file', path: file } as const;
  const media: Presentation = { kind: 'media', items: [{ id: '1', mediaType: 'file', source }] };
  feishu.intercept = ({ path: url }) =>
    url.includes('/im/v1/messages?') ? 'lose the answer' : undefined;
  expect(await send(message, media)).toMatchObject({ status: 'failed' });
  feishu.intercept = undefined;
  expect(await send(message, media)).toMatchObject({ status: 'sent' });
  expect(feishu.messages).toMatchObject([{ type: 'file' }]);
});

it('marks the message that the agent works on until it answers', async () => {
  feishu.say('hello');
  const message = await received();
  const { messageId, timestamp, sender } = message;
  const source = { messageId, timestamp, sender, content: { text: 'hello' } };
  const state = { currentTask: null, pendingMessages: [], source };
  const reply: Presentation = { kind: 'auto-reply', status: 'processing', ...state };
  await send(message, reply, systemMessage('auto-reply'));
  expect(feishu.reactions.get(messageId)).toBe('Typing');
  await plugin.interaction!.cleanupTyping!(message.conversation.id);
  expect(feishu.reactions.size).toBe(0);
  expect(feishu.messages).toEqual([]);
});

it('marks an answer that the stop of the channel interrupts', async () => {
  feishu.say('hello');
  await grow(await received(), 'One moment');
  await channel.stop();
  expect(feishu.shown()).toEqual([expect.stringContaining('Aborted.')]);
});

it('uses new credentials at once, and says why others are refused', async () => {
  await channel.stop();
  feishu.appSecret = 'new-secret';
  channel = await start();
  feishu.say('hello');
  await send(await received(), 'Hi');
  expect(feishu.shown()).toHaveLength(1);

  const refused = await startChannel(plugin, {
    enabled: true,
    appId: feishu.appId,
    appSecret: 'wrong',
  });
  await eventually(() => refused.statuses.at(-1)).toContain('wrong secret');
  await refused.stop();
  const misspelt = await startChannel(plugin, { appId: 'my-app', appSecret: 'x' });
  expect(misspelt.statuses).toEqual([expect.stringContaining('cli_')]);
  await misspelt.stop();
  feishu.close();
  await expect(start()).rejects.toThrow('could not be reached');
});
