import { expect, it, vi } from 'vitest';
import type { AppViewerCandidate } from '#shared/files/file-viewers.ts';
import { getMcpToolNames } from '../apps/tool-names.ts';
import type { PoolClient } from '../servers/pool-client.ts';
import { FileViewerResources } from './file-viewer-resources.ts';
import { collectMcpUiToolNames } from './ui-tools.ts';

it('collects the names of tools with a view, in either form of their metadata', () => {
  const inputSchema = { type: 'object' as const };
  const tools = [
    { name: 'chart', inputSchema, _meta: { ui: { resourceUri: 'ui://crm/chart' } } },
    { name: 'map', inputSchema, _meta: { 'ui/resourceUri': 'ui://crm/map' } },
    { name: 'page', inputSchema, _meta: { ui: { resourceUri: 'https://crm.example' } } },
    { name: 'plain', inputSchema },
  ];
  const client = { name: 'crm', tools } as Partial<PoolClient> as PoolClient;
  const rules = { getMcpToolNames, isSurfaceTool: () => false };
  const names = collectMcpUiToolNames([client], 'sub-chat', true, rules);
  const isOf = (tool: string) => (name: string) => name.endsWith(`crm__${tool}`);
  expect(names.filter(isOf('chart'))).toEqual([
    'crm__chart',
    'mcp__nk-builtin__crm__chart',
    'mcp__crm__chart',
    'mcp__nk-builtin__mcp__crm__chart',
  ]);
  expect(names.filter(isOf('map'))).toHaveLength(4);
  expect(names).toHaveLength(8);
});

it('leaves no view behind when a file cannot be opened in it', async () => {
  const presentations = {
    create: async () => 'local',
    createArtifact: async () => 'artifact',
    createCloud: () => 'cloud',
    toolResource: vi.fn<(presentation: string) => Promise<{ arguments: { file: string } }>>(
      async () => ({ arguments: { file: 'f1' } }),
    ),
    release: vi.fn<(presentation: string) => void>(),
  };
  const views = {
    prepare: vi.fn<() => Promise<{ loadId: string }>>(async () => ({ loadId: 'l1' })),
    release: vi.fn<(owner: number, loadId: string) => void>(),
  };
  const getGatewayUrl = () => 'http://127.0.0.1:1';
  const resources = new FileViewerResources({ presentations, views, getGatewayUrl });
  const candidate = {} as AppViewerCandidate;
  const open = () => resources.prepareCloudFileViewerResource(1, { candidate, cloud: 'c1' });
  expect(await open()).toEqual({ loadId: 'l1', presentation: 'cloud', toolInput: { file: 'f1' } });
  expect(views.release).not.toHaveBeenCalled();

  presentations.toolResource.mockRejectedValueOnce(new Error('The file is gone'));
  await expect(open()).rejects.toThrow('The file is gone');
  expect(views.release).toHaveBeenCalledWith(1, 'l1');
  expect(presentations.release).toHaveBeenCalledWith('cloud');

  views.prepare.mockRejectedValueOnce(new Error('The window is closed'));
  await expect(open()).rejects.toThrow('The window is closed');
  expect(views.release).toHaveBeenCalledOnce();
  expect(presentations.release).toHaveBeenCalledTimes(2);
});
