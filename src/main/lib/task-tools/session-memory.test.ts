import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { readSessionMemory, SESSION_MEMORY_MAX_BYTES } from './session-memory.ts';

test("reads only the conversation's own summary, if it is small and no link, and for no guest", () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const { chat, ...row } = getSubChatById(
      createTestConversation({ worktreePath: '/work' }).subChatId,
    )!;
    const roots = { userData: temporaryDirectory(), agentHome: temporaryDirectory() };
    const file = path.join(roots.agentHome, 'projects/-work/s1/session-memory/summary.md');
    const ext = JSON.stringify({ sessionMemoryPath: file });
    const { signal } = new AbortController();
    const read = (sessionId = 's1', isConfined = false) =>
      readSessionMemory(
        { chat, subChat: { ...row, sessionId, ext } },
        { signal, isConfined },
        roots,
      );
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, 'x'.repeat(SESSION_MEMORY_MAX_BYTES));
    expect(await read()).toHaveLength(SESSION_MEMORY_MAX_BYTES);
    expect(await read('s2')).toBeUndefined();
    expect(await read('s1', true)).toBeUndefined();
    writeFileSync(file, 'x', { flag: 'a' });
    expect(await read()).toBeUndefined();
    rmSync(file);
    symlinkSync(import.meta.filename, file);
    expect(await read()).toBeUndefined();
  }));
