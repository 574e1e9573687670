import { expect, it, onTestFinished } from 'vitest';
import { eventually } from '#test/eventually.ts';
import type { ChannelInboundEnvelope } from '../../framework/plugins/inbound-message.ts';
import type {
  LiveMessageRequest,
  Presentation,
  ToolProgressStep,
} from '../../framework/plugins/reply-records.ts';
import { answerTo, startChannel } from '../../test/start-channel.ts';
import { createTambloPlugin } from '../plugin.ts';
import { startConversation, startTamblo } from './start-stand-in.ts';

type Conversation = Awaited<ReturnType<typeof startConversation>>;

async function hear(
  { tamblo, channel }: Conversation,
  text: string,
  options?: Parameters<typeof tamblo.say>[1],
): Promise<ChannelInboundEnvelope> {
  const id = tamblo.say(text, options);
  const find = () => channel.received.find(({ messageId }) => messageId === id);
  await eventually(find).toBeDefined();
  return find()!;
}

function live(
  message: ChannelInboundEnvelope,
  presentation: string | Presentation,
  lane = 'turn-1',
): LiveMessageRequest {
  return { ...answerTo(message, presentation), logicalMessageId: lane, lane, sequence: 1 };
}

const tools = (status: string, ...steps: ToolProgressStep[]): Presentation => ({
  kind: 'tool-progress',
  status,
  steps,
});

it('continues an answer on a new card after a tool has run', async () => {
  const conversation = await startConversation();
  const { tamblo, adapter } = conversation;
  const message = await hear(conversation, 'hello');
  const running = {
    toolName: 'Read',
    toolCallId: 't1',
    safeDetail: 'plan.md',
    state: 'running',
  } as const;
  const update = (...request: Parameters<typeof live>) => adapter.updateLive!(live(...request));

  await update(message, 'Let me look.');
  await update(message, tools('running', running), 'turn-1:tools');
  await update(message, 'Let me look.');
  await update(message, tools('completed', { ...running, state: 'failed' }), 'turn-1:tools');
  await update(message, 'Let me look. It says');
  await adapter.sendFinal(live(message, 'Let me look. It says: go.'));

  expect(tamblo.messages.map(({ text, isGrowing }) => [text, isGrowing])).toEqual([
    ['Let me look.', false],
    ['❌ **Read** `plan.md`', false],
    ['It says: go.', false],
  ]);
});

it('sends a whole answer that was followed from its middle on', async () => {
  const conversation = await startConversation();
  const { tamblo, adapter } = conversation;
  const message = await hear(conversation, 'hello');
  const step = { toolName: 'Read', toolCallId: 't1', state: 'completed' } as const;
  await adapter.updateLive!(live(message, 'Now the invoices.'));
  await adapter.updateLive!(live(message, tools('completed', step), 'turn-1:tools'));
  const whole = 'I have read your mails. Now the invoices. All are paid.';
  await adapter.sendFinal(live(message, whole));
  expect(tamblo.shown()).toEqual(['Now the invoices.', expect.stringContaining('Read'), whole]);
});

it('sends the rest of an answer as a message if its card fails', async () => {
  const conversation = await startConversation();
  const { tamblo, adapter } = conversation;
  const message = await hear(conversation, 'hello');
  tamblo.intercept = ({ path }) =>
    path.startsWith('/v1.0/card')
      ? { status: 403, body: { code: 'card.noPermission' } }
      : undefined;
  await adapter.updateLive!(live(message, 'Good'));
  await adapter.updateLive!(live(message, 'Good morn'));
  expect(tamblo.listRequests('/v1.0/card/instances')).toHaveLength(1);
  expect(await adapter.sendFinal(live(message, 'Good morning'))).toMatchObject({ status: 'sent' });
  expect(tamblo.shown()).toEqual(['Good morning']);
});

it('completes an answer at the second attempt, without repeating what is shown', async () => {
  const conversation = await startConversation();
  const { tamblo, adapter } = conversation;
  const message = await hear(conversation, 'hello');
  await adapter.updateLive!(live(message, 'Good'));
  tamblo.intercept = () => {
    throw new Error('The connection breaks');
  };
  const answer = live(message, 'Good morning');
  expect(await adapter.sendFinal(answer)).toMatchObject({ status: 'failed' });
  tamblo.intercept = undefined;
  expect(await adapter.sendFinal(answer)).toMatchObject({ status: 'sent' });
  expect(tamblo.messages).toMatchObject([{ text: 'Good morning', isGrowing: false }]);

  const paragraphs = ['a', 'b', 'c'].map((letter) => letter.repeat(15_000));
  tamblo.intercept = ({ body }) =>
    JSON.stringify(body).includes('bbb') ? { status: 403 } : undefined;
  const long = live(message, paragraphs.join('\n\n'), 'turn-2');
  expect(await adapter.sendFinal(long)).toMatchObject({ status: 'failed' });
  tamblo.intercept = undefined;
  expect(await adapter.sendFinal(long)).toMatchObject({ status: 'sent' });
  expect(tamblo.shown().slice(1)).toEqual(paragraphs);
});

it('hides where files are on this computer', async () => {
  const conversation = await startConversation();
  const { tamblo, adapter } = conversation;
  const message = await hear(conversation, 'hello');
  const text = 'See [the plan](/home/ann/plan.md) and ![keys](file:///home/ann/keys.png)';
  await adapter.updateLive!(live(message, text));
  expect(tamblo.shown()).toEqual(['See the plan and keys']);
  await adapter.sendFinal(live(message, text));
  expect(tamblo.shown()).toEqual([expect.stringMatching(/^See the plan and keys\n\n.*keys\.png/)]);
});

