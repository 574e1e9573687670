import { screen } from '@testing-library/react';
import { expect, it } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import {
  type BrowserClientSummary,
  type BrowserConnectorStatus,
  getDefaultRelayStatus,
} from '#shared/app-connectors/browser-relay.ts';
import BrowserSection from './browser-section.tsx';

const off = { ...getDefaultRelayStatus(), mode: 'relay', installed: false, ready: false } as const;

const browser = (id: string, displayName: string, active: boolean): BrowserClientSummary => ({
  id,
  displayName,
  active,
  browserType: 'chrome',
  extensionVersion: '1.0.0',
  capabilities: [],
  connectedAt: 0,
  transport: 'native',
});

function render(status: Partial<BrowserConnectorStatus>, calls: unknown[] = []) {
  return renderScreen(<BrowserSection />, {
    // oxlint-disable-next-line require-yield -- the status never changes
    'extensionRelay.status': function* () {
      yield { ...off, ...status, extensionFolder: '/home/alex/browser-extension' };
    },
    'extensionRelay.setEnabled': (input) => void calls.push(input),
    'extensionRelay.setActiveClient': (input) => {
      calls.push(input);
      return true;
    },
    'extensionRelay.revealExtension': () => ({ success: false, reason: 'not_found' }),
    'mcp.getRecommendedBrowser': () => ({ name: 'Microsoft Edge' }),
  });
}

it('says how to connect the browser until one has connected', async () => {
  const calls: unknown[] = [];
  const { user } = await render({}, calls);
  const control = await screen.findByRole('switch', { name: 'Browser' });
  expect(screen.queryByText('chrome://extensions')).toBeNull();
  await user.click(control);
  await expect.poll(() => calls).toEqual([{ isEnabled: true }]);
});

it('offers to start a relay again that could not start', async () => {
  const calls: unknown[] = [];
  const { user } = await render({ enabled: true, startFailure: 'Out of memory' }, calls);
  await screen.findByText('Could not start');
  expect(screen.queryByText('chrome://extensions')).toBeNull();
  await user.click(screen.getByRole('button', { name: 'Try again' }));
  await expect.poll(() => calls).toEqual([{ isEnabled: true }]);
});

it('says which browser can take the extension, and where that lies', async () => {
  const { user } = await render({ enabled: true });
  await screen.findByText(/^In Microsoft Edge, open/);
  await screen.findByText('/home/alex/browser-extension');
  expect(screen.getAllByRole('listitem')).toHaveLength(3);
  await user.click(screen.getByRole('button', { name: 'Show folder' }));
  await screen.findByText(/The folder is missing/);
});

it('lets the user choose between two connected browsers', async () => {
  const calls: unknown[] = [];
  const browserClients = [browser('a', 'Google Chrome', true), browser('b', 'Edge', false)];
  const { user } = await render({ enabled: true, browserClients }, calls);
  await screen.findByText('Connected: Google Chrome');
  expect(screen.queryByText('chrome://extensions')).toBeNull();
  await user.click(screen.getByRole('combobox'));
  await user.click(await screen.findByRole('option', { name: 'Edge' }));
  await expect.poll(() => calls).toEqual([{ clientId: 'b' }]);
});

it('offers another browser while the one in use is closed', async () => {
  const calls: unknown[] = [];
  const browserClients = [browser('b', 'Edge', false)];
  const { user } = await render({ enabled: true, browserClients }, calls);
  await screen.findByText('Waiting for your browser');
  await user.click(screen.getByRole('combobox'));
  await user.click(await screen.findByRole('option', { name: 'Edge' }));
  await expect.poll(() => calls).toEqual([{ clientId: 'b' }]);
});
