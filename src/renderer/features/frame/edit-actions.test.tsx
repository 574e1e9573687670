import { screen } from '@testing-library/react';
import { expect, it, onTestFinished, vi } from 'vitest';
import { renderPage } from '#renderer/test/render-page.tsx';
import { listEditActions } from './edit-actions.ts';

it('names the key when the browser does not let the menu paste', async () => {
  await renderPage(<textarea aria-label="Note" />);
  const refusal = new DOMException('Read permission denied.', 'NotAllowedError');
  vi.spyOn(navigator.clipboard, 'read').mockRejectedValue(refusal);
  onTestFinished(() => void vi.restoreAllMocks());
  const field = screen.getByRole('textbox', { name: 'Note' });
  // The test DOM does not know the selector `:read-write`.
  vi.spyOn(field, 'closest').mockReturnValue(field);
  const paste = listEditActions(field).find(({ label }) => label === 'Paste');
  paste!.onSelect!();
  const advice = await screen.findByText(/Press Ctrl\+V instead/);
  expect(advice.isConnected).toBe(true);
});
