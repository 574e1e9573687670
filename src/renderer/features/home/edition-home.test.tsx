import { screen, waitFor } from '@testing-library/react';
import { Provider } from 'jotai';
import { expect, it, vi } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { IndustryHome, IndustryHomeItem } from '#shared/industry-editions/home.ts';
import { NewTaskView } from './new-task-view.tsx';

it('shows the suggestions of the edition, and brings the files of an example into the message', async () => {
  localStorage.clear();
  const item: IndustryHomeItem = {
    id: 'item:1',
    displayType: 'prompt',
    title: 'Plan a lesson',
    prompt: 'Plan a lesson about ',
    resources: [],
    inputImages: [],
    inputFiles: [],
  };
  const marks = { name: 'marks.csv', url: 'https://files.example/marks.csv' };
  const example = { ...item, id: 'example:2', title: 'Grade a test', inputFiles: [marks] };
  const home: IndustryHome = {
    title: 'School',
    tags: [
      { id: 'a', name: 'Lessons', items: [item] },
      { id: 'b', name: 'Examples', items: [example] },
    ],
  };
  const save = vi.fn<(upload: unknown) => object>(() => ({ path: '/uploads/marks.csv' }));
  const { user } = await renderScreen(
    <Provider>
      <NewTaskView view={{ type: 'new-chat' }} />
    </Provider>,
    {
      'agent.listModels': () => ({ models: [{ key: 'standard', displayName: 'Standard' }] }),
      'industryEditions.getHome': () => home,
      'industryEditions.prepareCase': () => ({
        text: 'Grade this test',
        images: [],
        files: [{ name: marks.name, mediaType: 'text/csv', data: new Uint8Array([1]) }],
        resources: [],
      }),
      'chats.getOrCreateSessionDraft': () => ({ chatId: 'chat', subChatId: 'sub' }),
      'chats.saveUpload': save,
    },
  );
  const box = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Message' });
  await user.click(await screen.findByRole('button', { name: 'Plan a lesson' }));
  await waitFor(() => expect(box.value).toBe('Plan a lesson about '));
  await user.click(screen.getByRole('tab', { name: 'Examples' }));
  await user.click(await screen.findByRole('button', { name: 'Grade a test' }));
  await screen.findByText('marks.csv');
  expect(box.value).toBe('Grade this test');
  expect(save.mock.lastCall?.[0]).toMatchObject({ subChatId: 'sub', name: 'marks.csv' });
});