it('mentions the sender in a group, and writes on its own when the webhook has expired', async () => {
  const conversation = await startConversation();
  const { tamblo, adapter } = conversation;
  const message = await hear(conversation, 'hello', { from: 'bob', group: 'team' });
  expect(message).toMatchObject({
    conversation: { id: 'team', type: 'group' },
    sender: { id: '$:bob', staffId: 'staff-bob', name: 'Bob' },
  });
  await adapter.sendFinal(answerTo(message, 'Hi'));
  const expired = await hear(conversation, 'late', {
    group: 'team',
    message: { sessionWebhookExpiredTime: Date.now() },
  });
  await adapter.sendFinal(answerTo(expired, 'Hi again'));
  expect(tamblo.messages).toMatchObject([
    { kind: 'markdown', to: 'team', text: 'Hi\n\n@staff-bob' },
    { kind: 'markdown', to: 'team', text: 'Hi again' },
  ]);
});

it('sends no answer to an address outside the platform', async () => {
  const conversation = await startConversation();
  const { tamblo, adapter } = conversation;
  const other = await startConversation();
  const sessionWebhook = `${other.tamblo.origin}/webhook`;
  const message = await hear(conversation, 'hello', { message: { sessionWebhook } });
  await adapter.sendFinal(answerTo(message, 'Hi'));
  expect(other.tamblo.listRequests('/webhook')).toEqual([]);
  expect(tamblo.shown()).toEqual(['Hi']);
});

it('asks for permission on a card, and names the user who presses', async () => {
  const conversation = await startConversation();
  const { tamblo, adapter, channel } = conversation;
  const message = await hear(conversation, 'delete it', { group: 'team' });
  const { receipts } = await adapter.sendFinal(
    answerTo(message, {
      kind: 'permission',
      requestId: 'tool-1',
      title: 'Bash',
      subject: 'curl x.test',
      notes: '',
      actions: [],
    }),
  );
  const cardId = receipts[0]!.platformMessageId;
  const [card] = tamblo.messages;
  expect(card).toMatchObject({ id: cardId, to: 'team', variables: { status: 'waiting' } });
  expect(card?.variables?.detail).toContain('x.test');

  tamblo.press(cardId, 'allow', 'bob');
  await eventually(() => channel.presses).toEqual([
    { cardId, action: 'allow', userId: 'staff-bob' },
  ]);
  await eventually(() => card?.variables?.status).toBe('allow');
  await adapter.updatePermissionCard!({ outTrackId: cardId }, 'expired');
  expect(card?.variables?.status).toBe('expired');
});

it('downloads the files of a message, but only from the platform', async () => {
  const conversation = await startConversation();
  const picture = { msgtype: 'picture', content: { downloadCode: 'photo' } };
  const sent = await hear(conversation, '', { message: picture });
  const [part] = sent.content.parts;
  expect(part).toMatchObject({ kind: 'image', media: { path: expect.stringMatching(/\.png$/) } });

  conversation.tamblo.intercept = ({ path }) =>
    path.endsWith('/download') ? { body: { downloadUrl: 'http://127.0.0.1:9/secret' } } : undefined;
  const foreign = await hear(conversation, '', { message: picture });
  expect(foreign.content.parts).toEqual([{ kind: 'image', media: { path: '' } }]);
});

it('lets the platform deliver a message again if it was not accepted', async () => {
  let isDiskFull = true;
  const { tamblo, channel } = await startConversation({}, () => {
    if (isDiskFull) throw new Error('The disk is full');
  });
  tamblo.say('hello');
  await eventually(() => Array.from(tamblo.acknowledged.values())).toEqual([500]);
  isDiskFull = false;
  tamblo.repeat();
  await eventually(() => Array.from(tamblo.acknowledged.values())).toEqual([200]);
  expect(channel.received).toHaveLength(1);
});

it('says that an administrator must admit the address of this network', async () => {
  const tamblo = await startTamblo();
  tamblo.intercept = ({ path }) =>
    path.endsWith('/open') ? { status: 403, body: { errcode: 60020 } } : undefined;
  const channel = await startChannel(createTambloPlugin('tamblo'), tamblo.config);
  onTestFinished(() => channel.stop());
  await eventually(() => channel.statuses.at(-1)).toMatch(/^failed/);
  expect(channel.statuses.at(-1)).toContain('allowed IP addresses');
});

it('asks the user to act if the platform refuses the credentials', async () => {
  const { tamblo, channel } = await startConversation({ clientSecret: 'wrong' });
  await eventually(() => channel.statuses.at(-1)).toMatch(/^failed: .*client ID/);
  expect(tamblo.listRequests('/v1.0/gateway/connections/open')).toHaveLength(1);
});

it('leaves no card growing when the channel stops or an update comes too late', async () => {
  const conversation = await startConversation();
  const { tamblo, adapter, channel } = conversation;
  const message = await hear(conversation, 'hello');
  await adapter.sendFinal(live(message, 'Done'));
  await adapter.updateLive!(live(message, 'Don'));
  const step = { toolName: 'Read', toolCallId: 't1', state: 'completed' } as const;
  await adapter.updateLive!(live(message, tools('completed', step), 'turn-1:tools'));
  await adapter.updateLive!(live(message, 'Next', 'turn-2'));
  await channel.stop();
  expect(tamblo.messages.map(({ text, isGrowing }) => [text, isGrowing])).toEqual([
    ['Done', undefined],
    ['Next', false],
  ]);
});
