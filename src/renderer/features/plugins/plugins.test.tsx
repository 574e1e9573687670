import { screen, waitFor } from '@testing-library/react';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { newTaskDraft, useDraft } from '#renderer/platform/composer/draft.ts';
import { MarkdownView } from '#renderer/platform/design/markdown/markdown.tsx';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { MarketPluginCard } from '#shared/extension-market/plugin-records.ts';
import { resolveDocumentPath } from './detail/plugin-documents.tsx';
import { applyPluginInstallToMarketItem } from './market/apply-install.ts';
import { buildPluginTabs } from './plugin-tabs.ts';
import PluginsView from './plugins-view.tsx';

it('orders the tabs as the organisation wants', () => {
  const idsOf = (options: Parameters<typeof buildPluginTabs>[0]) =>
    buildPluginTabs(options).map(({ id }) => id);
  expect(idsOf({ showEnterprise: true })).toEqual(['builtin', 'enterprise', 'custom']);
  expect(idsOf({ showEnterprise: true, showMarket: false })).toEqual(['enterprise', 'custom']);
  expect(idsOf({ showEnterprise: true, enterpriseFirst: true })[0]).toBe('enterprise');
});

const card: MarketPluginCard = {
  marketPluginId: 'a',
  marketSource: 'server',
  source: 'market',
  folderName: 'kit',
  name: 'Sales kit',
  description: 'Helps with offers',
  version: '2.0.0',
  skillCount: 1,
  commandCount: 1,
  connectorCount: 1,
  installed: true,
  disabled: false,
  installedVersion: '1.0.0',
  hasUpdate: true,
};

it('marks what a new plugin has replaced in its folder as not installed', () => {
  const installed = { marketPluginId: 'b', folderName: 'kit', installedVersion: '3.0.0' };
  const apply = (change: Partial<MarketPluginCard>) =>
    applyPluginInstallToMarketItem({ ...card, ...change }, installed);
  expect(apply({})).toMatchObject({ installed: false, hasUpdate: false });
  expect(apply({ marketPluginId: 'b', folderName: 'other', installed: false })).toMatchObject({
    installed: true,
    folderName: 'kit',
    installedVersion: '3.0.0',
  });
  expect(apply({ marketSource: 'local' })).toMatchObject({ installed: true });
});

it.each([
  ['README.md', 'docs/./guide.md', 'docs/guide.md'],
  ['docs/guide.md', '../README.md', 'README.md'],
  ['README.md', '../secret.md', undefined],
  ['README.md', '/etc/passwd', undefined],
  ['README.md', 'file:///etc/passwd', undefined],
])('a link in %s to %s leads to %s', (document, link, target) => {
  expect(resolveDocumentPath(document, link)).toBe(target);
});

const folderName = 'kit';
const command = { name: 'follow-up', fileName: 'follow-up.md', argumentHint: '[customer]' };
const readme = 'See the [price list](/srv/prices.xlsx).';

const procedures: TestProcedures = {
  'plugins.listInstalledUnified': () => [
    {
      folderName,
      name: 'Sales kit',
      description: 'Helps with offers',
      source: 'user',
      disabled: false,
      skills: [],
      commands: [command],
      connectors: [{ id: 'crm', name: 'Customers', required: true, disabled: false }],
    },
  ],
  'plugins.getPluginDocuments': () => ({
    readme,
    readmeEn: null,
    fileTree: [],
    programs: [{ title: 'Connector “crm”', subject: 'npx customers' }],
  }),
  'plugins.listPluginCommands': () => [
    { ...command, pluginFolderName: folderName, pluginCommandRouteName: 'kit:follow-up' },
  ],
  'plugins.listMarketPaginated': () => ({ plugins: [], totalSize: 0, currentPage: 1, pageSize: 1 }),
  'plugins.listMarketCategories': () => [],
  'marketplace.capabilitySettings': () => ({
    plugin: {
      publicMarketVisible: true,
      personalUploadEnabled: true,
      teamSubmissionEnabled: false,
    },
  }),
  'marketplace.enterpriseBootstrap': () => ({ eligible: false }),
  // oxlint-disable-next-line require-yield -- the connector never changes
  'mcp.servers': function* () {
    yield [
      {
        connectorId: '1',
        name: 'plugin:kit:crm',
        displayName: 'Customers',
        source: 'plugin',
        status: 'needs-setup',
        enabled: true,
        tools: [],
      },
    ];
  },
  'mcp.getMarketServerParameters': () => ({
    parameters: [{ key: 'TOKEN', label: 'Access token', required: true, sensitive: true }],
    filledKeys: [],
  }),
};

