import { expect, test } from 'vitest';
import { isCronChat } from '#main/lib/data/chats/core/chat-fields.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { silentLogger } from '#shared/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { createTestChat } from '../test/test-chat.ts';
import {
  prepareBuiltinWorkbenchSubmission,
  prepareWorkbenchSubmission,
  WorkbenchSubmissions,
} from './workbench-submissions.ts';

const tracking = { workbenchId: 'notes', workspaceModeId: 'writing' };
const input: TurnInputParams = {
  chatId: 'chat',
  subChatId: 'sub-chat',
  userMessageId: 'message',
  prompt: 'Write',
  cwd: '',
  mode: 'agent',
  builtinWorkbenchTracking: tracking,
};

test('a message from a workbench is counted once, unless somebody else or a command has sent it', async () => {
  const { asUser } = await createTestChat();
  const prepare = (changes: Partial<TurnInputParams> = {}, source = 'desktop') =>
    asUser(() => prepareBuiltinWorkbenchSubmission({ ...input, ...changes }, source));
  const marked = prepare();
  expect(marked.builtinWorkbenchSubmission).toEqual({ submissionId: 'message', context: tracking });
  expect(prepare(marked)).toEqual(marked);
  for (const changes of [
    { prompt: '/compact', userMessageParts: [{ type: 'text' as const, text: '/compact' }] },
    { callerContext: { source: 'mcp', delegation: {} } },
    { builtinWorkbenchTracking: { workbenchId: 'notes', workspaceModeId: 'cooking' } },
  ]) {
    expect(prepare({ ...marked, ...changes })).not.toHaveProperty('builtinWorkbenchSubmission');
  }
  expect(prepare(marked, 'im')).not.toHaveProperty('builtinWorkbenchSubmission');
  asUser(() => isCronChat.write('chat', true));
  expect(prepare(marked)).not.toHaveProperty('builtinWorkbenchSubmission');
});

test('the event names the workbench, the user and whether the message waits', async () => {
  const { asUser } = await createTestChat();
  const events: unknown[] = [];
  const submissions = new WorkbenchSubmissions({
    getAccount: () => ({ accountId: 'ann', orgId: null }),
    tracking: { track: (event) => void events.push(event) },
    log: silentLogger,
  });
  const workbenchId = AppProfile.policy.recruitmentWorkbenchId()!;
  const params = { ...input, workbenchTracking: { workbenchId } };
  asUser(() => submissions.track(prepareWorkbenchSubmission(params, 'desktop'), true));
  expect(events).toEqual([
    expect.objectContaining({
      event_type: 'recruitment_workbench_task_submit',
      schema_v: 1,
      workbench_id: workbenchId,
      submission_id: 'message',
      submission_source: 'desktop',
      user_id: 'ann',
      queued: true,
    }),
  ]);
});
