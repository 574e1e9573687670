import { screen, within } from '@testing-library/react';
import { expect, it } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { AppleConnectorsStatus } from '#shared/app-connectors/apple.ts';
import AppleSection from './apple-section.tsx';
import DesktopControlSection from './desktop-control-section.tsx';

it('lets other programs control the application only after a warning', async () => {
  let isEnabled = false;
  const command = { command: 'node', args: ['client.js'] };
  const { user } = await renderScreen(<DesktopControlSection />, {
    'desktopControl.getStatus': () => ({ isEnabled, isOpen: isEnabled, command }),
    'desktopControl.setEnabled': (input) => void ({ isEnabled } = input as { isEnabled: boolean }),
  });
  const control = await screen.findByRole('switch', { name: 'Control by other programs' });
  await user.click(control);
  const dialog = await screen.findByRole('alertdialog');
  expect(dialog.textContent).toContain('as if it were you');
  await user.click(within(dialog).getByRole('button', { name: 'Cancel' }));
  expect(isEnabled).toBe(false);
  await user.click(control);
  await user.click(await screen.findByRole('button', { name: 'Allow control' }));
  expect(await screen.findByText(/can now act as you/)).toBeTruthy();
  expect(screen.getByText(/client\.js/)).toBeTruthy();
});

it('switches the applications of a Mac and says how to allow a refused one', async () => {
  const status: AppleConnectorsStatus = {
    isMacOS: true,
    connectors: [
      { id: 'notes', appName: 'Notes', enabled: false, registered: false },
      {
        id: 'mail',
        appName: 'Mail',
        enabled: false,
        registered: false,
        failure: { message: 'Permission denied', isDenied: true },
      },
    ],
  };
  const changes: unknown[] = [];
  const { user } = await renderScreen(<AppleSection />, {
    // oxlint-disable-next-line require-yield -- the status never changes
    'appleConnectors.status': function* () {
      yield status;
    },
    'appleConnectors.setEnabled': (input) => void changes.push(input),
    'mcp.getAppleConnectorIcon': () => null,
  });
  await user.click(await screen.findByRole('switch', { name: 'Notes' }));
  await expect.poll(() => changes).toEqual([{ id: 'notes', isEnabled: true }]);
  expect(screen.getByRole('alert').textContent).toContain('Privacy & Security > Automation');
});
