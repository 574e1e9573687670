import { screen, waitFor, within } from '@testing-library/react';
import { expect, it } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import WorkbenchIntro from './workbench-intro.tsx';

it('says what a workbench from a file may reach before it is installed', async () => {
  const installed: object[] = [];
  const access = { servers: ['api.example.com'], apiPaths: ['/api/v1/notes'] };
  const { user } = await renderScreen(<WorkbenchIntro />, {
    'files.selectFilesAndFolders': () => ({ paths: [{ path: '/notes.zip' }] }),
    'workbenches.inspectFile': () => ({ name: 'Notes', version: '2.0.0', access }),
    'workbenches.installFromFile': (request) => {
      installed.push(request);
      return {};
    },
  });
  await user.click(screen.getByRole('button', { name: 'Install from a file…' }));
  const dialog = await screen.findByRole('dialog', { name: 'Install “Notes”?' });
  within(dialog).getByText(/websites: api\.example\.com$/);
  within(dialog).getByText(/account: \/api\/v1\/notes$/);
  expect(installed).toEqual([]);
  await user.click(within(dialog).getByRole('button', { name: 'Install' }));
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  expect(installed).toEqual([{ path: '/notes.zip', access }]);
});
