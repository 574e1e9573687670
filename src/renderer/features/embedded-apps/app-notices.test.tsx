import { screen, waitFor } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { AppNotices } from './app-notices.tsx';

it('asks the user for each change that the application wants', async () => {
  const answerQuestion = vi.fn<(input: object) => void>();
  const questions = [
    { id: '1', kind: 'install-skill', subject: 'pdf', sites: 'skills.example' },
    { id: '2', kind: 'remove-plugin', subject: 'Sales' },
  ] as const;
  const { user } = await renderScreen(
    <AppNotices route="library" title="Skill library" onWithdrawn={() => {}} />,
    {
      'embeddedApps.answerQuestion': answerQuestion,
      'embeddedApps.notices': async function* () {
        yield { type: 'questions', questions };
        await new Promise(() => {});
      },
    },
  );
  await screen.findByRole('alertdialog', {
    name: 'Skill library wants to install the skill “pdf”',
  });
  screen.getByText(/It comes from skills\.example/);
  const install = screen.getByRole<HTMLButtonElement>('button', { name: 'Install' });
  await waitFor(() => expect(install.disabled).toBe(false));
  await user.click(install);
  await screen.findByRole('alertdialog', {
    name: 'Skill library wants to remove the plugin “Sales”',
  });
  // The second half of a double click would hit this button.
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Remove' }).disabled).toBe(true);
  await user.click(screen.getByRole('button', { name: 'Cancel' }));
  expect(screen.queryByRole('alertdialog')).toBeNull();
  expect(answerQuestion.mock.calls.map(([answer]) => answer)).toEqual([
    { id: '1', isAgreed: true },
    { id: '2', isAgreed: false },
  ]);
});
