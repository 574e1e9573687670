import { expect, test } from 'vitest';
import { CodedError } from '#shared/errors.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { testIdentityScope } from '#test/identity.ts';
import { ToolRegistry } from '../gateway/tool-registry.ts';
import type { PoolClient } from '../servers/pool-client.ts';
import { buildLegacyMcpAppCsp } from './content-policy.ts';
import {
  decodeHtmlBlob,
  MAX_HTML_BYTES,
  MCP_APP_HTML_TYPE,
  resolveLegacyMcpAppHtmlResource,
} from './html-resource.ts';
import { resolveMcpAppRuntimeHttpError } from './http-answers.ts';
import { getMcpToolNames, resolveMcpToolMeta, selectMcpUiClients } from './tool-names.ts';
import { toToolResult } from './tool-result.ts';

const uri = 'ui://fruit/basket.html';
const base64 = (text: string | Buffer): string => Buffer.from(text).toString('base64');

test('takes the document of the requested address out of a response', () => {
  const read = (...contents: object[]) => resolveLegacyMcpAppHtmlResource({ contents }, uri)?.text;
  expect(read({ uri, text: '<p>' }, { uri: 'ui://other', text: 'x' })).toBe('<p>');
  expect(read({ uri, blob: base64('<b>'), mimeType: ` ${MCP_APP_HTML_TYPE.toUpperCase()} ` })).toBe(
    '<b>',
  );
  expect(read({ text: 'unnamed' })).toBe('unnamed');
  expect(read()).toBeUndefined();
  expect(read({ uri, text: '' })).toBeUndefined();
  const byPath = { contents: [{ uri, text: 'a' }] };
  expect(resolveLegacyMcpAppHtmlResource(byPath, `${uri}?day=1`)?.text).toBe('a');
  expect(() => read({ uri, text: 'a' }, { uri, text: 'b' })).toThrow('more than once');
  expect(() => read({ uri: 'ui://other', text: 'a' })).toThrow('does not match');
  expect(() => read({ uri, text: 'a', blob: 'YQ==' })).toThrow('exactly one');
  expect(() => resolveLegacyMcpAppHtmlResource({}, uri)).toThrow('response is invalid');
});

test.each([
  ['', 'not valid base64'],
  ['Y=Q=', 'not valid base64'],
  ['YR==', 'not valid base64'],
  ['Y_Q=', 'not valid base64'],
  [base64(Buffer.from([0xff])), 'not valid UTF-8'],
  [base64(Buffer.alloc(MAX_HTML_BYTES + 1)), 'exceeds the HTML size limit'],
])('refuses an encoded document (%#)', (blob, reason) => {
  expect(() => decodeHtmlBlob({ blob, mimeType: MCP_APP_HTML_TYPE })).toThrow(reason);
  expect(() => decodeHtmlBlob({ blob, mimeType: 'text/html' })).toThrow('MIME type');
});

test('builds the policy from well-formed sources only', () => {
  expect(buildLegacyMcpAppCsp(undefined)).toBe(
    "default-src 'unsafe-inline' data: blob:; script-src 'unsafe-inline'; connect-src 'none'; " +
      "media-src 'self' data: blob:; img-src 'self' data: blob:;",
  );
  const csp = {
    resourceDomains: ['https://cdn.example/lib/', 'https://cdn.example/lib/', 'x; script-src *'],
    scriptSrcExtras: ["'wasm-unsafe-eval'", "'oops", "'sha256-AbC+/9=='"],
    connectDomains: [
      'wss://*.example:8443',
      'https://a.example\r\nset-cookie: a',
      'a b',
      7,
      'a.eu',
    ],
    frameDomains: 'https://a.example',
    imageDomains: ['https:'],
  };
  expect(buildLegacyMcpAppCsp({ ui: { csp } }).split('; ')).toEqual([
    "default-src 'unsafe-inline' data: blob:",
    "script-src 'unsafe-inline' 'wasm-unsafe-eval' 'sha256-AbC+/9==' https://cdn.example/lib/",
    'connect-src wss://*.example:8443 https://a.eu wss://a.eu',
    "media-src 'self' data: blob: https://cdn.example/lib/",
    "img-src 'self' data: blob: https://cdn.example/lib/ https:",
    'font-src https://cdn.example/lib/ data:',
    "style-src 'unsafe-inline' https://cdn.example/lib/;",
  ]);
});

