import { expect, it, vi } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import type { MarketServer } from '#shared/mcp/market.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { KIBUY_MCP_SERVER_NAME, kibuyRules } from '../../gateway-providers/kibuy/connector.ts';
import type { ManagedCli } from '../extensions.ts';
import { CliCommitSteps } from './cli-commit.ts';
import type { CliConnectorState, CliServerConfig } from './cli-config.ts';
import { mergeKibuyCliInstallation } from './kibuy-installation.ts';

const config: CliServerConfig = {
  serverName: KIBUY_MCP_SERVER_NAME,
  executionMode: 'managed_mcp_proxy',
  command: 'kibuy',
  sourceIdentity: 'kibuy',
  allowedTargetOrigins: ['https://open.example'],
  allowedTargetPathPrefixes: ['/open/api/v1/mcp/endpoint'],
};
const superseded = 'Connector changed while enabling; retry the operation';

function createSteps() {
  let state: CliConnectorState | undefined;
  let organization = 'org';
  const managedCli = {
    getCliState: () => state,
    prepareCliOnEnable: vi.fn<ManagedCli['prepareCliOnEnable']>(
      async () => void (state = { status: 'ready', config }),
    ),
    teardownCliOnDisable: vi.fn<ManagedCli['teardownCliOnDisable']>(async () => {}),
    prepareHttpCliDefinition: async () => ({ config: {}, isCurrent: () => true }),
    prepareKibuyCliDefinition: vi.fn<ManagedCli['prepareKibuyCliDefinition']>(async () => ({
      config,
      isCurrent: () => true,
    })),
  };
  const steps = new CliCommitSteps({
    managedCli: () => managedCli as Partial<ManagedCli> as ManagedCli,
    parseCliConfig: () => structuredClone(config),
    getAuthSession: () => 'session',
    getCurrentOrgId: () => organization,
    appModeId: () => 'standard',
    log,
  });
  return { steps, managedCli, moveTo: (next: string) => (organization = next) };
}

it('installs the tool of a connector that was switched on, once and only while it stays so', async () => {
  const { steps, managedCli } = createSteps();
  await steps.activateCommittedHttpCli('crm', {}, () => true);
  await steps.activateCommittedHttpCli('crm', {}, () => true);
  expect(managedCli.prepareCliOnEnable).toHaveBeenCalledOnce();
  await expect(steps.activateCommittedHttpCli('crm', {}, () => false)).rejects.toThrow(superseded);
  let checks = 0;
  const isCommittedAtFirst = () => ++checks === 1;
  await expect(steps.activateCommittedHttpCli('crm', {}, isCommittedAtFirst)).rejects.toThrow(
    superseded,
  );
});

it('the merchant connector stays on when only its tool fails', async () => {
  const { steps, managedCli, moveTo } = createSteps();
  const prepare = (entry: StoredServerConfig, isCommitted = () => true) =>
    steps.prepareCommittedKibuyCli('kibuy', entry, isCommitted, steps.captureKibuyCliContext());
  await prepare({});
  expect(managedCli.teardownCliOnDisable).toHaveBeenCalledWith('kibuy', {
    preserveMcpAuthorization: true,
  });
  await prepare({ cli: {} });
  expect(managedCli.prepareCliOnEnable).toHaveBeenCalledOnce();

  managedCli.prepareKibuyCliDefinition.mockImplementation(async () => {
    moveTo('other');
    return { config, isCurrent: () => true };
  });
  await prepare({ cli: {} });
  expect(managedCli.prepareCliOnEnable).toHaveBeenCalledOnce();
  await expect(prepare({ cli: {} }, () => false)).rejects.toThrow(superseded);
});

it('updates the merchant connector only to a definition that signs in in the same way', () => {
  const entry: StoredServerConfig = {
    url: `https://gateway.example/connectors/${KIBUY_MCP_SERVER_NAME}/mcp`,
    authType: 'gateway-oauth',
    gatewayProfile: 'acg',
    gatewayAdapterHandler: 'kibuy_open_platform_v1',
    gatewayAuth: { clientId: 'client' },
  };
  const installed: StoredServerConfig = {
    ...entry,
    cli: {},
    _source: 'market',
    _builtinId: KIBUY_MCP_SERVER_NAME,
    _marketId: 'm1',
  };
  const merge = (published: StoredServerConfig, change: Partial<MarketServer> = {}) =>
    mergeKibuyCliInstallation(
      KIBUY_MCP_SERVER_NAME,
      installed,
      {
        id: KIBUY_MCP_SERVER_NAME,
        name: 'Kibuy',
        defaultConfig: published,
        defaultEnabled: false,
        marketId: 'm1',
        marketItemId: 'i1',
        marketSource: 'market',
        marketDataSource: 'api',
        ...change,
      },
      { kibuy: kibuyRules, parseCliConfig: (_name, { cli }) => (cli ? config : null) },
    );
  const cli = { command: 'kibuy', version: 2 };
  expect(merge({ ...entry, cli })).toEqual({ ...installed, cli, _marketDefinitionSource: 'api' });
  expect(merge(entry)).not.toHaveProperty('cli');
  expect(merge({ ...entry, gatewayAuth: { clientId: 'other' } })).toBeUndefined();
  expect(merge(entry, { marketId: 'm2' })).toBeUndefined();
});
