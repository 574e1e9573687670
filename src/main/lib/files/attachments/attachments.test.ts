import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { appendMessage } from '#main/lib/data/messages/message-writes.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { buildLocalFileAttachmentPath, parseLocalFileAttachmentPath } from './attachment-path.ts';
import {
  assertLocalFileAttachmentsCommitted,
  hasCommittedLocalFileAttachmentPath,
  PendingLocalFileAttachments,
} from './local-file-attachments.ts';
import { openWorkspaceArtifact } from './workspace-artifact.ts';

const fields = {
  subChatId: '对话/1',
  messageId: 'm',
  partIndex: 100_000,
  referenceIndex: 0,
  sourceId: 'a'.repeat(64),
};

test('only a path exactly as it is built parses', () => {
  const built = buildLocalFileAttachmentPath(fields);
  expect(parseLocalFileAttachmentPath(built)).toEqual(fields);
  for (const [from, to] of [
    ['100000', '100001'],
    ['100000', '007'],
    ['aaaa', 'AAAA'],
    ['/bQ/', '/bR/'],
  ] as const) {
    expect(parseLocalFileAttachmentPath(built.replace(from, to))).toBeUndefined();
  }
});

test('an attachment is pending once, and committed only with its own message and file', () => {
  openTestDatabase();
  const ids = createTestConversation();
  const resourcePath = buildLocalFileAttachmentPath({ ...fields, ...ids });
  const attach = (filePath: string) => ({
    ...ids,
    messageId: 'm',
    parts: [{ type: 'data-file' as const, data: { filePath, resourcePath } }],
  });
  const message = attach('/a.txt');
  const pending = new PendingLocalFileAttachments();
  runWithTestIdentity(() => {
    const register = (messageId = 'm') =>
      pending.registerPendingLocalFileAttachments({ ...message, messageId });
    const release = register();
    expect(() => register('other')).toThrow('ATTACHMENT_UNAVAILABLE');
    release();
    register();
    release();
    expect(() => register()).toThrow('ATTACHMENT_UNAVAILABLE');

    expect(() => assertLocalFileAttachmentsCommitted(message)).toThrow('not committed');
    appendMessage({ ...ids, message: { id: 'm', role: 'user', parts: message.parts } });
    assertLocalFileAttachmentsCommitted(message);
    expect(() => assertLocalFileAttachmentsCommitted(attach('/b.txt'))).toThrow('not committed');
    expect(
      ['/a.txt', '/b.txt'].map((filePath) =>
        hasCommittedLocalFileAttachmentPath({ ...ids, filePath, requester: 'owner' }),
      ),
    ).toEqual([true, false]);
  });
});

test('reads a range of a workspace file only at the expected version', async () => {
  const workspaceRoot = temporaryDirectory();
  writeFileSync(path.join(workspaceRoot, 'a'), 'hello');
  const read = (content: string, endByteExclusive: number) =>
    openWorkspaceArtifact({
      workspaceRoot,
      relativePath: 'a',
      expectedFileVersion: sha256Hex(content).toUpperCase(),
      range: { startByte: 3, endByteExclusive },
    });
  expect(String(await read('hello', 5))).toBe('lo');
  await expect(read('hello', 6)).rejects.toMatchObject({ reason: 'bad-range' });
  await expect(read('other', 5)).rejects.toMatchObject({ reason: 'version-changed' });
});