beforeEach(() => {
  window.location.hash = '';
});

const page = <PluginsView view={{ type: 'plugins', source: 'installed', id: folderName }} />;

function NewTaskText() {
  const [{ text }] = useDraft(newTaskDraft);
  return <output>{text}</output>;
}

it('starts a task with a command, and shows what a connector runs and which key it needs', async () => {
  const start = vi.fn<(text?: string) => void>();
  onTestFinished(commandRegistry.register(RENDERER_COMMANDS.TASK_NEW, start));
  const save = vi.fn<(input: unknown) => unknown>(() => ({}));
  const withDraft = (
    <>
      {page}
      <NewTaskText />
    </>
  );
  const { user } = await renderScreen(withDraft, {
    ...procedures,
    'mcp.setMarketServerParameters': save as never,
  });
  await user.click(await screen.findByRole('button', { name: /follow-up \[customer\]/ }));
  await screen.findByText('/kit:follow-up', { selector: 'output' });
  await user.click(screen.getByRole('button', { name: 'Use' }));
  expect(start).toHaveBeenLastCalledWith('@[plugin:kit:Sales kit] ');

  await screen.findByText('npx customers');
  await user.click(await screen.findByRole('button', { name: 'Enter keys' }));
  await user.type(await screen.findByLabelText('Access token'), 'secret{Enter}');
  await waitFor(() => expect(save).toHaveBeenCalled());
  expect(save.mock.calls[0]?.[0]).toEqual({
    serverName: 'plugin:kit:crm',
    parameters: { TOKEN: 'secret' },
  });
});

it('asks before it shows a file outside the plugin', async () => {
  const show = vi.fn<() => void>();
  await MarkdownView.preload();
  const { user } = await renderScreen(page, {
    ...procedures,
    'plugins.resolveDocumentLink': () => ({ path: '/srv/prices.xlsx', isOutsidePlugin: true }),
    'plugins.showDocumentLink': show,
  });
  await user.click(await screen.findByText('About'));
  await user.click(await screen.findByRole('button', { name: 'price list' }));
  await screen.findByText('Open a file outside the plugin?');
  expect(show).not.toHaveBeenCalled();
  await user.click(screen.getByRole('button', { name: 'Open' }));
  await waitFor(() => expect(show).toHaveBeenCalledOnce());
});

const fromMarket = {
  folderName,
  name: 'Sales kit',
  description: '',
  source: 'market',
  marketPluginId: 'a',
  disabled: false,
  version: '1.0.0',
  skills: [],
  commands: [],
  connectors: [],
} as const;

it('marks the installed plugins that have an update', async () => {
  await renderScreen(<PluginsView view={{ type: 'plugins', tab: 'custom' }} />, {
    ...procedures,
    'plugins.listInstalledUnified': () => [fromMarket],
    'plugins.getMarketPluginCard': () => ({ ...card, hasUpdate: true }),
  });
  await expect(screen.findByText('Update available')).resolves.toBeDefined();
});

it('shows the new documents of a plugin once it is updated', async () => {
  await MarkdownView.preload();
  let version = '1.0.0';
  const { user } = await renderScreen(page, {
    ...procedures,
    'plugins.listInstalledUnified': () => [{ ...fromMarket, version }],
    'plugins.getMarketPluginCard': () => ({ ...card, hasUpdate: version === '1.0.0' }),
    'plugins.getPluginDocuments': () => ({ readme: `Guide to ${version}`, fileTree: [] }),
    'plugins.installSelectedMarket': () => {
      version = '2.0.0';
      return { success: true, folderName };
    },
  });
  await user.click(await screen.findByText('About'));
  await screen.findByText('Guide to 1.0.0');
  await user.click(await screen.findByRole('button', { name: 'Update' }));
  await expect(screen.findByText('Guide to 2.0.0')).resolves.toBeDefined();
});

it('does not take a list that could not be loaded for an empty one', async () => {
  await renderScreen(<PluginsView view={{ type: 'plugins', tab: 'custom' }} />, {
    ...procedures,
    'plugins.listInstalledUnified': () => Promise.reject(new Error('disk')),
  });
  await screen.findByRole('button', { name: 'Try again' });
  expect(screen.queryByText('No plugins yet')).toBeNull();
});
