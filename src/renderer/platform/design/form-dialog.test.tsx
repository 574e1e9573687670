import { screen, waitFor } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { renderPage } from '#renderer/test/render-page.tsx';
import { TextArea } from './field.tsx';
import { FormDialog } from './form-dialog.tsx';

it('closes on Esc also when a tooltip is open', async () => {
  const close = vi.fn<() => void>();
  const { user } = await renderPage(
    <FormDialog title="New" action="Create" isBusy={false} onSubmit={() => {}} onClose={close}>
      <TextArea label="Instructions" />
    </FormDialog>,
  );
  await user.hover(screen.getByRole('button', { name: 'Close' }));
  await screen.findByRole('tooltip');
  await user.keyboard('{Escape}');
  expect(close).toHaveBeenCalledOnce();
});

it('closes on Esc only after asking, once something was entered', async () => {
  const close = vi.fn<() => void>();
  const { user } = await renderPage(
    <FormDialog title="New" action="Create" isBusy={false} onSubmit={() => {}} onClose={close}>
      <TextArea label="Instructions" />
    </FormDialog>,
  );
  await user.keyboard('{Escape}');
  expect(close).toHaveBeenCalledOnce();
  await user.type(screen.getByLabelText('Instructions'), 'Every Monday');
  await user.keyboard('{Escape}');
  await user.click(await screen.findByRole('button', { name: 'Keep editing' }));
  await waitFor(() => expect(screen.queryByRole('alertdialog')).toBeNull());
  expect(close).toHaveBeenCalledOnce();
  await user.keyboard('{Escape}');
  await user.click(await screen.findByRole('button', { name: 'Discard' }));
  await waitFor(() => expect(close).toHaveBeenCalledTimes(2));
});
