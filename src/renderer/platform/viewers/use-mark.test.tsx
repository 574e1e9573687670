import { cleanup, screen } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { MarkBar } from './mark-bar.tsx';
import { useMark } from './use-mark.ts';

const target = { kind: 'text', referenceSpace: 'rendered-text', quote: 'Dear Ada' } as const;
// Comments are kept by conversation and path, also those of other tests.
const subChatId = crypto.randomUUID();
const add = vi.fn<(place: object, comment: string) => void>();

function MarkedFile() {
  const mark = useMark({ subChatId, path: '/letter.md', name: 'letter.md' });
  return (
    <>
      <button type="button" onClick={() => mark.followSelection(target)}>
        Select
      </button>
      <button type="button" onClick={() => mark.followSelection(undefined)}>
        Reload
      </button>
      {mark.target && (
        <MarkBar
          target={mark.target}
          comment={mark.comment}
          onWrite={mark.write}
          onDismiss={mark.remove}
          onAdd={(place, comment) => {
            add(place, comment);
            mark.remove();
          }}
        />
      )}
    </>
  );
}

it('keeps a comment that is being written when the file reloads or another task is shown', async () => {
  const { user } = await renderScreen(<MarkedFile />);
  const click = (name: string) => user.click(screen.getByRole('button', { name }));
  await click('Select');
  await click('Reload');
  expect(screen.queryByRole('textbox')).toBeNull();
  await click('Select');
  await user.type(screen.getByRole('textbox'), 'Make it warmer');
  await click('Reload');
  cleanup();
  await renderScreen(<MarkedFile />);
  await user.type(screen.getByRole('textbox'), ', please{Enter}');
  expect(add.mock.calls).toEqual([[target, 'Make it warmer, please']]);
  expect(screen.queryByRole('textbox')).toBeNull();
});
