import { screen } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import AccountPage from './account-page.tsx';
import { DiskImageWarning } from './disk-image-warning.tsx';
import PermissionsSettingsPage from './system-permissions-page.tsx';

it('shows a permission that the system does not report as not granted', async () => {
  await renderScreen(<PermissionsSettingsPage />, {
    'permissions.checkAll': () => ({ results: { microphone: true, screenCapture: false } }),
  });
  expect(await screen.findAllByText('Allowed')).toHaveLength(1);
  expect(screen.getAllByText('Not allowed')).toHaveLength(2);
});

it('warns of the disk image until that is dismissed', async () => {
  const { user } = await renderScreen(<DiskImageWarning enabled />, {
    'app.checkDmgMount': () => ({ isDmgMount: true, execPath: '', platform: 'darwin' }),
  });
  await user.click(await screen.findByRole('button', { name: 'Dismiss' }));
  expect(screen.queryByText(/disk image/)).toBeNull();
});

it('asks before a sign-out stops running tasks', async () => {
  const logout = vi.fn<() => void>();
  const { user } = await renderScreen(<AccountPage />, {
    'auth.getIdentitySwitchTaskImpact': () => ({ runningTasks: 1 }),
    'auth.logout': logout,
  });
  const signOut = await screen.findByRole('button', { name: 'Sign out' });
  await user.click(signOut);
  await screen.findByText(/1 task or upload is still running/);
  await user.click(screen.getByRole('button', { name: 'Cancel' }));
  expect(logout).not.toHaveBeenCalled();
  await user.click(signOut);
  await user.click(await screen.findByRole('button', { name: 'Stop and sign out' }));
  await vi.waitFor(() => expect(logout).toHaveBeenCalledOnce());
});
