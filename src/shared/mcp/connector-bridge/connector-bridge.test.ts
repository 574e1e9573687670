import { expect, it } from 'vitest';
import {
  type BridgeAuthState,
  mapBuiltinConnectorStatesToBridgeItems,
} from './builtin-connectors.ts';
import {
  flattenMcpConfigGroups,
  mapMcpConfigToBridgeItems,
  validateCustomServers,
} from './configured-servers.ts';
import { toCustomMcpConfig } from './custom-config.ts';
import { BRIDGE_LOCALIZED_TEXT_MAX_LANGUAGES, inspectBridgeDisplayText } from './localized-text.ts';
import { mapMarketCatalogToBridgeItems } from './market-items.ts';
import { resolveConnectorOpenIntent } from './open-intent.ts';
import { decideCustomServerSave } from './save-decision.ts';
import {
  toBridgeCliStatusItems,
  toBridgeStatusItems,
  toBuiltinConnectorStatusItems,
} from './status-items.ts';

it('passes on market connectors under a name that can be shown', () => {
  const items = [
    { name: 'No id' },
    { id: 'mail', name: '  ', name_zh: ' 邮件 ', description_zh: ' 收发邮件 ', installed: true },
    {
      id: 'crm',
      name: 'CRM',
      name_zh: 'CRM',
      marketSource: 'enterprise',
      defaultConfig: { url: 'x' },
    },
  ];
  const [mail, crm] = mapMarketCatalogToBridgeItems(items);
  expect(mail).toMatchObject({
    serverId: 'mail',
    marketSource: 'market',
    displayName: 'mail',
    displayNameZh: '邮件',
    description: '收发邮件',
    installed: true,
  });
  expect(crm).toMatchObject({ marketSource: 'enterprise', transport: 'http', installed: false });
  expect(crm).not.toHaveProperty('displayNameZh');
  expect(mapMarketCatalogToBridgeItems(items, 'enterprise')).toEqual([crm]);
});

it('reports unknown and malformed states without failing', () => {
  const states = [
    { name: 'a', status: 'exploded', tools: ['t'], error: '', hasAuthToken: 'yes', lastUpdated: 5 },
    { name: '', status: 'connected' },
    { name: 'b', status: 'ready', isBuiltin: true, authLoopBlocked: false },
  ];
  const [a, b] = toBridgeStatusItems(states, []);
  expect(a).toEqual({
    serverName: 'a',
    status: 'failed',
    tools: ['t'],
    isBuiltin: false,
    lastUpdated: 5,
  });
  expect(b).toEqual({
    serverName: 'b',
    status: 'ready',
    isBuiltin: true,
    authLoopBlocked: false,
    lastUpdated: 0,
  });
  expect(toBridgeStatusItems(states, ['b'])).toEqual([b]);
  expect(toBridgeCliStatusItems([{ serverName: 'c', skillCount: 2 }, { status: 'ready' }])).toEqual(
    [{ serverName: 'c', status: 'not-configured', command: '', skillCount: 2 }],
  );
});

it.each<[BridgeAuthState | undefined, boolean, string]>([
  ['authenticated', false, 'connected'],
  ['expired', false, 'needs-auth'],
  ['unauthenticated', true, 'needs-auth'],
  ['none', true, 'connected'],
  [undefined, false, 'needs-setup'],
])(
  'shows a built-in connector with the sign-in "%s", enabled %s, as %s',
  (authState, enabled, status) => {
    const items = mapBuiltinConnectorStatesToBridgeItems([
      { id: 'ms365', enabled, authState },
      { id: 'unknown', enabled: true },
    ]);
    expect(toBuiltinConnectorStatusItems(items, 7)).toMatchObject([
      { serverName: 'ms365', status, hasAuthToken: authState === 'authenticated', lastUpdated: 7 },
    ]);
    expect(toBuiltinConnectorStatusItems([{ ...items[0]!, source: 'custom' }])).toEqual([]);
  },
);

it('stores only the fields of a form that it knows', () => {
  const form = {
    url: 'https://crm.example/mcp',
    displayName: ' CRM ',
    description: { fr: 'Ventes' },
    installSource: ' crm-page ',
    iconUrl: ' ',
    _source: 'market',
  };
  expect(toCustomMcpConfig(form)).toEqual({
    url: 'https://crm.example/mcp',
    _installSource: 'crm-page',
    _displayNameI18n: { en: 'CRM' },
    _displayName: 'CRM',
    _displayName_zh: 'CRM',
    _displayDescriptionI18n: { fr: 'Ventes' },
    _displayDescription: 'Ventes',
    _displayDescription_zh: 'Ventes',
  });
});

