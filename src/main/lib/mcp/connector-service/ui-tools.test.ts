import { expect, it } from 'vitest';
import { getMcpToolNames } from '../apps/tool-names.ts';
import type { PoolClient } from '../servers/pool-client.ts';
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
