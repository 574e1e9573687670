import { screen, waitFor } from '@testing-library/react';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { ChatRecord, SubChatRecord } from '#shared/chats/chat-records.ts';
import ReplayView from './replay-view.tsx';

beforeEach(() => {
  // The test DOM has no layout, so the virtual list would otherwise draw no rows.
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(400);
  onTestFinished(() => void vi.restoreAllMocks());
});

const subChat = { id: 'sub', chatId: 'chat', mode: 'agent', modelLevel: null } as SubChatRecord;
const chat = { id: 'chat', name: 'Report', worktreePath: '/desk', hasReplay: true } as ChatRecord;
const text = `First ${'word '.repeat(400)}last`;
const createdAt = new Date();
const messages: StoredMessage[] = [
  {
    id: 'q',
    role: 'user',
    sequence: 0,
    parts: [{ type: 'text', text: 'Write a report' }],
    metadata: {},
    createdAt,
  },
  {
    id: 'a',
    role: 'assistant',
    sequence: 1,
    metadata: { taskStatus: 'completed' },
    createdAt,
    parts: [
      {
        type: 'tool-Bash',
        toolCallId: 'call',
        toolName: 'Bash',
        state: 'output-available',
        input: { command: 'ls' },
        output: 'report.md',
      },
      { type: 'text', text },
    ],
  },
];

function show(procedures: TestProcedures) {
  return renderScreen(<ReplayView chat={chat} subChat={subChat} />, {
    'demoTasks.getReplay': () => ({ instanceId: 'one', messages }),
    ...procedures,
  });
}

it('plays the work of the agent, and remembers when the user has seen the result', async () => {
  const completed: unknown[] = [];
  let isDown = true;
  const { user, container } = await show({
    'demoTasks.completeReplay'(input) {
      if (isDown) throw new Error('The database is busy');
      completed.push(input);
    },
  });
  await waitFor(() => expect(container.textContent).toContain('First word'), { timeout: 5000 });
  expect(container.textContent).toContain('Write a report');
  expect(container.textContent).not.toContain('word last');
  expect(screen.queryByRole('textbox')).toBeNull();

  await user.click(screen.getByRole('button', { name: 'Skip to the result' }));
  await waitFor(() => expect(container.textContent).toContain('word last'));
  const retry = await screen.findByRole('button', { name: 'Try again' });
  isDown = false;
  await user.click(retry);
  await waitFor(() => expect(completed).toEqual([{ chatId: 'chat', instanceId: 'one' }]));
});

it('lets the campaign go on after a replay that cannot be shown', async () => {
  const completed: unknown[] = [];
  await show({
    'demoTasks.getReplay'() {
      throw new Error('Promotion replay history is missing');
    },
    'demoTasks.completeReplay': (input) => void completed.push(input),
  });
  await waitFor(() => expect(completed).toEqual([{ chatId: 'chat' }]));
});
