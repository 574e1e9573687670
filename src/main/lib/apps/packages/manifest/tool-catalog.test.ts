import { expect, it } from 'vitest';
import { readSamplePackage } from '../../test/packages.ts';
import { normalizeToolCatalog } from './tool-catalog.ts';
import {
  assertJsonValue,
  assertMcpAppResourceUri,
  normalizeLocalMcpAppsResourceMeta,
} from './tool-metadata.ts';

const sample = JSON.parse(String((await readSamplePackage())['tool-catalog.json'])) as {
  tools: unknown[];
  contract: object;
};
const id = 'com.nuvikwork.follow-ups';
const main = { scope: 'installation', activation: 'onDemand', retention: 'idle' } as const;
const service = { entry: 'dist/service.mjs', activation: 'onDemand', retention: 'idle' } as const;
const runtime = { minVersion: '1.0.0', main, service };
const read = (catalog: object, withService = true) =>
  normalizeToolCatalog(catalog, {
    id,
    runtime: withService ? runtime : { minVersion: '1.0.0', main },
  });

const text = { type: 'string' };
const fileSchema = {
  type: 'object',
  properties: {
    file: {
      type: 'object',
      properties: { name: text, resourceUri: text },
      required: ['name', 'resourceUri'],
    },
    mode: text,
  },
  required: ['file'],
};
const tool = {
  owner: { kind: 'main' },
  name: 'open',
  description: 'Opens a file',
  inputSchema: fileSchema,
  visibility: ['app', 'model'],
};
const mcpApp = { resourceUri: `ui://nkapp.${id}/mcp-app/open` };
const entrypoints = (...entries: object[]) => ({
  _meta: { 'nuvikwork/ui': { entrypoints: entries } },
});
const csvFiles = { type: 'file', extensions: ['.CSV'] };
const a2ui = (resourceUri: string) => ({
  resultFormat: 'mcp',
  _meta: { ui: { resourceUri, mimeType: 'application/a2ui+json' } },
});

it('reads the catalog of the application that the product offers', () => {
  expect(read(sample)).toMatchObject(sample);
  expect(() => read(sample, false)).toThrow('undeclared service: list_follow_ups');
});

it.each<[object, string]>([
  [{ owner: { kind: 'main', serviceId: 'service' } }, 'Tool Catalog tool 0.owner is invalid'],
  [{ owner: { kind: 'service', serviceId: 'a..b' } }, 'tool 0.owner.serviceId is invalid'],
  [{ visibility: [] }, 'Tool Catalog visibility is invalid: open'],
  [{ visibility: ['model', 'model'] }, 'Tool Catalog visibility is duplicated: open'],
  [{ displayName: { en: 'Open' } }, 'displayName must contain exactly en and zh: open'],
  [{ inputNames: { file: { en: 'File' } } }, 'must contain exactly en and zh: open.file'],
  [{ inputSchema: { type: 'object', required: 'file' } }, 'inputSchema is invalid'],
  [{ resultFormat: 'text' }, 'Tool resultFormat must be mcp'],
  [{ annotations: { readOnlyHint: 'yes' } }, 'Tool annotations.readOnlyHint has an invalid type'],
  [{ ...a2ui('a2ui://app/form'), mcpApp }, 'generated from mcpApp and visibility'],
  [a2ui('a2ui://app/form?x=1'), 'generated from mcpApp and visibility'],
  [{ _meta: { 'ui/resourceUri': 'ui://x' } }, 'generated from mcpApp and visibility'],
  [entrypoints(csvFiles), 'Tool file entrypoint requires mcpApp'],
  [
    {
      ...entrypoints(csvFiles),
      mcpApp,
      inputSchema: { ...fileSchema, required: ['file', 'mode'] },
    },
    'File Tool must accept required file { name, resourceUri }',
  ],
  [
    { mcpApp: { resourceUri: 'ui://nkapp.com.other/a' } },
    'must be a resource below ui://nkapp.com',
  ],
])('refuses a tool with %j', (changes, message) => {
  expect(() => read({ tools: [{ ...tool, ...changes }] })).toThrow(
    expect.objectContaining({ message: expect.stringContaining(message) }),
  );
});

