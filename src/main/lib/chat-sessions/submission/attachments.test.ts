import { writeFileSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { parseLocalFileAttachmentPath } from '#main/lib/files/attachments/attachment-path.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createTestChat } from '../test/test-chat.ts';

const createPng = () =>
  sharp({ create: { width: 8, height: 8, channels: 3, background: 'teal' } })
    .png()
    .toBuffer();

function attach(type: 'data-file' | 'data-image', content: string | Buffer): UserMessagePart {
  const filePath = path.join(temporaryDirectory(), 'attached');
  writeFileSync(filePath, content);
  return { type, data: { filePath, source: { kind: 'local-path', path: filePath } } };
}

it('binds an attached file to each message that it is sent with', async () => {
  const chat = await createTestChat();
  const listSent = () => chat.messages().filter(({ role }) => role === 'user');
  await chat.submit('Read', {
    userMessageParts: [{ type: 'text', text: 'Read' }, attach('data-file', 'Notes')],
  });
  await chat.idle();
  await chat.submit('Read', { userMessageParts: listSent()[0]!.parts as UserMessagePart[] });
  await chat.idle();

  const places = listSent().map(({ parts: [, part] }) =>
    parseLocalFileAttachmentPath(part?.type === 'data-file' && part.data.resourcePath),
  );
  expect(places).toHaveLength(2);
  expect(places).toMatchObject(listSent().map(({ id }) => ({ messageId: id, partIndex: 1 })));
});

it('keeps a cut-off picture from the model, whose server would refuse every later request', async () => {
  const chat = await createTestChat();
  const whole = await createPng();
  const cut = whole.subarray(0, -20);
  await chat.submit('Look', {
    userMessageParts: [attach('data-image', whole), attach('data-image', cut)],
  });
  await chat.idle();
  expect(chat.lastModelRequest().match(/"type":"image"/g)).toHaveLength(1);
  expect(chat.lastModelRequest()).toContain('An attached image could not be read');
});
