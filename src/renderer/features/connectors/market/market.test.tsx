import { screen } from '@testing-library/react';
import { expect, it, onTestFinished } from 'vitest';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { MarketDetailDialog } from './market-detail-dialog.tsx';
import MarketTab from './market-tab.tsx';

it("finds the application's own connectors, and says which installed ones do not work", async () => {
  const useMarketEntry = () => ({ title: 'Mail account', text: 'Your mail.', keywords: 'gmail' });
  const page = { id: 'mail', component: () => null, useMarketEntry };
  onTestFinished(
    contributionRegistry.register({ id: 'workbench.contrib.mail', connectorPages: [page] }),
  );
  const servers = ['time', 'excel'].map((id) => ({ id, name: id, installed: true }));
  const { user } = await renderScreen(<MarketTab />, {
    'mcp.listConnectorCategories': () => [],
    'mcp.listPublicConnectorCatalog': (input) => ({
      source: 'biz',
      cliCards: [],
      servers: input?.query?.keyword ? [] : servers,
    }),
    // oxlint-disable-next-line require-yield -- the connectors never change
    'mcp.servers': function* () {
      yield [
        { connectorId: '1', name: 'time', displayName: 'Time', status: 'failed' },
        { connectorId: '2', name: 'excel', displayName: 'Excel', status: 'connected' },
      ];
    },
  });
  await screen.findByText('Connection failed');
  expect(screen.getAllByText('Installed')).toHaveLength(1);
  const search = screen.getByRole('searchbox');
  await user.type(search, 'Gmail');
  await expect.poll(() => screen.queryByText('Connection failed')).toBeNull();
  screen.getByRole('button', { name: 'Mail account' });
  await user.type(search, ' invoices');
  await screen.findByText('Nothing found');
});

const offer = {
  id: 'connector.notes',
  serverKey: 'notes',
  name: 'Notes',
  authType: 'none',
  parameters: [{ key: 'FOLDER', label: 'Folder', required: true, kind: 'folder' as const }],
  installed: false,
};

it('installs a connector into a chosen folder, together with the program that it needs', async () => {
  const calls: unknown[] = [];
  const procedures: TestProcedures = {
    'mcp.getPublicConnectorDetail': () => offer,
    'mcp.getMissingProgram': () => ({ name: 'uv', isInstallable: true }),
    'files.selectFilesAndFolders': () => ({ paths: [{ path: '/home/ann/Notes' }] }),
    'mcp.installUv': () => void calls.push('uv'),
    'mcp.installMarketMcpServer': ({ serverId, parameters }) => {
      calls.push(serverId, parameters);
      return { success: true };
    },
  };
  const { user } = await renderScreen(
    <MarketDetailDialog resourceId={offer.id} onClose={() => {}} />,
    procedures,
  );
  await screen.findByText(/^It needs uv/);
  await user.click(screen.getByRole('button', { name: 'Choose a folder' }));
  await screen.findByDisplayValue('/home/ann/Notes');
  await user.click(screen.getByRole('button', { name: 'Install Notes' }));
  await expect.poll(() => calls).toEqual(['uv', 'notes', { FOLDER: '/home/ann/Notes' }]);
});
