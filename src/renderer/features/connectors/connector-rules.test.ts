import { expect, it } from 'vitest';
import type { ConnectorStatus } from '#shared/mcp/connector.ts';
import { decideLegacyConnectorAccess } from '#shared/mcp/connector-access.ts';
import { toBuiltinConnectorItem } from './builtin/builtin-items.ts';
import { classifyConnectorSubmissionError } from './enterprise/submission-error.ts';
import { PellumImport } from './import/pellum-import.ts';
import { handleCustomServerToggle } from './installed/configuration-action.ts';
import {
  buildInstalledMarketConnectorCard,
  type ConnectorCardItem,
} from './installed/market-connector-cards.ts';
import { findMissingProgram } from '#shared/mcp/missing-program.ts';
import {
  enrichConnectorMarketItem,
  type PresentationDictionary,
  sortConnectorMarketItems,
} from './market/presentation.ts';
import { countInstalledConnectors } from './sub-tabs.ts';

const dictionary: PresentationDictionary = {
  connectors: { notes: { category: 'documents', hiddenInLangs: ['zh'] } },
  categories: [{ id: 'documents', label: 'Documents' }],
  sortOrders: { en: ['notes', 'mail'] },
};
const notes = { id: 'Notes', name: 'Notes', category: 'other', hiddenInLangs: ['ja'] };

it('completes market items, and lets the preferred source decide', () => {
  const enrich = (item: object, prefersApi: boolean) =>
    enrichConnectorMarketItem({ ...notes, ...item }, dictionary, { prefersApi });
  const fromDictionary = { category: 'documents', hiddenInLangs: ['ja', 'zh'] };
  expect(enrich({}, true)).toMatchObject({ ...fromDictionary, categoryLabel: 'Documents' });
  expect(enrich({ marketDataSource: 'api' }, false)).toMatchObject(fromDictionary);
  const own = { category: 'other', hiddenInLangs: ['ja'] };
  expect(enrich({ marketDataSource: 'api' }, true)).toMatchObject(own);
  expect(enrich({ marketDataSource: 'composio' }, false)).toMatchObject(own);
  expect(enrich({ category: '', marketDataSource: 'composio' }, false).category).toBe('tools');
});

it('sorts by the dictionary, after the preferred source', () => {
  const items = ['x', 'mail', 'notes', 'y'].map((id) => ({ id, name: id }));
  const fromApi = { id: 'z', name: 'z', marketDataSource: 'api' as const };
  const sort = (prefersApi: boolean) =>
    sortConnectorMarketItems([...items, fromApi], dictionary, { language: 'en' }, { prefersApi })
      .map(({ id }) => id)
      .join('');
  expect(sort(true)).toBe('znotesmailxy');
  expect(sort(false)).toBe('notesmailxyz');
});

it.each<[ConnectorStatus, boolean, object, string]>([
  ['needs-setup', true, {}, 'openEditForm'],
  ['needs-setup', true, { configurable: false }, ''],
  ['needs-setup', false, {}, 'setEnabled'],
  ['disabled', true, { enabled: false }, 'setEnabled'],
  ['needs-auth', true, {}, 'authenticate'],
  ['needs-auth', true, { authLoopBlocked: true }, 'diagnose'],
  ['failed', true, {}, 'diagnose'],
  ['connected', false, {}, 'setEnabled'],
])('switches a connector that is "%s" to %s', (status, isWanted, facts, expected) => {
  const calls: string[] = [];
  const call = (name: string) => () => void calls.push(name);
  const connector = { status, enabled: true, configurable: true, ...facts };
  handleCustomServerToggle(connector, isWanted, {
    setEnabled: call('setEnabled'),
    authenticate: call('authenticate'),
    diagnose: call('diagnose'),
    openEditForm: call('openEditForm'),
  });
  expect(calls.join()).toBe(expected);
});

