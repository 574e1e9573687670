import { screen, waitFor } from '@testing-library/react';
import { expect, it, onTestFinished, vi } from 'vitest';
import { draftInTask, useDraft } from '#renderer/platform/composer/draft.ts';
import { peekPrivate } from '#renderer/platform/storage/private-storage.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import PutAwayView from './put-away-view.tsx';

function DraftOf({ task }: { task: string }) {
  const [{ text }, setDraft] = useDraft(draftInTask(task, 'talk'));
  return (
    <input
      aria-label={task}
      value={text}
      onChange={({ target }) => setDraft((now) => ({ ...now, text: target.value }))}
    />
  );
}

it('forgets what was begun in a task that is deleted for good, and nothing else', async () => {
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(800);
  onTestFinished(() => void vi.restoreAllMocks());
  const listDrafts = () =>
    ['letter', 'letter-2'].filter((task) => peekPrivate(`draft:${task}/talk`) !== undefined);
  const deletePermanently = vi.fn<(input: { ids: string[] }) => string[]>(({ ids }) => ids);
  const { user } = await renderScreen(
    <>
      <DraftOf task="letter" />
      <DraftOf task="letter-2" />
      <PutAwayView view={{ type: 'trash' }} />
    </>,
    {
      'chats.listDeleted': () => [{ id: 'letter', name: 'Letter', since: new Date() }],
      'chats.deletePermanently': deletePermanently,
    },
  );
  await user.type(screen.getByLabelText('letter'), 'Secret');
  await user.type(screen.getByLabelText('letter-2'), 'Kept');
  await waitFor(() => expect(listDrafts()).toHaveLength(2));
  await user.click(await screen.findByRole('button', { name: /^Delete.*Letter/ }));
  await user.click(await screen.findByRole('button', { name: 'Delete permanently' }));
  await waitFor(() => expect(listDrafts()).toEqual(['letter-2']));
  expect(deletePermanently.mock.lastCall?.[0]).toEqual({ ids: ['letter'] });
});
