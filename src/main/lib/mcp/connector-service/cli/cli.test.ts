import { expect, it, onTestFinished } from 'vitest';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { openTestDatabase } from '#test/database.ts';
import { followTestIdentity, testIdentityScope } from '#test/identity.ts';
import { createConnectorAccessPolicySnapshot } from '../../access/access-policy.ts';
import { openStore } from '../../test/store.ts';
import type { ManagedCli } from '../extensions.ts';
import type { CliServerConfig } from './cli-config.ts';
import { getCliExecutionMode } from './execution-mode.ts';
import { cliHttpLimits, isTargetUrlAllowed, parseHttpPolicy } from './http-policy.ts';
import { CliIdentityBindings } from './identity-binding.ts';
import {
  getInstalledApiMarketDefinition,
  installedConnectorEcosystemId,
} from './installed-market.ts';

const http = 'managed_http_proxy';
const mcp = 'managed_mcp_proxy';

it.each([
  [{}, mcp],
  [{ gatewayProtocol: 'mcp' }, mcp],
  [{ gatewayProtocol: 'mcp', gatewayHttpConfig: {} }, null],
  [{ gatewayProtocol: 'ftp' }, null],
  [{ cli: { executionContract: { executionMode: http, execution_mode: mcp } } }, null],
  [{ cli: { executionContract: { executionMode: mcp, execution_mode: mcp } } }, mcp],
  [{ cli: { execution_contract: { execution_mode: http } }, gatewayProtocol: 'http' }, http],
  [{ cli: { execution_contract: { execution_mode: http } }, gatewayProtocol: 'mcp' }, null],
  [
    {
      cli: { execution_contract: { execution_mode: http } },
      gatewayAdapterHandler: 'http_provider_token_v1',
    },
    http,
  ],
  [{ cli: { executionContract: { executionMode: 'other' } } }, null],
])('the execution mode of %j is %s', (entry, mode) => {
  expect(getCliExecutionMode(entry)).toBe(mode);
});

const policy = {
  allowed_methods: ['GET', 'GET'],
  credential_mode: 'provider_token_bearer',
  ...cliHttpLimits,
};

it('limits the requests of a command-line tool', () => {
  const url = 'https://api.example/v1';
  expect(parseHttpPolicy(policy, url)?.allowedMethods).toEqual(['GET']);
  expect(parseHttpPolicy(undefined, url)?.allowedMethods).toEqual(['GET', 'POST']);
  const invalid = [
    { allowed_methods: [] },
    { allowed_methods: ['PUT'] },
    { allowed_methods: ['GET', 'POST', 'GET'] },
    { timeout_ms: 0 },
    { timeout_ms: cliHttpLimits.timeout_ms + 1 },
    { max_request_bytes: 1.5 },
    { credential_mode: 'none' },
  ];
  for (const change of invalid) expect(parseHttpPolicy({ ...policy, ...change }, url)).toBeNull();
});

it.each([
  'http://api.example/',
  'https://api.example/a%2Fb',
  'https://api.example/a/../b',
  'https://api.example/ ',
  'https://api.example/?q=1',
  'https://user@api.example/',
  'https://api.example/%zz',
  'https://api.example/#top',
])('refuses the upstream address "%s"', (address) => {
  expect(parseHttpPolicy(policy, address)).toBeNull();
});

it('forwards calls only to the published targets', () => {
  const tool = {
    allowedTargetOrigins: ['https://api.example'],
    allowedTargetPathPrefixes: ['/v1'],
  };
  const httpPolicy = parseHttpPolicy(policy, 'https://api.example/v1')!;
  const allows = (executionMode: string, address: string) =>
    isTargetUrlAllowed({ ...tool, executionMode, httpPolicy }, address);
  expect(allows(http, 'https://api.example/v1/items')).toBe(true);
  expect(allows(http, 'https://api.example/v10')).toBe(false);
  expect(allows(mcp, 'https://api.example/v10')).toBe(true);
  expect(allows(mcp, 'https://other.example/v1')).toBe(false);
  expect(allows(mcp, 'http://api.example/v1')).toBe(false);
});

