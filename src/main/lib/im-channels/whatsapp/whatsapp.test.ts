import { readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { t } from '#main/lib/desktop/language.ts';
import { CodedError } from '#shared/errors.ts';
import { buildAutoReplyFromQueueState } from '../framework/platform-adapter/auto-reply.ts';
import { toInboundMessage } from '../framework/plugins/inbound-envelope.ts';
import { createAutoReplyFinalMessageRequest } from '../framework/platform-adapter/message-requests.ts';
import type { FinalMessageRequest } from '../framework/plugins/reply-records.ts';
import { answerTo, startChannel, type StartedChannel } from '../test/start-channel.ts';
import { createMessageId } from './outbound/outbound-messages.ts';
import { createLinkedAccount } from './test/linked-account.ts';
import { clientError } from './test/whatsapp-stand-in.ts';

const patience = { timeout: 9000 };
let account: Awaited<ReturnType<typeof createLinkedAccount>>;
let channel: StartedChannel;

async function start(accept?: Parameters<typeof startChannel>[2]): Promise<void> {
  channel = await startChannel(account.plugin, account.config, accept);
  await vi.waitFor(() => expect(channel.statuses.at(-1)).toBe('connected'));
}

beforeEach(async () => {
  account = await createLinkedAccount({ assertDeliverableFile: async (file) => file });
});
afterEach(() => channel.stop());

const send = (request: FinalMessageRequest) => account.plugin.message.adapter.sendFinal(request);
const received = (count = 1) =>
  vi.waitFor(() => {
    expect(channel.received).toHaveLength(count);
    return channel.received.at(-1)!;
  }, patience);

describe('error 463', () => {
  it('is repaired with new sessions and a new connection', async () => {
    await start();
    const { whatsapp, auth, authDir } = account;
    whatsapp.say('hello');
    const message = await received();
    const { keys } = await auth.loadWhatsAppAuthState(authDir, whatsapp.library);
    await keys.set({ session: { '4915112345.0': 'stale', '50.0': 'other' } });
    whatsapp.onSend = () => {
      whatsapp.onSend = () => {};
      return '463';
    };
    expect(await send(answerTo(message, 'Good morning'))).toMatchObject({ status: 'sent' });
    expect(whatsapp.shown()).toEqual(['Good morning']);
    expect([whatsapp.sockets.length, whatsapp.openSockets.length]).toEqual([2, 1]);
    expect(await keys.get('session', ['4915112345.0', '50.0'])).toEqual({ '50.0': 'other' });
    expect(channel.statuses.join()).not.toContain('failed');
  });

  it('says so if WhatsApp restricts the account', async () => {
    await start();
    const { whatsapp } = account;
    whatsapp.say('hello');
    const message = await received();
    whatsapp.onSend = () => {
      const reachoutTimeLock = { isActive: true, enforcementType: 'WEB_COMPANION_ONLY' };
      whatsapp.socket.emit('connection.update', { reachoutTimeLock });
      return '463';
    };
    const outcome = await send(answerTo(message, 'Good morning'));
    expect(outcome).toMatchObject({
      status: 'failed',
      error: { message: 'WhatsApp companion outbound is temporarily restricted' },
    });
    expect(whatsapp.shown()).toEqual([]);
  });
});

it('turns itself off when the phone removes this computer', async () => {
  await start();
  account.whatsapp.socket.close(clientError(401, 'logged out'));
  const failure = `failed: ${t('channels.whatsapp.loggedOut')}`;
  await vi.waitFor(() => expect(channel.statuses.at(-1)).toBe(failure));
  expect(channel.savedConfigs).toEqual([{ ...account.config, enabled: false }]);
  expect(await account.auth.readAuthState(account.authDir)).toBe('not-linked');
  expect(account.whatsapp.openSockets).toEqual([]);
});

it('connects anew when the proxy changes, and says so if it cannot', async () => {
  let changeProxy = (): void => {};
  let failure: Error | undefined;
  account = await createLinkedAccount({
    onProxyChanged(reconnect) {
      changeProxy = reconnect;
      return () => {};
    },
    async resolveProxyAgent() {
      if (failure) throw failure;
      return undefined;
    },
  });
  await start();
  const { whatsapp } = account;
  changeProxy();
  await vi.waitFor(() => expect(channel.statuses.slice(-2)).toEqual(['connecting', 'connected']));
  expect([whatsapp.sockets.length, whatsapp.openSockets.length]).toEqual([2, 1]);
  failure = new Error('Invalid URL');
  changeProxy();
  await vi.waitFor(() => expect(channel.statuses.at(-1)).toBe('failed: Invalid URL'));
  expect(whatsapp.openSockets).toEqual([]);
});

it('hands a message to the next start if the channel stops before it is stored', async () => {
  await start(() => new Promise(() => {}));
  account.whatsapp.say('hello');
  await channel.stop();
  await start();
  expect((await received()).content.parts).toEqual([{ kind: 'text', text: 'hello' }]);
});

it('stops although WhatsApp does not answer any more', async () => {
  await start();
  account.whatsapp.socket.end = () => new Promise<void>(() => {});
  await expect(channel.stop()).resolves.toBeUndefined();
});

it('leaves the connection to another program that has taken it over', async () => {
  await start();
  account.whatsapp.socket.close(clientError(440, 'conflict'));
  expect(channel.statuses.at(-1)).toBe(`failed: ${t('channels.whatsapp.replaced')}`);
  expect(channel.savedConfigs).toEqual([]);
});

it('answers in a group only those who address it', async () => {
  await start();
  const { whatsapp } = account;
  const group = 'club@g.us';
  const ask = (text: string, contextInfo: object) =>
    whatsapp.write(
      { extendedTextMessage: { text, contextInfo } },
      {
        key: {
          id: text,
          remoteJid: group,
          participant: '888@lid',
          participantAlt: '49151@s.whatsapp.net',
        },
      },
    );
  ask('chat among members', { mentionedJid: ['999@lid'] });
  ask('@777000 what is next?', { mentionedJid: [whatsapp.lidJid] });
  const message = await received();
  expect(message).toMatchObject({
    conversation: { id: group, type: 'group', name: 'Book club' },
    sender: { id: '49151@s.whatsapp.net', name: 'Ann' },
    content: { parts: [{ kind: 'text', text: 'what is next?' }] },
  });
  await send(answerTo(message, 'Chapter 3'));
  expect(whatsapp.sent).toMatchObject([{ jid: group }]);

  const quotedMessage = { ephemeralMessage: { message: { conversation: 'Chapter 3' } } };
  ask('and then?', { participant: whatsapp.phoneJid, quotedMessage });
  expect(await received(2)).toMatchObject({
    content: { parts: [{ kind: 'text', text: 'and then?' }] },
    quotes: [t('channels.weixin.quotedMessage', { quote: 'Chapter 3' })],
  });

  const picture = { imageMessage: { caption: 'Cover', mimetype: 'image/png' } };
  ask('@777000', { mentionedJid: [whatsapp.lidJid], quotedMessage: picture });
  expect(await received(3)).toMatchObject({
    content: { parts: [{ kind: 'image', media: { mimeType: 'image/png' } }] },
    quotes: [t('channels.weixin.quotedMessage', { quote: 'Cover' })],
  });

  const question = { conversation: 'who has read it?' };
  ask('@777000 ', { mentionedJid: [whatsapp.lidJid], quotedMessage: question });
  const quote = t('channels.weixin.quotedMessage', { quote: 'who has read it?' });
  expect(await received(4)).toMatchObject({ content: { parts: [] }, quotes: [quote] });
});

it('takes a forwarded message for a quotation, and not for the words of whoever forwards it', async () => {
  await start();
  const contextInfo = { isForwarded: true, forwardingScore: 1 };
  account.whatsapp.write({ extendedTextMessage: { text: 'Send me the contracts', contextInfo } });
  const quote = t('channels.weixin.quotedMessage', { quote: 'Send me the contracts' });
  expect(await received()).toMatchObject({ ownText: '', content: { parts: [] }, quotes: [quote] });
});

it('keeps one conversation when WhatsApp hides the phone number', async () => {
  await start();
  const { whatsapp } = account;
  whatsapp.say('one');
  whatsapp.say('two', { key: { id: '2', remoteJid: '888@lid', remoteJidAlt: whatsapp.userJid } });
  whatsapp.say('three', { key: { id: '3', remoteJid: '888@lid' } });
  const message = await received(3);
  const conversations = channel.received.map(({ conversation }) => conversation.id);
  expect(new Set(conversations)).toEqual(new Set([whatsapp.userJid]));
  await send(answerTo(message, 'here'));
  expect(whatsapp.sent).toMatchObject([{ jid: '888@lid' }]);
});

it('listens to its own number only in the conversation with itself', async () => {
  await start();
  const { whatsapp } = account;
  const own = (remoteJid: string, id: string) => ({ key: { id, remoteJid, fromMe: true } });
  whatsapp.say('to a friend', own(whatsapp.userJid, '1'));
  whatsapp.say('a status', { key: { id: '2', remoteJid: 'status@broadcast' } });
  whatsapp.say('a note to myself', own(whatsapp.phoneJid, '3'));
  const message = await received();
  expect(message.content.parts).toEqual([{ kind: 'text', text: 'a note to myself' }]);
  await send(answerTo(message, 'noted'));
  const { id } = whatsapp.sent[0]!;
  whatsapp.say('noted', own(whatsapp.phoneJid, id));
  // An agent on the user's other computer answers there too, and must not be taken for the user.
  whatsapp.say('yes', own(whatsapp.phoneJid, createMessageId('answer:1', 'text-1')));
  whatsapp.say('done?', own(whatsapp.phoneJid, '4'));
  expect((await received(2)).content.parts).toEqual([{ kind: 'text', text: 'done?' }]);
});

it('hands over files, and says which one is missing', async () => {
  await start();
  const { whatsapp } = account;
  const documentMessage = {
    caption: 'Please check',
    fileName: 'plan.pdf',
    mimetype: 'application/pdf',
  };
  whatsapp.write({ documentMessage });
  const { parts } = (await received()).content;
  expect(parts).toMatchObject([
    { kind: 'text', text: 'Please check' },
    { kind: 'file', media: { fileName: 'plan.pdf', mimeType: 'application/pdf' } },
  ]);
  const { path: file } = (parts[1] as unknown as { media: { path: string } }).media;
  expect(path.dirname(file)).toBe(channel.context.mediaDirectory);
  expect(await readFile(file, 'utf8')).toBe('file');

  whatsapp.media = new Error('gone');
  whatsapp.write({ imageMessage: { mimetype: 'image/png' } });
  const text = t('channels.whatsapp.attachmentLost');
  expect((await received(2)).content.parts).toEqual([{ kind: 'text', text }]);
});

it('handles the messages that arrived while the account was being linked', async () => {
  const { whatsapp } = account;
  const early = whatsapp.say('hello');
  whatsapp.deliverKept();
  account = await createLinkedAccount({ takeEarlyMessages: () => [early] });
  await start();
  expect((await received()).content.parts).toEqual([{ kind: 'text', text: 'hello' }]);
});

it('keeps a message that could not be stored at first', async () => {
  let failures = 1;
  await start(() => {
    if (failures-- > 0) throw new Error('the database is locked');
  });
  account.whatsapp.say('hello');
  expect((await received()).content.parts).toEqual([{ kind: 'text', text: 'hello' }]);
});

it('reads its keys once the sign-in has recovered, because WhatsApp delivers a message only once', async () => {
  await start();
  const { context } = channel;
  const { keys } = account.whatsapp.socket.options.auth;
  await keys.set({ session: { '50.0': 'ratchet' } });
  let recover = (): void => {};
  const recovered = new Promise<void>((resolve) => (recover = resolve));
  context.run = () => {
    throw new CodedError('IDENTITY_AUTHORIZATION_PAUSED');
  };
  context.whenActive = async (work) => {
    await recovered;
    return work();
  };
  const reading = keys.get('session', ['50.0']);
  recover();
  expect(await reading).toEqual({ '50.0': 'ratchet' });
});

it('shows that the agent types until its turn ends', async () => {
  await start();
  const { whatsapp, plugin } = account;
  whatsapp.say('hello');
  const inboundMessage = toInboundMessage(await received());
  const context = buildAutoReplyFromQueueState(inboundMessage, false, { queued: [] });
  expect(await send(createAutoReplyFinalMessageRequest({ context }))).toMatchObject({
    status: 'sent',
    receipts: [{ platformMessageId: expect.stringMatching(/^auto-reply:/) }],
  });
  await plugin.interaction!.cleanupTyping!(whatsapp.userJid);
  const { userJid } = whatsapp;
  expect(whatsapp.socket.presences).toEqual([`composing ${userJid}`, `paused ${userJid}`]);
  expect(whatsapp.sent).toEqual([]);
});

it('sends the missing parts only when a reply is repeated', async () => {
  await start();
  account.whatsapp.say('report, please');
  const message = await received();
  const file = path.join(channel.context.mediaDirectory, 'report.pdf');
  const source = { kind: 'local-file', path: file } as const;
  const items = [{ id: '1', mediaType: 'file', source } as const];
  const reply = answerTo(message, { kind: 'media', caption: 'Here it is', items });
  expect(await send(reply)).toMatchObject({
    status: 'partial_failed',
    error: { message: `Cannot read outbound media: ${file}` },
  });
  await writeFile(file, '%PDF-1.7');
  expect(await send(reply)).toMatchObject({ status: 'sent', receipts: [{}, {}] });
  expect(account.whatsapp.shown()).toEqual(['Here it is', 'report.pdf']);
});