test.each([
  '*',
  'https://*',
  'http:',
  'ws:',
  'http://a.example',
  'https://localhost:8080',
  'https://*.localhost',
  'https://app.localhost',
  'https://127.0.0.1:1',
  'https://0x7f.1',
  'https://2130706433',
  'https://192.168.1.1/admin',
  '10.0.0.1:*',
  'https://[::1]:80',
])('keeps a view from the services of this computer and its network: %s', (source) => {
  const names = ['resource', 'connect', 'frame', 'media', 'image'].map((name) => `${name}Domains`);
  const lists = [...names, 'scriptSrcExtras'].map((name) => [name, [source]]);
  const csp = Object.fromEntries(lists) as unknown;
  expect(buildLegacyMcpAppCsp({ ui: { csp } })).toBe(buildLegacyMcpAppCsp(undefined));
});

test('answers failures', () => {
  expect(resolveMcpAppRuntimeHttpError(new CodedError('DISCOVERY_FAILED'))).toEqual({
    status: 500,
    message: 'DISCOVERY_FAILED',
  });
  expect(resolveMcpAppRuntimeHttpError(new Error('Gone')).message).toBe(
    'Failed to initialize MCP App runtime: Gone',
  );
});

const client = (name: string, overrides: Partial<PoolClient> = {}): PoolClient => ({
  name,
  source: 'custom',
  status: 'connected',
  tools: [
    { name: 'show it', inputSchema: { type: 'object' }, _meta: { ui: { resourceUri: uri } } },
  ],
  callTool: () => Promise.reject(new Error('Unused')),
  readResource: () => Promise.reject(new Error('Unused')),
  ...overrides,
});

test('finds a tool by each of its names, unless two tools share it', () => {
  const fruit = client('Fruit');
  const options = { identitySdkAliases: true };
  const forms = getMcpToolNames(fruit, 'show it', options);
  const names = [forms.adaptorName, forms.qualifiedName, forms.wrappedQualifiedName];
  for (const name of [...names, ...forms.aliases]) {
    expect(resolveMcpToolMeta(name, [client('Nuts'), fruit], options)).toMatchObject({
      _meta: { ui: { resourceUri: uri } },
      upstreamName: 'Fruit',
      toolName: 'show it',
    });
  }
  const twins = ['Apples', 'Berries'].map((name) => client(name, { displayName: 'Fruit' }));
  expect(resolveMcpToolMeta(forms.aliases[0]!, twins, options)).toEqual({ _meta: null });
  for (const { adaptorToolName, upstreamName } of new ToolRegistry(twins).getAll()) {
    const found = resolveMcpToolMeta(builtinToolPrefix + adaptorToolName, twins, options);
    expect(found.upstreamName).toBe(upstreamName);
  }
  expect(resolveMcpToolMeta('Bash', twins, options)).toEqual({ _meta: null });
});

test('shows only views of connectors that are as they were configured', () => {
  const scope = testIdentityScope();
  const bound = (configRevision: number) =>
    client('Fruit', { identityBinding: { connectorId: 'a', configRevision } });
  const record = {
    schemaVersion: 1 as const,
    connectorId: 'a',
    name: 'Fruit',
    displayName: 'Fruit',
    source: 'custom',
    enabled: true,
    configRevision: 2,
    config: { command: 'fruit' },
  };
  const select = (clients: PoolClient[], records = [record]) =>
    selectMcpUiClients(clients, scope, records).length;
  expect([select([bound(2)]), select([bound(1)]), select([client('Fruit')])]).toEqual([1, 0, 0]);
  expect(select([bound(2)], [{ ...record, enabled: false }])).toBe(0);
  const appRuntimeIdentity = { appId: 'x', installationId: 'i', packageRevision: '1' };
  const app = { runtimeOwner: 'app-runtime', appRuntimeIdentity } as const;
  expect(select([client('App', { ...app, appRuntimeIdentityScope: scope })])).toBe(1);
  expect(select([client('App', app)])).toBe(0);
});

test.each([
  ['text', { content: [{ type: 'text', text: 'text' }] }],
  [[{ type: 'text', text: 'a' }], { content: [{ type: 'text', text: 'a' }] }],
  [
    { content: 'a', structuredContent: { b: 1 }, _meta: { c: 2 }, extra: 3 },
    { content: [{ type: 'text', text: 'a' }], structuredContent: { b: 1 }, _meta: { c: 2 } },
  ],
  [undefined, { content: [] }],
])('gives a view the result in its protocol form (%#)', (output, expected) => {
  const part = {
    type: 'tool-a',
    toolName: 'a',
    toolCallId: '1',
    state: 'output-available',
  } as const;
  expect(toToolResult({ ...part, output })).toEqual(expected);
});
