import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import { expect, it } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { TeamsReplyContext } from '../conversations.ts';
import type { TeamsMessage } from '../gateway/frames.ts';
import { activitySchema } from '../inbound/activity.ts';
import { handleGatewayInvoke } from '../inbound/invokes.ts';
import { TeamsFileSender } from './file-sender.ts';
import { TeamsReplySender } from './reply-sender.ts';
import { sendSyncRelayPlaceholders } from './sync-relay.ts';

const reference = {
  serviceUrl: 'https://smba.example',
  conversation: { id: 'a:1' },
  bot: { id: '28:app' },
};
const personal: TeamsReplyContext = { reference, teamsConversationType: 'personal' };
const group: TeamsReplyContext = { reference, teamsConversationType: 'groupChat', isGroup: true };

function createSender(answer = new Response()) {
  const sent: Record<string, unknown>[] = [];
  const record = (kind: string) => async (_reference: unknown, content: object) => {
    sent.push({ kind, ...content });
    return 'activity';
  };
  const sender = new TeamsFileSender(
    {
      client: {
        send: record('send'),
        uploadFile: record('inline'),
        uploadFileRef: record('reference'),
      },
      api: { uploadMedia: async () => 'media-1' },
      getSessionToken: () => 'token',
      fetch: async (url, init) => {
        sent.push({ kind: 'put', url: String(url as URL), headers: init?.headers });
        return answer;
      },
    },
    new Map(),
  );
  return { sender, sent };
}

async function createFile(name: string, size: number) {
  const file = path.join(temporaryDirectory(), name);
  await writeFile(file, 'x'.repeat(size));
  return { path: file, name };
}

it('sends small files with the frame and large ones by reference to a group', async () => {
  const { sender, sent } = createSender();
  expect(await sender.send(await createFile('a.txt', 3), group)).toBe('sent');
  expect(await sender.send(await createFile('b.txt', 300_000), group)).toBe('sent');
  expect(sent).toMatchObject([
    { kind: 'inline', fileContent: 'eHh4', contentType: 'text/plain', scope: 'groupChat' },
    { kind: 'reference', mediaToken: 'media-1', fileSize: 300_000 },
  ]);
});

it('asks the recipient of a personal chat first', async () => {
  const { sender, sent } = createSender();
  const consentId = () => {
    const [card] = (sent.at(-1) as TeamsMessage).attachments!;
    return (card!.content as { acceptContext: { consentId: string } }).acceptContext.consentId;
  };
  const uploadInfo = {
    uploadUrl: 'https://office-my.sharepoint.com/upload',
    contentUrl: 'https://office-my.sharepoint.com/b.txt',
    uniqueId: '1',
    fileType: 'txt',
  };
  const accept = (context: object, info: object = uploadInfo) =>
    sender.handleConsent({ action: 'accept', context, uploadInfo: info });

  expect(await sender.send(await createFile('b.txt', 300_000), personal)).toBe('pending');
  const context = { consentId: consentId() };
  expect(await accept(context)).toMatchObject({ status: 'authorized' });
  expect(sent.slice(1)).toMatchObject([
    { kind: 'put', headers: { 'content-range': 'bytes 0-299999/300000' } },
    { kind: 'send', attachments: [{ name: 'b.txt', contentUrl: uploadInfo.contentUrl }] },
  ]);
  expect(await accept(context)).toMatchObject({ status: 'expired' });

  await sender.send(await createFile('c.txt', 300_000), personal);
  const elsewhere = { ...uploadInfo, uploadUrl: 'https://evil.example/upload' };
  await expect(accept({ consentId: consentId() }, elsewhere)).rejects.toThrow(
    'TEAMS_FILE_ADDRESS_REFUSED',
  );

  await sender.send(await createFile('d.txt', 3), personal);
  const declined = { action: 'decline', context: { consentId: consentId() } };
  expect(await sender.handleConsent(declined)).toMatchObject({ status: 'declined' });
});

it('tells the recipient that an accepted file has not arrived', async () => {
  const sent: TeamsMessage[] = [];
  const activity = { name: 'fileConsent/invoke', conversation: reference.conversation, reference };
  await handleGatewayInvoke(activitySchema.parse(activity), silentLogger, {
    files: { handleConsent: () => Promise.reject(new Error('Upload failed: 503')) },
    client: { send: async (_reference: unknown, message: TeamsMessage) => void sent.push(message) },
  } as never);
  expect(sent).toEqual([{ text: expect.stringContaining('Ask for it again') }]);
});

it('names the files of a message from the computer, without sending them', async () => {
  const sent: TeamsMessage[] = [];
  const client = {
    async send(_reference: unknown, message: TeamsMessage) {
      sent.push(message);
      return 'activity-1';
    },
  };
  const relay = (text: string, media?: { type: 'image' | 'file'; path: string }[]) =>
    sendSyncRelayPlaceholders({ text, media }, group, client, silentLogger);
  const media = [
    { type: 'image' as const, path: '/home/ann/a.png' },
    { type: 'file' as const, path: 'C:\\work\\b[1].pdf' },
  ];
  expect(await relay('Look', media)).toEqual({ ok: true, messageId: 'activity-1' });
  expect(await relay('')).toEqual({ ok: true });
  expect(sent.map(({ text }) => text)).toEqual(['Look\n\n[Pic: a.png]\n[File: b 1 .pdf]']);
});

it('shows the whole answer after a lost acknowledgement or a restart', async () => {
  const shown = new Map<string, string>();
  let isLost = true;
  const client = {
    async send(_reference: unknown, { text = '' }: TeamsMessage, key = '') {
      if (!shown.has(key)) shown.set(key, text);
      if (isLost) throw new Error('WS disconnected');
      return key;
    },
    update: async (_reference: unknown, id: string, { text = '' }: TeamsMessage) =>
      void shown.set(id, text),
    finishStream: async (_reference: unknown, id: string, { text = '' }: TeamsMessage) =>
      void shown.set(id, text),
  };
  const createReplySender = () =>
    new TeamsReplySender({ client, recent: { add: () => {} }, log: silentLogger } as never);
  const sender = createReplySender();
  const params = { conversationId: 'a:1', replyContext: { ...personal }, lane: 'turn' };
  await sender.send({ ...params, text: 'Good', isStreaming: true, isFinal: false });
  isLost = false;
  const answer = { ...params, text: 'Good morning', isStreaming: false, isFinal: true };
  expect(await sender.send(answer)).toMatchObject({ ok: true });
  expect([...shown.values()]).toEqual(['Good morning']);

  shown.clear();
  await createReplySender().send({ ...answer, text: 'Good', isStreaming: true, isFinal: false });
  await createReplySender().send(answer);
  await createReplySender().send(answer);
  expect([...shown.values()]).toEqual(['Good', 'Good morning']);
});