it('keeps what tools declare, with their file types last', () => {
  const other = { type: 'command' };
  const { inputSchema, ...rest } = tool;
  const fileTool = {
    ...rest,
    ...entrypoints(csvFiles, other),
    mcpApp,
    input: { jsonSchema: inputSchema },
  };
  const form = { ...tool, name: 'form', ...a2ui('a2ui://app/form') };
  const menu = { ...tool, name: 'menu', ...entrypoints(other) };
  expect(read({ tools: [fileTool, form, menu] }).tools).toMatchObject([
    { inputSchema, mcpApp, ...entrypoints(other, { type: 'file', extensions: ['.csv'] }) },
    { resultFormat: 'mcp', _meta: form._meta },
    menu,
  ]);
});

it('checks the contract and the lifecycles', () => {
  const command = { name: 'load', summary: 'Loads', inputSchema: {}, outputSchema: {} };
  const event = { name: 'load', summary: 'Was loaded', payloadSchema: {} };
  const contract = { id, version: '1', commands: [command], events: [event] };
  const tools: object[] = [];
  expect(read({ tools, contract }).contract).toEqual(contract);
  const faults: [object, string][] = [
    [{ contract: { ...contract, commands: [command, command] } }, 'command is duplicated: load'],
    [{ contract: { ...contract, events: {} } }, 'Tool Catalog events must be a bounded array'],
    [{ definitionCallbacks: { onInstall: true } }, 'Definition callbacks are invalid'],
    [{ viewCloseLifecycle: 'v2' }, 'Unsupported View close lifecycle'],
    [{ fileOpenWithLifecycle: 'prepared-save-v1' }, 'requires the complete View close lifecycle'],
    [{ tools: [tool, tool] }, 'Tool Catalog tool is duplicated: open'],
    [{ hooks: [] }, 'Tool Catalog contains an unsupported field: hooks'],
  ];
  for (const [changes, message] of faults) {
    expect(() => read({ tools, ...changes })).toThrow(message);
  }
});

it('binds a shown page to its resource', () => {
  const bound = mcpApp.resourceUri;
  expect(() => assertMcpAppResourceUri(`${bound}?row=1`, bound)).not.toThrow();
  for (const uri of [`${bound}#a`, `${bound}/b`, bound.replace('ui:', 'https:'), 'ui://x']) {
    expect(() => assertMcpAppResourceUri(uri, bound)).toThrow('must identify the bound resource');
  }
  for (const uri of [undefined, `${bound} `, `${bound}?${'x'.repeat(8192)}`]) {
    expect(() => assertMcpAppResourceUri(uri, bound)).toThrow('MCP App resource URI is invalid');
  }
  const csp = { connectDomains: ['https://b.example', 'https://a.example'] };
  expect(normalizeLocalMcpAppsResourceMeta({ ui: { csp }, version: 1 })).toEqual({
    ui: { csp: { connectDomains: ['https://a.example', 'https://b.example'] } },
    version: 1,
  });
  expect(() => normalizeLocalMcpAppsResourceMeta({ ui: { prefersBorder: 1 } })).toThrow(
    'mcpApp._meta.ui.prefersBorder must be a boolean',
  );
});

it('accepts only plain JSON data without cycles', () => {
  const shared = { a: [1, null, 'x'] };
  expect(() => assertJsonValue({ one: shared, two: shared }, 'Schema')).not.toThrow();
  const cycle: Record<string, unknown> = {};
  cycle.self = { cycle };
  for (const value of [cycle, { a: NaN }, { a: undefined }, new Date(), Array(2)]) {
    expect(() => assertJsonValue(value, 'Schema')).toThrow('Schema must be JSON');
  }
});
