import { expect, test, vi } from 'vitest';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { hubListPath } from '#shared/skill-hub/paths.ts';
import type { CatalogConnector } from '#shared/skill-hub/static-catalog.ts';
import { startTestMarkets } from '../test/markets.ts';
import { CompanionSkills, type ConnectorSkillInstaller } from './companion-skills.ts';
import { PresetConnectors } from './preset-connectors.ts';

const path = hubListPath('connector');
const card = { id: 'r1', server_key: 'notes', connector_kind: 'mcp' };

test('a source that repeats a page or contradicts itself fails the listing', async () => {
  const { markets, backend, asUser } = await startTestMarkets(await startTestBackend());
  const arrange = (...pages: { page: number; items: object[] }[]) =>
    backend.faultInjector.arrange(
      pages.map(({ page, items }) => ({
        path,
        body: { items, pagination: { page, max_page: 2 } },
      })),
    );
  const list = (industryCode?: string) =>
    asUser(() => markets.lists.listServerConnectorMarket({}, industryCode));
  arrange({ page: 1, items: [card] }, { page: 1, items: [card] });
  await expect(list()).rejects.toThrow('Connector market pagination did not advance');
  arrange({ page: 1, items: [card] }, { page: 2, items: [{ ...card, id: 'r2' }] });
  await expect(list('ecommerce')).rejects.toThrow('MCP_MARKET_RESOURCE_CONFLICT');
  arrange({ page: 1, items: [card] }, { page: 2, items: [{ ...card, id: 'r2' }] });
  const { servers } = await list();
  expect(servers).toMatchObject([{ id: 'notes', marketResourceId: 'r1', installed: false }]);
});

test('a preset connector is found under any of its market ids', async () => {
  const { markets, backend, asUser } = await startTestMarkets(await startTestBackend());
  const { connectorMarketService, access } = markets;
  const preset = {
    serverName: 'notion',
    marketIds: ['retired', 'connector.notion'],
    platforms: ['linux'],
  };
  const read = (platform: string) => {
    const deps = {
      presets: () => [preset],
      connectorMarketService,
      access,
      appModeId: () => 'standard',
    };
    const presets = new PresetConnectors({ ...deps, platform });
    return asUser(() => presets.readPresetConnectorConfig('notion', () => {}));
  };
  expect(await read('linux')).toEqual({ authType: 'oauth' });
  expect(await read('darwin')).toBeUndefined();
  const release = backend.faultInjector.hold({ path });
  const reading = read('linux');
  await expect.poll(() => backend.faultInjector.received.length).toBeGreaterThan(1);
  connectorMarketService.reset();
  release();
  await expect(reading).rejects.toThrow('MCP_MARKET_REGISTRY_CHANGED');
});

test('companion skills never fail their connector', async () => {
  const items = [
    { id: 'a', type: 'skill', required: true },
    { id: 'b', type: 'skill' },
    { id: 'c', type: 'mcp' },
  ];
  const connector = { id: 'market', name: 'Notes', items } as CatalogConnector;
  const install = vi.fn<ConnectorSkillInstaller['installConnectorBundledSkills']>(async () => ({
    installed: [],
    skipped: [],
    warnings: [],
  }));
  const installer: ConnectorSkillInstaller = {
    installConnectorBundledSkills: install,
    uninstallConnectorBundledSkills: async () => {
      throw new Error('locked');
    },
    formatSkillOperationError: (message) => `Sorry: ${message}`,
  };
  const create = (skills?: ConnectorSkillInstaller) =>
    new CompanionSkills({
      skills: () => skills,
      getMarketConnectorByServerIdSync: () => connector,
      log,
    });
  const definition = { marketId: 'market' };
  const skills = create(installer);
  const installWith = async (options: object) => {
    await skills.installBundledSkillsForMarketServer('notes', definition, options);
    return install.mock.lastCall![0].items.map(({ id }) => id);
  };
  expect(await installWith({})).toEqual(['a', 'b']);
  expect(await installWith({ allowReplacement: false })).toEqual(['a']);
  expect(await installWith({ allowReplacement: false, skipConnectorLookup: true })).toEqual([]);
  const none = await create().installBundledSkillsForMarketServer('notes', definition);
  expect(none).toEqual({ installed: [], skipped: [], warnings: [] });

  const warnings = [{ skillId: 'connector-bundled-skills', message: 'Sorry: locked' }];
  expect(await skills.uninstallBundledSkillsForMarketServer('notes', {})).toMatchObject({
    warnings,
  });
  install.mockRejectedValue(new Error('locked'));
  expect(await skills.installBundledSkillsForMarketServer('notes', definition)).toMatchObject({
    warnings,
  });
  const assertCurrent = () => {
    throw new Error('IDENTITY_SCOPE_STALE');
  };
  await expect(
    skills.installBundledSkillsForMarketServer('notes', definition, { assertCurrent }),
  ).rejects.toThrow('IDENTITY_SCOPE_STALE');
});
