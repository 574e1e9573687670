import { expect, test, vi } from 'vitest';
import connectorsFile from '#services/local-backend/connector-market/connectors.json' with { type: 'json' };
import {
  toCatalogConnector,
  toHubConnector,
} from '#services/local-backend/connector-market/hub-connector.ts';
import { connectorListSchema } from '#services/local-backend/connector-market/listed-connector.ts';
import { silentLogger as log } from '#shared/logger.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { toInstallRecord } from '../../gateway-providers/hosted/install-config.ts';
import { catalogToServers, normalizeCatalog } from '../catalog/documents.ts';
import { createInstalledEntry } from '../service/install-entry.ts';
import {
  apiConnectorToMarketMcpServers,
  buildCliConfigField,
  isApiKeyHttpConnector,
  parseConnectorAuthConfig,
} from './api-connector.ts';
import { buildMarketApiKeyHeaders, validateMarketApiKeyParameters } from './api-key.ts';
import { renderMarketServerConfig } from './installed-parameters.ts';

const list = connectorListSchema.parse(connectorsFile);
const servers = list.connectors.flatMap(({ server, ...listed }) =>
  'tool' in server ? [] : [{ ...listed, server }],
);

test.each(servers.map((listed) => [listed.key, listed] as const))(
  'the listed connector %s can be installed from both catalogues',
  (key, listed) => {
    const { detail, installConfig } = toHubConnector(listed, { code: listed.category });
    const record = toInstallRecord(installConfig, { name: listed.name });
    const options = { isHubDefinition: true, log };
    const [definition] = apiConnectorToMarketMcpServers(record, 'market', options);
    const entry = createInstalledEntry(definition!);
    const address = 'url' in listed.server ? listed.server.url : listed.server.command;
    expect(entry.url ?? entry.command).toBe(address);
    expect(definition).toMatchObject({ id: key, marketResourceId: detail.id });
    const values = Object.fromEntries(
      (definition!.parameters ?? []).map((parameter) => [parameter.key, 'value']),
    );
    const rendered = renderMarketServerConfig({ ...entry, _parameters: values });
    const { command, args, env, url, headers } = rendered;
    expect(JSON.stringify({ command, args, env, url, headers })).not.toContain('${');

    const catalog = normalizeCatalog({ connectors: [toCatalogConnector(listed)].filter(Boolean) });
    for (const server of catalogToServers(catalog!, log)) {
      expect(createInstalledEntry(server)).toMatchObject({ _builtinId: key });
    }
  },
);

const apiKeyEntry: StoredServerConfig = {
  type: 'http',
  url: 'https://api.example.com/mcp',
  _marketCredentialSchema: JSON.stringify([
    { field_key: 'user', label: 'User', required: true },
    { field_key: 'note', label: 'Note' },
  ]),
  _marketCredentialMapping: [
    {
      header_name: 'Authorization',
      value_template: '{user}:x',
      prefix: 'Basic ',
      encoding: 'base64',
    },
    { header_name: 'X-Note', value_template: '{note}' },
    { header_name: 'X-User', value_template: 'first' },
    { header_name: 'X-User', value_template: '{user}' },
  ],
};

test('API keys become headers, without those that need a missing optional value', () => {
  expect(buildMarketApiKeyHeaders(apiKeyEntry, { user: ' ann ', note: '  ' })).toEqual({
    Authorization: `Basic ${Buffer.from(' ann :x').toString('base64')}`,
    'X-User': ' ann ',
  });
});

test.each([
  ['MCP_MARKET_KEY_REQUIRED', {}, { user: '  ' }],
  ['MCP_MARKET_KEY_REQUIRED', {}, Object.create({ user: 'inherited' })],
  ['MCP_MARKET_KEY_INVALID_VALUE', {}, { user: 'a\r\nX-Admin: 1' }],
  ['MCP_MARKET_KEY_INVALID_VALUE', {}, { user: 7 }],
  ['MCP_MARKET_KEY_INVALID_VALUE', {}, { user: '安' }],
  ['MCP_MARKET_KEY_INVALID_DEFINITION', { url: 'ftp://api.example.com' }, { user: 'ann' }],
  ['MCP_MARKET_KEY_INVALID_DEFINITION', { type: 'sse' }, { user: 'ann' }],
  ['MCP_MARKET_KEY_INVALID_DEFINITION', { _marketCredentialMapping: '[' }, { user: 'ann' }],
])('%s for the entry %j with %j', (code, change, values: Record<string, unknown>) => {
  const entry = { ...apiKeyEntry, ...change } as StoredServerConfig;
  expect(() => buildMarketApiKeyHeaders(entry, values)).toThrow(code);
});

test('a value that fits no header is still a valid value', () => {
  expect(validateMarketApiKeyParameters(apiKeyEntry, { user: '安' })).toEqual({ user: '安' });
});

test('only application connectors add the settings of a loopback sign-in', () => {
  const server = { auth_type: 'oauth', auth_config: '{"oauthClientId":"own","scope":["a",1]}' };
  const oauth = { useLocalCallback: true, oauthClientId: 'loopback', scope: ['a', 'b'] };
  const parse = (kind: string, extra: object) =>
    parseConnectorAuthConfig(server, { connector_kind: kind, extra: { oauth: extra } });
  expect(parse('application', oauth)).toEqual(oauth);
  expect(parse('application', { ...oauth, useLocalCallback: 'true' })).toEqual({
    oauthClientId: 'own',
  });
  expect(parse('mcp', oauth)).toEqual({ oauthClientId: 'own' });
});

test('a command-line bundle belongs to exactly one server', () => {
  const warn = vi.fn<(message: string, data?: unknown) => void>();
  const server = { auth_type: 'key', protocol: 'http', url: 'https://api.example.com' };
  const connector = {
    connector_id: 'c',
    config: { servers: [server] },
    extra: {
      execution_contract: { executionMode: 'managed_http_proxy' },
      cli_bundle: { command: 'tool', artifact: 'a', content_hash: 'h', artifacts: {} },
    },
  };
  expect(buildCliConfigField(connector, { warn })).toMatchObject({ command: 'tool' });
  expect(isApiKeyHttpConnector(connector, server, { warn })).toBe(false);
  expect(isApiKeyHttpConnector({ ...connector, extra: {} }, server, { warn })).toBe(true);
  expect(warn).not.toHaveBeenCalled();
  connector.config.servers.push(server);
  expect(buildCliConfigField(connector, { warn })).toEqual({
    execution_contract: connector.extra.execution_contract,
  });
  expect(warn).toHaveBeenCalledExactlyOnceWith(
    'Connector CLI bundle ignored: cli_bundle requires exactly one server',
    { connectorId: 'c', serverCount: 2 },
  );
});