const tooManyLanguages = Object.fromEntries(
  Array.from({ length: BRIDGE_LOCALIZED_TEXT_MAX_LANGUAGES + 1 }, (_, index) => [`l${index}`, 'x']),
);

it.each([
  ['CRM', null],
  [{ en: 'CRM', zh: '客户' }, null],
  ['toolong', 'must be a non-empty string of at most 5 characters'],
  [['CRM'], expect.stringContaining('mapping language code to text, e.g. { "en"')],
  [{}, 'must not be an empty object'],
  [tooManyLanguages, expect.stringMatching(/^must have at most \d+ language keys$/)],
  [{ ' ': 'CRM' }, 'must not have an empty language key'],
  [{ en: '' }, 'must map every language to a non-empty string of at most 5 characters'],
])('checks the display text %j', (text, problem) => {
  expect(inspectBridgeDisplayText(text, 5)).toEqual(problem);
});

it.each([
  [undefined, false, { action: 'create' }],
  [{ _source: 'market' }, true, { action: 'reject', error: 'CONNECTOR_NOT_CONFIGURABLE' }],
  [{ _source: 'enterprise' }, false, { action: 'replace' }],
  [{}, false, { action: 'reject', error: 'NAME_CONFLICT' }],
  [{ _installSource: 'page ' }, true, { action: 'replace' }],
  [{ _installSource: 'other' }, true, { action: 'reject', error: 'NAME_CONFLICT' }],
])('saving over %j with overwriteExisting %s', (existing, overwriteExisting, decision) => {
  const form = { installSource: ' page' };
  expect(decideCustomServerSave(form, existing, { overwriteExisting })).toEqual(decision);
});

it.each([
  [
    { connectorId: ' ms365 ', serverName: 'mail', triggerAuth: true },
    { connectorDetailId: 'ms365', triggerAuth: true },
  ],
  [{ connectorId: 'mail' }, 'CONNECTOR_NOT_FOUND'],
  [
    { connectorId: ' ', serverName: 'mail', triggerAuth: 'yes' },
    { mcpServerName: 'mail', triggerAuth: false },
  ],
  [{}, 'INVALID_PARAMS'],
])('opens the settings for %j', (params, expected) => {
  const result = resolveConnectorOpenIntent(params);
  expect(result.ok ? result.intent : result.error).toEqual(expected);
});

it('finds the first problem of each connector that a page wants to save', () => {
  const servers = {
    crm: { url: 'https://crm.example/mcp', displayName: 'CRM', headers: { 'X-Team': 'sales' } },
    both: { url: 'https://crm.example/mcp', command: 'crm' },
    none: { displayName: 'None' },
    named: { command: 'crm', displayName: {} },
    local: { url: 'file:///etc/passwd' },
    text: 'crm',
  };
  const { valid, errors } = validateCustomServers({ servers });
  expect(valid).toBe(false);
  expect(errors).toEqual([
    { serverName: 'both', error: 'command and url exclude each other' },
    { serverName: 'none', error: 'command or url is required' },
    { serverName: 'named', error: 'displayName must not be an empty object' },
    { serverName: 'local', error: expect.stringContaining('config is invalid') },
    { serverName: 'text', error: 'config must be an object' },
  ]);
  expect(validateCustomServers({ servers: { crm: servers.crm } }).valid).toBe(true);
});

it('lists the connectors of all groups', () => {
  const entry = { type: 'http', url: 'https://crm.example/mcp', enabled: true } as const;
  const mcpServers = flattenMcpConfigGroups({
    custom: { mine: { ...entry, secretNames: [], _installSource: 'page' } },
    market: { crm: { ...entry, secretNames: [], _source: 'market', _displayName: 'CRM' } },
  });
  expect(mapMcpConfigToBridgeItems({ mcpServers })).toMatchObject([
    { serverName: 'mine', displayName: 'mine', source: 'custom', installSource: 'page' },
    { serverName: 'crm', displayName: 'CRM', source: 'market', transport: 'http' },
  ]);
});
