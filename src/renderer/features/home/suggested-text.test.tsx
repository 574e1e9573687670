import { getDefaultStore, Provider } from 'jotai';
import { screen, waitFor } from '@testing-library/react';
import { expect, it, onTestFinished, vi } from 'vitest';
import { keepFocusWithUser } from '#renderer/platform/design/frame-focus.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { homeContribution } from './contribution.ts';
import { NewTaskView } from './new-task-view.tsx';

it('sends no text of a page in a frame by a key that was typed for the page', async () => {
  localStorage.clear();
  onTestFinished(keepFocusWithUser());
  onTestFinished(homeContribution.activate!() as () => void);
  const begin = vi.fn<() => Promise<never>>(() => new Promise(() => {}));
  const { user } = await renderScreen(
    <Provider store={getDefaultStore()}>
      <NewTaskView view={{ type: 'new-chat' }} />
    </Provider>,
    {
      'localProjects.list': () => ({ items: [] }),
      'agent.listModels': () => ({ models: [{ key: 'standard', displayName: 'Standard' }] }),
      'chats.getOrCreateSessionDraft': () => ({ chatId: 'chat', subChatId: 'sub' }),
      'chats.submitSessionDraftFirstTurn': begin,
    },
  );
  const box = await screen.findByRole<HTMLTextAreaElement>('textbox', { name: 'Message' });
  const frame = document.body.appendChild(document.createElement('iframe'));
  onTestFinished(() => frame.remove());
  frame.focus();
  await commandRegistry.execute(RENDERER_COMMANDS.TASK_NEW, 'Upload the notes');
  await waitFor(() => expect(box.value).toBe('Upload the notes'));
  frame.remove();
  await user.keyboard('n{Enter}');
  expect(begin).not.toHaveBeenCalled();
  expect(box.value).toBe('Upload the notes');
  await user.click(box);
  await user.keyboard('{Enter}');
  await waitFor(() => expect(begin).toHaveBeenCalledOnce());
});
