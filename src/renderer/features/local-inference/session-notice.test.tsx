import { fireEvent, screen, within } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { LocalModelOccupancy } from '#shared/local-inference/session.ts';
import SessionNotice from './session-notice.tsx';

const free: LocalModelOccupancy = {
  local: true,
  state: null,
  modelId: 'model-1',
  endingOverdue: false,
  occupiedByOtherIdentity: false,
  owner: null,
  occupancyChecked: true,
};
const owner = { subChatId: 'other', chatId: 'chat', name: 'Report' };

async function show(session: Partial<LocalModelOccupancy>) {
  const end = vi.fn<(target: { subChatId: string }) => Promise<void>>(async () => {});
  await renderScreen(<SessionNotice subChatId="mine" />, {
    'localModelSessions.getSnapshot': () => ({ ...free, ...session }),
    'localModelSessions.changes': async function* () {},
    'localModelSessions.end': end,
    'localInference.watch': async function* () {},
  });
  return end;
}

it('releases the model from the task that holds it, after a question', async () => {
  const end = await show({ owner });
  expect(await screen.findByText(/“Report” is using the model/)).toBeDefined();
  fireEvent.click(screen.getByRole('button', { name: 'Release' }));
  const dialog = await screen.findByRole('alertdialog');
  expect(dialog.textContent).toContain('“Report” stops');
  expect(end).not.toHaveBeenCalled();
  fireEvent.click(within(dialog).getByRole('button', { name: 'Release' }));
  await expect
    .poll(() => end.mock.calls.map(([target]) => target))
    .toEqual([{ subChatId: 'other' }]);
});

it('says so if the model cannot be released', async () => {
  const end = await show({ owner: { ...owner, subChatId: 'mine' } });
  end.mockRejectedValue(new Error('It hangs'));
  fireEvent.click(await screen.findByRole('button', { name: 'Release' }));
  const dialog = await screen.findByRole('alertdialog');
  fireEvent.click(within(dialog).getByRole('button', { name: 'Release' }));
  expect(await screen.findByText(/^Something went wrong/)).toBeDefined();
});

it.each<[string, Partial<LocalModelOccupancy>, RegExp]>([
  ['another account', { occupiedByOtherIdentity: true }, /Another account/],
  ['a released model', { state: { phase: 'ended' } }, /has released the model/],
  [
    'a session that hangs',
    { state: { phase: 'ending' }, endingOverdue: true },
    /not been released/,
  ],
  [
    'a newer model',
    {
      state: { phase: 'ended' },
      continuation: { sourceModelId: 'a', targetModelId: 'b', targetDisplayName: 'Newest' },
    },
    /with Newest/,
  ],
])('tells of %s', async (_name, session, text) => {
  await show(session);
  expect(await screen.findByText(text)).toBeDefined();
});
