import { expect, it } from 'vitest';
import { createConnectorRecord } from '../connectors/custom-config.ts';
import {
  connectorUsageIdentity,
  kitUsageIdentity,
  skillUsageIdentity,
  toUsedConnector,
  type UsedConnector,
  type UsedKit,
  type UsedSkill,
} from './usage-identity.ts';

const context = { identityKey: 'ann' };
const local = expect.stringMatching(/^\w+:local:[0-9a-f]{32}$/);

it.each<[Partial<UsedSkill>, unknown, string]>([
  [{ marketSkillId: 's1' }, 'skill:market:s1', 'installed'],
  [{ marketSkillId: 's1', installSource: 'enterprise-market' }, 'skill:enterprise:s1', 'installed'],
  [{ marketSkillId: 's1', installMethod: 'create' }, local, 'created'],
  [{ builtinFolderName: 'docx', installSource: 'official' }, 'skill:builtin:docx', 'builtin'],
  [{}, local, 'unknown'],
])('names the skill %j', (facts, resource_id, resource_origin) => {
  const skill = { folderName: 'salaries', ...facts };
  const identity = skillUsageIdentity(skill, context);
  expect(identity).toMatchObject({ resource_id, resource_origin });
  expect(identity.resource_id).not.toContain('salaries');
});

it.each<[Partial<UsedKit>, unknown, string, string | undefined]>([
  [
    { enterpriseId: 'e1', marketId: 'm1', ecosystemResourceId: 'r1' },
    'kit:enterprise:e1',
    'installed',
    'r1',
  ],
  [
    { marketId: 'm1', customizedFrom: 'm1', ecosystemResourceId: 'r1' },
    local,
    'created',
    undefined,
  ],
  [{ shared: true }, local, 'installed', undefined],
])('names the kit %j', (facts, resource_id, resource_origin, ecosystemId) => {
  const identity = kitUsageIdentity({ folderName: 'sales', ...facts }, context);
  expect(identity).toMatchObject({ resource_id, resource_origin });
  expect(identity.ecosystem_resource_id).toBe(ecosystemId);
});

it.each<[Partial<UsedConnector>, unknown, string]>([
  [{ source: 'enterprise', marketId: 'm1' }, 'connector:enterprise:m1', 'installed'],
  [{ source: 'market', builtinId: 'crm' }, 'connector:market:crm', 'installed'],
  [{ source: 'google' }, 'connector:builtin:mine', 'builtin'],
  [{ source: 'custom' }, local, 'created'],
])('names the connector %j', (facts, resource_id, resource_origin) => {
  const connector = { name: 'mine', displayName: 'x'.repeat(200), ...facts };
  const identity = connectorUsageIdentity(connector, context);
  expect(identity).toMatchObject({ resource_id, resource_origin });
  expect(identity.resource_name).toHaveLength(160);
});

it('names an installed connector as its market does, on every computer', () => {
  const config = { url: 'https://crm.example/mcp', _source: 'market', _marketId: 'm1' } as const;
  const [one, other] = [1, 2].map(() =>
    connectorUsageIdentity(toUsedConnector(createConnectorRecord('crm', config)), context),
  );
  expect(one).toMatchObject({ resource_id: 'connector:market:m1', resource_origin: 'installed' });
  expect(other).toEqual(one);
});
