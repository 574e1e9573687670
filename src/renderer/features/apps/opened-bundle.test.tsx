import { screen, waitFor, within } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { OpenedBundleInstaller } from './opened-bundle.tsx';

const requestId = '11111111-1111-4111-8111-111111111111';

it('asks about packages together that were opened together', async () => {
  const install = vi.fn<(input: unknown) => object>(() => ({
    items: [{ id: '/b.nkapp', status: 'installed' }],
  }));
  const describe = (name: string, permissions: string[]) => ({
    id: `/${name}.nkapp`,
    status: 'ready' as const,
    package: {
      version: '1',
      manifest: { name, permissions },
      toolPageServers: [],
      originVerification: { origin: 'official' as const },
    },
  });
  const items = [
    describe('a', []),
    describe('b', ['scheduledTasks.manage']),
    { id: '/folder/c.nkapp', status: 'failed' as const, failure: 'invalid' as const },
  ];
  const onInstalled = vi.fn<() => void>();
  let isOpen = true;
  const { user } = await renderScreen(<OpenedBundleInstaller onInstalled={onInstalled} />, {
    'apps.onPackageOpened': () => [],
    'apps.getOpenedBundle': () =>
      isOpen ? { requestId, revision: 1, phase: 'select', items } : null,
    'apps.installOpenedBundle': install,
    'apps.closeOpenedBundle': () => void (isOpen = false),
  });
  const dialog = await screen.findByRole('dialog', { name: 'Which apps do you want to install?' });
  within(dialog).getByText('Create, change and delete scheduled tasks');
  within(dialog).getByText('c.nkapp');
  await user.click(within(dialog).getByRole('checkbox', { name: /^a/ }));
  await user.click(within(dialog).getByRole('button', { name: 'Install 1 app' }));
  await screen.findByText('1 app is installed');
  expect(install.mock.calls[0]?.[0]).toMatchObject({ revision: 1, chosen: ['/b.nkapp'] });
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  expect(onInstalled).toHaveBeenCalled();
});
