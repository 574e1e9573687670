import { expect, it } from 'vitest';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { prepareMarketApiKeyParameters } from './market-api-key.ts';
import { resolveServerProvenance } from './provenance.ts';
import { mergeServerConfigPreservingInternal } from './server-merge.ts';

const url = 'https://crm.example/mcp';

const unmanaged = { inConfigGroup: true, configurable: true, removalPath: 'custom' };

it.each<[string, StoredServerConfig | undefined, object]>([
  ['mine', { url }, unmanaged],
  ['crm', { url }, { inConfigGroup: false, configurable: false, removalPath: null }],
  ['gone', undefined, { inConfigGroup: false, configurable: false, removalPath: null }],
  ['crm', { url, _source: 'market' }, { inConfigGroup: false, removalPath: 'market' }],
  ['org', { url, _source: 'enterprise' }, { inConfigGroup: true, configurable: false }],
  [
    'org',
    { url, _source: 'enterprise', _enterpriseSource: 'market' },
    { inConfigGroup: true, configurable: true, removalPath: null },
  ],
])('knows who manages "%s" with %j', (name, entry, expected) => {
  expect(resolveServerProvenance(name, entry, (known) => known === 'crm')).toMatchObject(expected);
});

it('an edit changes neither what the application manages nor what it leaves out', () => {
  const stored: StoredServerConfig = { url, _installSource: 'page', _displayName: 'CRM' };
  const merge = (incoming: StoredServerConfig, before = stored) =>
    mergeServerConfigPreservingInternal(before, incoming);
  expect(merge({ url, timeout: 5, _installSource: 'other' })).toEqual({ ...stored, timeout: 5 });
  expect(merge({ url, _installSource: 'tamblo-pellum' }, { url })).toEqual({ url });
});

it('keeps, merges, replaces and clears the keys of a market connector', () => {
  const entry: StoredServerConfig = {
    type: 'http',
    url,
    _marketCredentialSchema: [
      { field_key: 'KEY', label: 'Key', required: true },
      { field_key: 'TEAM', label: 'Team' },
    ],
    _marketCredentialMapping: [{ header_name: 'X-Key', value_template: '{KEY}{TEAM}' }],
    _parameters: { KEY: 'k', TEAM: 't' },
  };
  const edits = { TEAM: 'new' };
  expect(prepareMarketApiKeyParameters(entry, edits, 'keep')).toEqual({ KEY: 'k', TEAM: 't' });
  expect(prepareMarketApiKeyParameters(entry, edits)).toEqual({ KEY: 'k', TEAM: 'new' });
  expect(prepareMarketApiKeyParameters(entry, edits, 'clear')).toEqual({});
  expect(() => prepareMarketApiKeyParameters(entry, edits, 'replace')).toThrow('KEY_REQUIRED');
});
