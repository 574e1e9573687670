import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { saveMessage } from '../messages/message-writes.ts';
import { getChatWorkspacePath } from '../paths/path-manager.ts';
import { installIdentityStartupRoots } from '../paths/startup-roots.ts';
import {
  PRIVATE_REFERENCES_DIRECTORY,
  withChatPrivateReferenceDeletion,
} from './private-references.ts';

it('a message cannot begin to refer to the private files of a migrated chat that are gone', () =>
  runWithTestIdentity(async () => {
    const directory = temporaryDirectory();
    const source = { userData: path.join(directory, 'user'), sdkRoot: path.join(directory, 'sdk') };
    installIdentityStartupRoots(source, { ...source, sdkRoot: path.join(source.sdkRoot, 'v2/7') });
    openTestDatabase();
    const conversation = createTestConversation();
    const workspace = getChatWorkspacePath('other');
    const root = path.join(workspace, PRIVATE_REFERENCES_DIRECTORY);
    const attach = (id: string, filePath: string, data = {}) =>
      saveMessage({
        ...conversation,
        message: { id, role: 'user', parts: [{ type: 'data-file', data: { filePath, ...data } }] },
      });
    const file = path.join(root, 'a.md');
    expect(() => attach('m1', file)).toThrow('CHAT_PRIVATE_REFERENCE_UNAVAILABLE');
    attach('m1', workspace);
    attach('m1', path.join(workspace, 'report.md'));
    attach('m1', file, { migrationStatus: 'source_missing' });
    expect(() => attach('m1', file)).toThrow('CHAT_PRIVATE_REFERENCE_UNAVAILABLE');

    mkdirSync(root, { recursive: true });
    writeFileSync(file, '');
    attach('m1', file);
    const deletion = () =>
      withChatPrivateReferenceDeletion([root], async () => {
        await withChatPrivateReferenceDeletion([root, root], async () => {});
        attach('m1', file);
        attach('m2', file);
      });
    await expect(deletion()).rejects.toThrow('CHAT_PRIVATE_REFERENCE_DELETING');
    attach('m2', file);
  }));