it('knows the market definition and the ecosystem id of an installed connector', () => {
  const entry: StoredServerConfig = {
    url: 'https://crm.example/mcp',
    _source: 'market',
    _builtinId: 'crm',
    _marketId: 'm1',
    _marketDefinitionSource: 'api',
    _marketParameterDefinitions: [{ key: 'KEY' }],
  };
  const definition = getInstalledApiMarketDefinition('crm', entry);
  expect(definition).toMatchObject({ id: 'crm', marketId: 'm1', parameters: [{ key: 'KEY' }] });
  expect(definition?.defaultConfig).not.toHaveProperty('_marketParameterDefinitions');
  expect(getInstalledApiMarketDefinition('other', entry)).toBeUndefined();

  const lookup = { getCurrentOrgId: () => 'org', appModeId: () => 'standard' };
  const withId = { ...entry, _marketResourceId: 'r1' };
  expect(installedConnectorEcosystemId('crm', withId, lookup)).toBe('r1');
  expect(installedConnectorEcosystemId('renamed', withId, lookup)).toBeUndefined();
  const enterprise = { ...withId, _source: 'enterprise', _enterpriseSource: 'market' } as const;
  const own = { ...enterprise, _enterpriseOrganizationId: 'org' };
  expect(installedConnectorEcosystemId('crm', own, lookup)).toBe('r1');
  const foreign = { ...enterprise, _enterpriseOrganizationId: 'other' };
  expect(installedConnectorEcosystemId('crm', foreign, lookup)).toBeUndefined();
});

it('a command-line tool serves only the revision of the connector that it was installed for', () => {
  openTestDatabase();
  const ann = testIdentityScope('ann');
  const bob = testIdentityScope('bob');
  let activeScope = ann;
  onTestFinished(followTestIdentity(() => activeScope));
  const { store } = openStore();
  const config: CliServerConfig = {
    serverName: 'crm',
    executionMode: mcp,
    command: 'crm',
    sourceIdentity: 'crm',
    allowedTargetOrigins: [],
    allowedTargetPathPrefixes: [],
  };
  const managedCli = { buildInstanceConfig: () => config } as Partial<ManagedCli> as ManagedCli;
  const bindings = new CliIdentityBindings({
    store,
    accessPolicy: () => createConnectorAccessPolicySnapshot({ mode: 'unrestricted' }),
    extensions: () => ({ managedCli }),
    getPolicyIdentity: () => null,
    getCurrentOrgId: () => undefined,
    appModeId: () => 'standard',
  });
  store.createCustom(ann, 'crm', { url: 'https://crm.example/mcp', enabled: false });

  expect(bindings.captureCliEnablePreparation(ann, 'crm', config).prepareOnly).toBe(true);
  expect(() => bindings.captureCliIdentityBinding(ann, 'crm')).toThrow('REVISION_STALE');
  store.mutateSync(ann, ({ connectors }) => void (connectors[0]!.enabled = true));
  const other = { ...config, command: 'other' };
  expect(() => bindings.captureCliIdentityBinding(ann, 'crm', other)).toThrow('CONFIG_MISMATCH');
  const binding = bindings.captureCliIdentityBinding(ann, 'crm', config);

  bindings.currentStates(ann).set('crm', { status: 'ready', config, binding });
  const exclusions = () => bindings.getIdentityCliToolExclusions(ann, store.list(ann));
  expect([...exclusions()]).toEqual(['crm']);
  store.mutateSync(ann, ({ connectors }) => void (connectors[0]!.config.timeout = 5));
  expect([...exclusions()]).toEqual([]);
  expect(bindings.currentStates(ann).size).toBe(0);

  activeScope = bob;
  expect(() => bindings.currentStates(ann)).toThrow('IDENTITY_SCOPE_STALE');
  expect(bindings.currentStates(bob).size).toBe(0);
});
