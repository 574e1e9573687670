import { expect, it } from 'vitest';
import type { ConnectorState, ShownServerConfig } from '#shared/mcp/connector.ts';
import { findFormErrors, toConnectorForm, toServerConfig } from './connector-form.ts';

function connector(config: ShownServerConfig): ConnectorState {
  const name = 'files';
  return { connectorId: '1', name, displayName: name, status: 'connected', tools: [], config };
}

const program = connector({
  type: 'stdio',
  command: '/My tools/server',
  timeout: 5000,
  secretNames: ['TOKEN', 'MODE'],
});

it('leaves alone what an edit does not touch', () => {
  const form = toConnectorForm(program);
  const config = { command: '/My tools/server', timeout: 5000 };
  expect(toServerConfig(form, program)).toEqual({ ...config, env: { TOKEN: null, MODE: null } });

  form.commandLine += ' "/My files"';
  form.secrets.program = [{ id: 1, name: 'MODE', value: 'fast' }];
  const edited = { ...config, args: ['/My files'], env: { MODE: 'fast' } };
  expect(toServerConfig(form, program)).toEqual(edited);
});

it('keeps an address that may not be shown', () => {
  const web = connector({ type: 'sse', secretNames: ['Authorization'] });
  const form = toConnectorForm(web);
  expect(findFormErrors(form, web)).toEqual({});
  const headers = { Authorization: null };
  expect(toServerConfig(form, web)).toEqual({ type: 'sse', headers });
  expect(findFormErrors(form)).toEqual({ url: 'connectors.form.urlWrong' });
});