it('shows an application that cannot run here without a switch', () => {
  const cards: ConnectorCardItem[] = [];
  const connector = { id: 'a', name: 'A', isPending: false, ready: true, enabled: true };
  const handlers = {
    onOpen: () => {},
    onToggle: () => {},
    removeLabel: 'Remove',
    hasProductIcon: () => false,
  };
  for (const runtimeSupported of [true, false]) {
    const installed = { ...connector, runtimeSupported, actionsDisabled: false };
    buildInstalledMarketConnectorCard(cards, installed, handlers);
  }
  expect(cards.map(({ connected }) => connected)).toEqual([true, false]);
  expect(cards[0]!.presentation.toggle).toMatchObject({ checked: true, disabled: false });
  expect(cards[1]!.open ?? cards[1]!.presentation.toggle).toBeUndefined();
});

it('derives the state of a built-in connector', () => {
  const sources = { translate: String, state: { enabled: true, ready: false, installed: false } };
  expect(toBuiltinConnectorItem('ms365', sources).connectionStatus).toBe('connected');
  const failed = { ...sources, state: { ...sources.state, hasFailed: true } };
  expect(toBuiltinConnectorItem('ms365', failed).description).toBe(
    'connector.builtin.ms365.failed',
  );
});

it('allows restricted accounts only some sources', () => {
  const decide = decideLegacyConnectorAccess;
  expect(decide('torvane_restricted', { source: 'plugin' })).toBe(true);
  expect(decide('restricted', { source: 'plugin' })).toBe(false);
  expect(decide('torvane_restricted', { source: 'market' })).toBe(false);
  expect(decide('unrestricted', { source: 'market' })).toBe(true);
});

it('counts what a search finds', () => {
  const found = { connectorItems: [], marketServers: [], userServers: [], isKpwMatch: true };
  expect(countInstalledConnectors({ installedCount: 9, hasSearch: true, ...found })).toBe(1);
  expect(countInstalledConnectors({ installedCount: 9, hasSearch: false, ...found })).toBe(9);
});

it.each([
  [{ reason: 'submission_in_progress', httpStatus: 422 }, { error: 'submissionInProgress' }],
  [{ httpStatus: 503, message: 'x' }, { error: 'unavailable' }],
  [{ httpStatus: 422, message: ' ' }, { kind: 'generic' }],
  [{ httpStatus: 422, message: 'y'.repeat(300) }, { message: 'y'.repeat(200) }],
  [{ httpStatus: 500, message: 'x' }, { kind: 'generic' }],
])('explains the refused submission %j', (details, expected) => {
  expect(classifyConnectorSubmissionError(details)).toMatchObject(expected);
});

it('imports a connector once, and renews an expired handle', async () => {
  const events: string[] = [];
  const imports = new PellumImport({
    prepareCandidate: (_name, isRefreshed) =>
      Promise.resolve({ handle: isRefreshed ? 'fresh' : 'old' }),
    startImport: ({ handle }) => {
      events.push(handle);
      return handle === 'old'
        ? Promise.reject(new Error('PELLUM_CANDIDATE_EXPIRED'))
        : Promise.resolve();
    },
    refetchConnectors: () => Promise.resolve(events.push('refetch')),
    showFailure: () => events.push('failure'),
    onPendingChanged: (names) => events.push(`[${names.join()}]`),
  });
  await Promise.all([imports.addPellumConnector('mail'), imports.addPellumConnector('mail')]);
  expect(events).toEqual(['[mail]', 'old', 'fresh', 'refetch', '[]']);
});

it.each([
  ['spawn uvx ENOENT', 'uv'],
  ['spawn C:\\tools\\NPX.cmd ENOENT', 'Node.js'],
  ['spawn /opt/diary-server ENOENT', 'diary-server'],
  ["ENOENT: no such file or directory, open 'settings.json'", undefined],
])('says for "%s" that %s is missing', (message, name) => {
  const failure = { occurredAt: '', code: 'process_not_found' as const, message };
  expect(findMissingProgram(failure)?.name).toBe(name);
});
