import { expect, it } from 'vitest';
import type { ConnectorState, ShownServerConfig } from '#shared/mcp/connector.ts';
import {
  canKeepArguments,
  findFormErrors,
  keepsArguments,
  toCustomServerFormValues,
  toServerConfig,
} from './connector-form.ts';
import { isLocalConnectorUrl } from './local-url.ts';

function connector(config: ShownServerConfig): ConnectorState {
  const name = 'files';
  return {
    connectorId: '1',
    name,
    displayName: name,
    status: 'connected',
    tools: [],
    config,
    source: 'custom',
    enabled: true,
    canAuthenticate: false,
    hasAuthToken: false,
    configurable: true,
    removalPath: 'custom',
    hasParameters: false,
    lastUpdated: 0,
  };
}

const program = connector({
  type: 'stdio',
  command: '/My tools/server',
  hasArguments: true,
  timeout: 5000,
  secretNames: ['TOKEN', 'MODE'],
});

it('leaves alone what an edit does not touch', () => {
  const form = toCustomServerFormValues(program);
  const config = { command: '/My tools/server', timeout: 5000 };
  expect(toServerConfig(form, program)).toEqual({ ...config, env: { TOKEN: null, MODE: null } });

  const anotherPlace = { ...form, commandLine: '/opt/server ' };
  expect(toServerConfig(anotherPlace, program)).not.toHaveProperty('args');
  expect(canKeepArguments(anotherPlace, program)).toBe(true);
  expect(toServerConfig({ ...anotherPlace, keepsArguments: false }, program)).toMatchObject({
    args: [],
  });
  const anotherProgram = { ...form, commandLine: 'other-server' };
  expect([form, anotherPlace, anotherProgram].map((each) => keepsArguments(each, program))).toEqual(
    [true, true, false],
  );
  expect(toServerConfig({ ...anotherProgram, keepsArguments: true }, program)).toMatchObject({
    args: null,
  });

  form.commandLine += ' "/My files"';
  expect(canKeepArguments(form, program)).toBe(false);
  form.envVars = [{ id: 1, key: 'MODE', value: 'fast' }];
  const edited = { ...config, args: ['/My files'], env: { MODE: 'fast' } };
  expect(toServerConfig(form, program)).toEqual(edited);
});

it('keeps an address that may not be shown', () => {
  const web = connector({ type: 'sse', secretNames: ['Authorization'] });
  const form = toCustomServerFormValues(web);
  expect(findFormErrors(form, web)).toEqual({});
  const headers = { Authorization: null };
  expect(toServerConfig(form, web)).toEqual({ type: 'sse', headers });
  expect(findFormErrors(form)).toEqual({ url: 'connectors.form.urlWrong' });
});

it.each(['http', 'sse'] as const)('forgets the protocol of the previous %s address', (type) => {
  const web = connector({ type, url: 'https://example.com/events', secretNames: [] });
  const form = toCustomServerFormValues(web);
  expect(toServerConfig(form, web)).not.toHaveProperty('type', undefined);
  form.url = 'https://example.com/mcp';
  const edit = toServerConfig(form, web);
  // Without the field, the stored type would be kept.
  expect(edit).toHaveProperty('type', undefined);
});

it.each([
  ['http://127.0.0.1:3000/mcp', true],
  ['http://localhost.', true],
  ['http://[fd12::1]/mcp', true],
  ['http://[fe80::1]', true],
  ['http://[::ffff:192.168.1.2]', true],
  ['http://[::ffff:8.8.8.8]', false],
  ['http://172.32.0.1', false],
  ['ftp://localhost', false],
  ['https://mcp.example.com', false],
])('tells whether %s is a local address', (url, isLocal) => {
  expect(isLocalConnectorUrl(url)).toBe(isLocal);
});
