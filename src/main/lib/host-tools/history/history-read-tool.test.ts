import { eq } from 'drizzle-orm';
import { expect, test } from 'vitest';
import { callTool } from '#main/lib/host-tools/test/plain-tool.ts';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { saveMessage } from '#main/lib/data/messages/message-writes.ts';
import type { Message } from '#shared/messages/message.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import type { HostToolCall } from '../registry/host-tool-call.ts';
import { firstText } from '../registry/tool-results.ts';
import { hasHistoryEvidence, offerHistoryEvidence } from './history-evidence.ts';
import { buildHistoryToolDefinitions } from './history-read-tool.ts';

test('an offered tool result is readable only in its conversation and session, within a budget', () =>
  runWithTestIdentity(async () => {
    const database = openTestDatabase();
    const ids = createTestConversation();
    const useSession = (sessionId: string) =>
      database.update(subChats).set({ sessionId }).where(eq(subChats.id, ids.subChatId)).run();
    const save = (role: Message['role'], parts: Message['parts']) =>
      saveMessage({ ...ids, message: { id: role, role, parts, metadata: {} } });
    const output = `${'x'.repeat(9000)} total: 42`;
    save('assistant', [
      { type: 'tool-Bash', toolName: 'Bash', toolCallId: 'c', state: 'output-available', output },
    ]);
    const { sequence } = save('user', [{ type: 'text', text: 'And?' }]);
    useSession('new');
    expect(hasHistoryEvidence(ids.subChatId)).toBe(false);
    const [reference] = /h1\.\S+/.exec(offerHistoryEvidence(ids.subChatId, 'new', sequence))!;

    const [tool] = buildHistoryToolDefinitions();
    const call = { sessionId: 'new', turnId: 't', signal: new AbortController().signal };
    const read = async (input = {}, caller = ids) =>
      firstText(
        await callTool(tool!, { reference, part: 0, ...input }, {
          ...call,
          ...caller,
        } as HostToolCall),
      );
    expect(await read()).toContain('"nextOffset":6000');
    expect(await read({ query: 'total' })).toContain('total: 42');
    expect(await read({ reference: 'h1.x' })).toBe('Invalid history evidence reference');
    expect(await read({}, createTestConversation())).toContain('no longer available');
    for (let page = 0; page < 8; page++) await read();
    expect(await read()).toContain('budget_exhausted');
    useSession('newer');
    expect(await read()).toContain('no longer available');
  }));
