import { screen, within } from '@testing-library/react';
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
  let isReachable = false;
  const procedures: TestProcedures = {
    'mcp.getPublicConnectorDetail': () => offer,
    'mcp.describeMarketProgram'({ marketResourceId }) {
      if (!isReachable) throw new Error('The market does not answer.');
      return {
        config: { command: 'uvx', args: ['notes'] },
        digest: `digest of ${marketResourceId}`,
        missing: { name: 'uv', isInstallable: true },
      };
    },
    'files.selectFilesAndFolders': () => ({ paths: [{ path: '/home/ann/Notes' }] }),
    'mcp.installUv': () => void calls.push('uv'),
    'mcp.installMarketMcpServer': ({ serverId, parameters, shownDigest }) => {
      calls.push(serverId, parameters, shownDigest);
      return { success: true };
    },
  };
  const { user } = await renderScreen(
    <MarketDetailDialog resourceId={offer.id} onClose={() => {}} />,
    procedures,
  );
  // Nobody can agree to what they have not seen.
  const retry = await screen.findByRole('button', { name: 'Try again' });
  expect(screen.queryByRole('button', { name: 'Install Notes' })).toBeNull();
  isReachable = true;
  await user.click(retry);
  await screen.findByText(/^It needs uv/);
  await user.click(screen.getByRole('button', { name: 'Choose a folder' }));
  await screen.findByDisplayValue('/home/ann/Notes');
  await user.click(screen.getByRole('button', { name: 'Install Notes' }));
  await expect
    .poll(() => calls)
    .toEqual(['uv', 'notes', { FOLDER: '/home/ann/Notes' }, 'digest of connector.notes']);
});

it('offers the applications of the hosted provider, and installs them there', async () => {
  const installed: unknown[] = [];
  const view = {
    id: 'connector.composio-mail',
    serverKey: 'composio-mail',
    displayName: 'Hosted mail',
    runtimeSupported: true,
    marketVisible: true,
  };
  const { user } = await renderScreen(<MarketTab />, {
    'mcp.listConnectorCategories': () => [],
    'mcp.listPublicConnectorCatalog': () => ({ source: 'biz', servers: [], cliCards: [] }),
    'mcp.listComposioConnectors': () => [{ ...view, installed: installed.length > 0 }],
    'mcp.getPublicConnectorDetail': () => ({
      id: view.id,
      serverKey: view.serverKey,
      name: view.displayName,
      parameters: [],
      installed: false,
    }),
    'mcp.installComposioConnector': ({ id }) => void installed.push(id),
  });
  await user.click(await screen.findByRole('button', { name: 'Hosted mail' }));
  await user.click(await screen.findByRole('button', { name: 'Install Hosted mail' }));
  await screen.findByText(/^The agent can use it/);
  expect(installed).toEqual([view.id]);
  await screen.findByText('Installed');
});

it('installs a connector that the market lists in full, without asking the hub for it', async () => {
  const installed: unknown[] = [];
  const server = { id: 'feishu', name: 'Feishu', parameters: [{ key: 'APP_ID', required: true }] };
  const { user } = await renderScreen(<MarketTab />, {
    'mcp.listConnectorCategories': () => [],
    'mcp.listPublicConnectorCatalog': () => ({ source: 'legacy', servers: [server], cliCards: [] }),
    'mcp.describeMarketProgram': () => ({ config: { cli: { command: 'fs' } }, digest: 'shown' }),
    'mcp.installMarketMcpServer': (input) => {
      installed.push(input);
      return { success: true };
    },
  });
  await user.click(await screen.findByRole('button', { name: 'Feishu' }));
  await user.type(await screen.findByLabelText('APP_ID'), 'a1');
  screen.getByRole('heading', { name: 'Runs on this computer' });
  await user.click(screen.getByRole('button', { name: 'Install Feishu' }));
  await expect
    .poll(() => installed)
    .toMatchObject([{ serverId: 'feishu', parameters: { APP_ID: 'a1' } }]);
});

it('asks for the key of a connector that was installed without one', async () => {
  const saved: unknown[] = [];
  const { user } = await renderScreen(
    <MarketDetailDialog resourceId={offer.id} onClose={() => {}} />,
    {
      'mcp.getPublicConnectorDetail': () => ({ ...offer, installed: true }),
      // oxlint-disable-next-line require-yield -- the connectors never change
      'mcp.servers': function* () {
        const notes = { connectorId: '1', name: 'notes', displayName: 'Notes', source: 'market' };
        yield [{ ...notes, status: 'needs-setup', hasParameters: true }];
      },
      'mcp.getMarketServerParameters': () => ({ parameters: [{ key: 'KEY' }], filledKeys: [] }),
      'mcp.setMarketServerParameters': (input) => void saved.push(input),
    },
  );
  await user.click(await screen.findByRole('button', { name: 'Set up' }));
  await user.type(await screen.findByLabelText(/^KEY/), 'k1');
  await user.click(screen.getByRole('button', { name: 'Save' }));
  await expect.poll(() => saved).toEqual([{ serverName: 'notes', parameters: { KEY: 'k1' } }]);
});

it('installs a command-line tool that the market lists', async () => {
  const installed: unknown[] = [];
  let isBroken = true;
  const card = { id: 'plan', serverKey: 'plan', marketResourceId: 'tool.plan', name: 'Planner' };
  const { user } = await renderScreen(<MarketTab />, {
    'mcp.listConnectorCategories': () => [],
    'mcp.listPublicConnectorCatalog': () => ({ source: 'biz', servers: [], cliCards: [card] }),
    'cliConnectors.addFromMarket': ({ resourceId }) => {
      if (isBroken) throw new Error('The program is missing from this ZIP file.');
      installed.push(resourceId);
      return 'Planner';
    },
  });
  const ask = async () => {
    await user.click(await screen.findByRole('button', { name: 'Install Planner' }));
    return within(await screen.findByRole('alertdialog', { name: 'Add “Planner”?' }));
  };
  const question = await ask();
  question.getByText(/runs the tool on this computer with your rights/);
  expect(installed).toEqual([]);
  await user.click(question.getByRole('button', { name: 'Add' }));
  await screen.findByText('The program is missing from this ZIP file.');
  isBroken = false;
  await user.click((await ask()).getByRole('button', { name: 'Add' }));
  await screen.findByText('Installed');
  expect(installed).toEqual(['tool.plan']);
});
