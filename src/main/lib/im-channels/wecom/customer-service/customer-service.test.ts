import { eq } from 'drizzle-orm';
import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { beforeEach, describe, expect, it } from 'vitest';
import { chats } from '#main/lib/data/chats/schema.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { silentLogger } from '#shared/logger.ts';
import * as z from 'zod';
import { openTestDatabase } from '#test/database.ts';
import { startServer } from '#test/http-servers.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createGatewayClient, type GatewayContext } from './gateway-client.ts';
import { getOrCreateDevizovevMachineId, migrateOldConfig } from './gateway-config.ts';
import {
  archiveWecomUserChat,
  listWecomContactSummaries,
  migrateLegacyWecomChats,
} from './legacy-chats.ts';
import { postProcessWecomReplyContent, sendMediaAttachmentsWecom } from './reply-media.ts';
import { stripMarkdown } from './strip-markdown.ts';

describe('plain text of Markdown', () => {
  it.each([
    [
      'a **bold** and __strong__ _word_ with `code`, ~~gone~~',
      'a bold and strong word with code, gone',
    ],
    ['one_two_three', 'onetwothree'],
    ['## Title\n> quoted\n***\n\n\n\nend', 'Title\nquoted\n\nend'],
    ['![a chart](x.png) ![](y.png)[site](https://x.example)', 'a chart site (https://x.example)'],
    ['```js\nlet a = 1;\n```\n```inline```', 'let a = 1;'],
  ])('%j', (markdown, plain) => {
    expect(stripMarkdown(markdown)).toBe(plain);
  });
});

describe('the files of a reply through the gateway', () => {
  let context: GatewayContext;
  let directory: string;
  let messages: object[];
  let refusesUploads: boolean;

  beforeEach(async () => {
    messages = [];
    refusesUploads = false;
    directory = temporaryDirectory();
    const respond = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
      const body = await buffer(request);
      const isUpload = request.url === '/kf/media';
      if (!isUpload) messages.push(JSON.parse(body.toString()) as object);
      const isRefused = isUpload && refusesUploads;
      const answer = isRefused ? { ok: false, error: 'too large' } : { ok: true, mediaId: 'm1' };
      response.end(JSON.stringify(answer));
    };
    const port = await startServer((request, response) => void respond(request, response));
    context = {
      url: `http://127.0.0.1:${port}/kf`,
      token: 'token',
      machineId: 'devizovev-1',
      fetch,
      async assertDeliverable(file) {
        if (!file.startsWith(directory)) throw new Error('outside the workspace');
        return file;
      },
      log: silentLogger,
    };
  });

  const addFile = async (name: string) => {
    const file = path.join(directory, name);
    await writeFile(file, 'content');
    return file;
  };
  const process = (text: string) =>
    postProcessWecomReplyContent(text, createGatewayClient(context), 'acc', 'ann', context, 'kf');

  it('go out as messages, and the text keeps only missing ones', async () => {
    const file = (await addFile('chart one.png')).replaceAll(' ', '\\ ');
    const { text } = await process(`Look:\n\n![chart](file://${file})\n\n![](/no/such.png)`);
    expect(text).toBe('Look:\n\n![](/no/such.png)');
    const target = { wecomAccountId: 'acc', toUser: 'ann', openKfId: 'kf' };
    expect(messages).toEqual([{ ...target, msgType: 'image', mediaId: 'm1' }]);
  });

  it('are named if they cannot be sent, or must not be', async () => {
    refusesUploads = true;
    const file = await addFile('chart.png');
    const refused = await process(`![chart](${file})`);
    expect(refused).toEqual({
      text: '⚠️ “chart.png” could not be sent.',
      failedFiles: ['chart.png'],
    });
    refusesUploads = false;
    expect((await process('![](/etc/hostname)')).failedFiles).toEqual(['hostname']);
    expect(messages).toEqual([]);
  });

  it('include every attachment that exists', async () => {
    const attachments = [
      { path: '/no/such.pdf', type: 'file' } as const,
      { path: await addFile('note.amr'), type: 'audio' } as const,
    ];
    const client = createGatewayClient(context);
    const failed = await sendMediaAttachmentsWecom(
      attachments,
      client,
      'acc',
      'ann',
      context,
      'kf',
    );
    expect([failed, messages]).toMatchObject([['such.pdf'], [{ msgType: 'voice' }]]);
  });
});

describe('the settings of the old gateway', () => {
  const stored = (id: string) =>
    defineSetting({
      key: `channel:${id}`,
      schema: z.record(z.string(), z.unknown()).optional(),
      default: undefined,
      scope: 'device',
    });
  const env = {
    WECOM_GATEWAY_ENABLED: 'false',
    WECOM_GATEWAY_URL: 'https://gateway.example',
    WECOM_GATEWAY_TOKEN: 'token',
  };

  beforeEach(() => void openTestDatabase());

  it('move into the channel’s settings once they are complete', () => {
    migrateOldConfig(silentLogger, { ...env, WECOM_GATEWAY_TOKEN: '' });
    expect(getSetting(stored('wecom-kf'))).toBeUndefined();
    migrateOldConfig(silentLogger, env);
    const config = { enabled: false, url: 'https://gateway.example', token: 'token' };
    expect(getSetting(stored('wecom-kf'))).toEqual(config);
  });

  it('stay where they are if the channel has settings', () => {
    setSetting(stored('wecom'), { enabled: true });
    migrateOldConfig(silentLogger, env);
    expect(getSetting(stored('wecom-kf'))).toBeUndefined();
  });

  it('include an id that stays the same', () => {
    const id = getOrCreateDevizovevMachineId(silentLogger);
    expect(id).toMatch(/^devizovev-[0-9a-f-]{36}$/);
    expect(getOrCreateDevizovevMachineId(silentLogger)).toBe(id);
  });
});

describe('the chats from before the channels', () => {
  const { identityKey } = testIdentityScope();
  const ann = { source: 'wecom', wecomAccountId: 'acc', wecomUserId: 'ann', identityKey };

  beforeEach(() => {
    const ext = JSON.stringify({ taskStatus: 'done' });
    const rows = [
      { id: 'a', ...ann, updatedAt: new Date(1_000_000), ext },
      { id: 'b', ...ann, updatedAt: new Date(2_000_000) },
      { id: 'c', ...ann, archivedAt: new Date(), wecomUserId: 'bob' },
      { id: 'd', identityKey },
    ];
    openTestDatabase().insert(chats).values(rows).run();
  });

  it('are listed and archived by user', () =>
    runWithTestIdentity(() => {
      const { wecomAccountId, wecomUserId } = ann;
      const contact = { wecomAccountId, wecomUserId };
      expect(listWecomContactSummaries()).toEqual([
        { ...contact, chatCount: 2, lastMessageAt: new Date(2_000_000) },
      ]);
      const archive = () => archiveWecomUserChat({ wecomAccountId, fromUser: wecomUserId });
      expect([archive(), archive(), archive()]).toEqual([true, true, false]);
    }));

  it('become chats of the channel once, and keep what other areas store with them', () =>
    runWithTestIdentity(() => {
      expect([migrateLegacyWecomChats(), migrateLegacyWecomChats()]).toEqual([3, 0]);
      const chat = getDatabase().select().from(chats).where(eq(chats.id, 'a')).get();
      expect(chat?.chatType).toBe('im');
      expect(JSON.parse(chat!.ext!)).toEqual({
        taskStatus: 'done',
        imConversationId: 'acc:ann',
        channelPlatform: 'wecom',
        conversationType: 'direct',
        fromId: 'ann',
        channelData: { accountId: 'acc' },
      });
    }));
});
