import { expect, test } from 'vitest';
import { createTestCapabilities } from '#main/lib/capabilities/test/capabilities.ts';
import { microsoft365SubConnectors } from '#shared/app-connectors/microsoft-365-tools.ts';
import { silentLogger as log } from '#shared/logger.ts';
import type { ComputerUseStatus } from '#shared/mcp/computer-use.ts';
import { isMs365SubConnectorVisible } from '../../../microsoft-365/microsoft-connector.ts';
import { AccountConnectorCapability } from './account-capability.ts';
import { AppleCapability } from './apple-capability.ts';
import { BrowserCapability } from './browser-capability.ts';
import { ComputerUseCapability } from './computer-use-capability.ts';
import { enrichConnectorQueryData } from './query-data.ts';

const root = 'nuvikwork.settings.connector.builtin';

function createMicrosoft() {
  const state = { enabled: true, isConnected: false, hasClient: true, parts: { ms_teams: true } };
  const changes: string[] = [];
  const change = async (name: string): Promise<void> => void changes.push(name);
  const capability = new AccountConnectorCapability({
    id: 'ms365',
    label: 'Microsoft 365',
    shortLabel: 'MS365',
    title: 'devizovev-connector.connectors.ms365.title',
    description: 'devizovev-connector.connectors.ms365.desc',
    partDescription: 'devizovev-connector.connectors.ms365.part.desc',
    subConnectors: microsoft365SubConnectors,
    connector: () => ({
      getStatus: () => ({
        enabled: state.enabled,
        authState: state.isConnected ? 'connected' : 'disconnected',
        isSigningIn: false,
        hasClient: state.hasClient,
        serverState: 'ready',
        orgMode: false,
        subConnectors: Object.entries(state.parts).map(([id, enabled]) => ({ id, enabled })),
      }),
      isSubConnectorVisible: (id) => isMs365SubConnectorVisible(id, false),
      enableConnector: () => change('enable'),
      disableConnector: () => change('disable'),
      disconnectAccount: () => change('disconnect'),
      enableSubConnector: (id) => change(`enable ${id}`),
      disableSubConnector: (id) => void changes.push(`disable ${id}`),
      // The user never finishes.
      connectAccount: (onPageOpened) => {
        onPageOpened?.('https://login.invalid/');
        return new Promise(() => {});
      },
    }),
    log,
  });
  const connector = createTestCapabilities((context) => capability.register(context));
  return { state, changes, ...connector };
}

test('an agent connects an account, but switches nothing off without consent', async () => {
  const { call, user, changes, state } = createMicrosoft();
  expect(await call(`${root}.ms365`, 'connect')).toMatchObject({
    success: true,
    data: { authUrl: 'https://login.invalid/' },
  });
  user.refuse();
  for (const action of ['disable', 'disconnect']) {
    expect(await call(`${root}.ms365`, action)).toMatchObject({ success: false });
  }
  expect(changes).toEqual([]);
  user.agree();
  expect(await call(`${root}.ms365`, 'disable')).toMatchObject({
    message: 'Microsoft 365 connector disabled',
  });
  expect(changes).toEqual(['disable']);
  state.isConnected = true;
  expect(await call(`${root}.ms365`, 'connect')).toMatchObject({
    message: 'Microsoft 365 account already connected',
  });
});

test("an organisation's part can be switched off by anybody, but not switched on", async () => {
  const { call, changes } = createMicrosoft();
  for (const action of ['query', 'enable']) {
    expect(await call(`${root}.ms365.ms_teams`, action)).toEqual({
      success: false,
      error: 'MS365 sub-connector requires enterprise mode: ms_teams',
    });
  }
  expect(await call(`${root}.ms365.ms_teams`, 'disable')).toMatchObject({ success: true });
  expect(await call(`${root}.ms365.constructor`, 'disable')).toMatchObject({
    error: expect.stringMatching(
      /^Unknown MS365 sub-connector: constructor\. Available: ms_mail, /,
    ),
  });
  expect(await call(`${root}.ms365.ms_mail`, 'query')).toMatchObject({
    data: { name: 'ms_mail', enabled: false, tools: expect.arrayContaining(['ms_mail_search']) },
  });
  expect(changes).toEqual(['disable ms_teams']);
});

test('an agent cannot give itself the screen or, through the system agent, the browser', async () => {
  const status: ComputerUseStatus = {
    isSupported: true,
    platform: 'win32',
    enabled: false,
    registered: false,
    runtimeReady: true,
    windowsInstallState: 'installing',
  };
  const changes: string[] = [];
  const change = (name: string) => async (): Promise<void> => void changes.push(name);
  const { call } = createTestCapabilities((context) => {
    new ComputerUseCapability({
      connector: () => ({
        getComputerUseConnectorStatus: async () => status,
        disableComputerUseConnector: change('computer'),
      }),
      log,
    }).register(context);
    new BrowserCapability({
      connector: () => Promise.reject(new Error('The relay must not start')),
      getActiveAgent: () => ({ disableBrowserAgentConnector: change('agent') }),
      log,
    }).register(context);
  });
  for (const name of ['computer_use', 'browser']) {
    expect(await call(`${root}.${name}`, 'enable')).toMatchObject({ success: false });
  }
  expect(changes).toEqual([]);
  expect(await call(`${root}.browser`, 'disable')).toMatchObject({ success: true });
  expect(await call(`${root}.computer_use`, 'disable')).toMatchObject({
    data: { installed: false, status: 'disabled', agentControl: { canEnable: false } },
  });
  expect(changes).toEqual(['agent', 'computer']);
});

test('Apple connectors are found by id, and a missing permission is reported', async () => {
  let isMacOS = true;
  const connector = { id: 'mail', appName: 'Mail', enabled: false, registered: false } as const;
  const { call } = createTestCapabilities((context) =>
    new AppleCapability({
      connectors: async () => ({
        getAppleConnectorsStatus: async () => ({ isMacOS, connectors: [connector] }),
        enableAppleConnector: () => Promise.reject(new Error('Permission denied: Mail')),
        disableAppleConnector: async () => {},
      }),
      log,
    }).register(context),
  );
  expect(await call(`${root}.apple.mail`, 'query')).toMatchObject({ data: { name: 'Mail' } });
  expect(await call(`${root}.apple.mail`, 'enable')).toMatchObject({
    error: 'Permission denied: Mail',
  });
  expect(await call(`${root}.apple.music`, 'query')).toMatchObject({
    error: 'Apple connector not found: music. Available: mail',
  });
  expect(await call(`${root}.apple.music`, 'disable')).toMatchObject({
    error: 'Unknown Apple connector: music',
  });
  isMacOS = false;
  expect(await call(`${root}.apple`, 'query')).toMatchObject({
    error: 'Apple Connectors are only available on macOS',
  });
});

test('connector records without a name get one, at any depth', () => {
  const data = {
    list: [{ id: 'a' }, { id: 'b', name: 'B' }],
    browser: { extensionConnected: true },
  };
  const named = enrichConnectorQueryData(data, (id) => (id === 'a' ? 'App' : undefined));
  expect(named).toEqual({
    list: [
      { id: 'a', name: 'App' },
      { id: 'b', name: 'B' },
    ],
    browser: { extensionConnected: true, name: 'browser' },
  });
});
