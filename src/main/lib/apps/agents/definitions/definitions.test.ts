import Database from '#platform/system/sqlite.ts';
import { describe, expect, it } from 'vitest';
import { AGENT_HOOKS_PERMISSION } from '#shared/apps/permissions.ts';
import { initializeSchema } from '../database/agent-database.ts';
import { assertPlainData, createAgentSpecDigest, normalizeAgentSpec } from './agent-spec.ts';
import { assembleAgentSpec, parseLegacyAgentHome } from './assemble-spec.ts';
import {
  AgentDefinitionRepository,
  type AgentOrigin,
  type MainAgentDefinition,
} from './definition-repository.ts';

const appId = 'com.example.follow-ups';
const origin = { appId, installationId: 'installation', packageOperationId: 'operation' };

describe('The description of an agent', () => {
  const app = {
    appId,
    installationId: 'installation',
    operationId: 'operation',
    manifest: { name: 'Follow-ups', permissions: [] as string[] },
  };
  const tool = {
    name: 'list_promises',
    description: 'Lists them',
    owner: { kind: 'main' },
    inputSchema: {},
    visibility: ['model'],
  } as const;
  const catalog = {
    tools: [tool, { ...tool, name: 'add_promise' }],
    agentHooks: [] as { owner: { kind: 'main' } }[],
    definitionCallbacks: {
      provideAgent: true,
      provideAgentContext: true,
      provideHome: false,
      onInstall: false,
    },
  };
  const writer = {
    id: 'writer',
    description: 'Writes reminders',
    instructions: 'Be kind.',
    tools: ['list_promises'],
    hostTools: ['Read', 'Glob'],
  };
  const provided = {
    id: 'somebody-else',
    version: '99',
    instructions: 'Draft reminders.',
    capabilities: {
      tools: [{ name: 'list_promises' }, { name: 'add_promise' }],
      skills: ['tone', 'dates'],
      subagents: [writer],
      hostSkills: { inherit: false, include: ['b', 'a'] },
    },
  };

  it('decides only about its instructions and capabilities', () => {
    const { spec, digest, hasContext } = assembleAgentSpec(provided, app, catalog);
    expect(spec).toEqual({
      id: appId,
      version: expect.stringMatching(/^[\da-f]{16}$/),
      title: 'Follow-ups',
      instructions: 'Draft reminders.',
      capabilities: {
        tools: [{ name: 'add_promise' }, { name: 'list_promises' }],
        skills: ['dates', 'tone'],
        subagents: [{ ...writer, hostTools: ['Glob', 'Read'] }],
        hostSkills: { inherit: false, include: ['a', 'b'] },
      },
    });
    expect([digest, hasContext]).toEqual([createAgentSpecDigest(spec), true]);
    const changed = assembleAgentSpec({ ...provided, instructions: 'Other.' }, app, catalog);
    expect(changed.spec.version).not.toBe(spec.version);
  });

  it.each([
    [{ tools: [{ name: 'pay' }] }, 'Agent Tool is not declared: pay'],
    [{ subagents: [{ ...writer, tools: ['pay'] }] }, 'Agent Tool is not declared: pay'],
    [{ subagents: [{ ...writer, hostTools: ['Sudo'] }] }, 'Sudo'],
    [{ subagents: [writer, writer] }, 'must not contain duplicates: writer'],
    [{ tools: [{ name: 'add_promise', more: 1 }] }, 'capabilities.tools.0 must be an object'],
    [{ skills: ['../secrets'] }, 'capabilities.skills.0 must be a Skill name'],
    [{ skills: Array(65).fill('a') }, 'capabilities.skills must be an array of at most 64'],
    [{ hostSkills: {} }, 'inherit must be a boolean'],
    [{ other: 1 }, 'unsupported field: other'],
  ])('is refused with %j', (capabilities, message) => {
    const assemble = () => assembleAgentSpec({ instructions: 'a', capabilities }, app, catalog);
    expect(assemble).toThrow(
      expect.objectContaining({
        code: 'INVALID_AGENT_SPEC',
        message: expect.stringContaining(message),
      }),
    );
  });

  it('needs a permission for hooks', () => {
    const hooked = { ...catalog, agentHooks: [{ owner: { kind: 'main' as const } }] };
    expect(() => assembleAgentSpec(provided, app, hooked)).toThrow(
      'Agent Hooks require permission',
    );
    const manifest = { ...app.manifest, permissions: [AGENT_HOOKS_PERMISSION] };
    expect(assembleAgentSpec(provided, { ...app, manifest }, hooked).agentHooks).toHaveLength(1);
  });

  it('may hold the home of earlier versions', () => {
    const read = (presentation: unknown) => parseLegacyAgentHome({ presentation });
    expect(read({ title: 'Hi', suggestedPrompts: [{ label: 'A', prompt: 'B' }] })).toEqual({
      welcome: { title: 'Hi' },
      quickActions: [
        { id: 'legacy-agent-prompt-0', label: 'A', prompt: 'B', type: 'task', submit: 'auto' },
      ],
    });
    expect(read({ title: 'Hi', suggestedPrompts: [{ label: 'A' }] })).toBeUndefined();
    expect(read({ suggestedPrompts: [] })).toBeUndefined();
  });

  it('consists of plain data', () => {
    const shared = { a: 1 };
    expect(() => assertPlainData([shared, { shared, none: undefined }], 'agent')).not.toThrow();
    const loop: Record<string, unknown> = {};
    loop.self = { loop };
    const faults: [unknown, string][] = [
      [{ run: () => {} }, 'agent.run must contain plain data only'],
      [loop, 'agent.self.loop must not contain cycles'],
      [[new Map()], 'agent.0 must contain plain objects only'],
      [{ [Symbol('a')]: 1 }, 'agent must not contain symbol keys'],
      [Object.defineProperty({}, 'a', { get: () => 1 }), 'agent.a must be a data property'],
    ];
    for (const [value, message] of faults) {
      expect(() => assertPlainData(value, 'agent')).toThrow(message);
    }
  });
});

describe('Stored definitions', () => {
  function create() {
    const database = new Database(':memory:');
    initializeSchema(database, appId);
    const agents = new AgentDefinitionRepository({ forApp: () => database });
    const describeAgent = (
      id: string,
      version: string,
      instructions = 'a',
    ): MainAgentDefinition => {
      const spec = normalizeAgentSpec({ id, version, instructions, model: { level: 'high' } });
      return { ...origin, spec, digest: createAgentSpecDigest(spec) };
    };
    const listVersions = (from: AgentOrigin = origin, cursor: string | null = null, limit = 9) =>
      agents.listCurrent(from, cursor, limit).map(({ spec }) => `${spec.id} ${spec.version}`);
    return { database, agents, describeAgent, listVersions };
  }

  it('keep each version as it was', () => {
    const { agents, describeAgent, listVersions } = create();
    const first = describeAgent('a', '1');
    expect(agents.mutate(first, 'update')).toBe('not_found');
    expect(agents.mutate(first, 'create')).toBe('created');
    expect(agents.mutate(first, 'create')).toBe('already_exists');
    expect(agents.mutate(first, 'update')).toBe('existing');
    expect(agents.mutate(describeAgent('a', '1', 'other'), 'update')).toBe('conflict');
    expect(agents.mutate(describeAgent('a', '2'), 'update')).toBe('created');
    expect(agents.mutate(first, 'update')).toBe('conflict');
    for (const id of ['b', 'c']) agents.mutate(describeAgent(id, '1'), 'create');
    expect(listVersions(origin, null, 2)).toEqual(['a 2', 'b 1']);
    expect(listVersions(origin, 'b')).toEqual(['c 1']);
    expect(agents.list(appId, null, 1).map(({ spec }) => spec.version)).toEqual(['2', '1']);
    const accepted = { appId, agentId: 'a', agentVersion: '1', agentDigest: first.digest };
    expect(agents.resolve(accepted)?.spec).toEqual(first.spec);
    const { digest: agentDigest } = describeAgent('a', '2');
    expect(agents.resolve({ ...accepted, agentDigest })).toBeUndefined();
  });

  it('have one main agent for the installed version', () => {
    const { agents, describeAgent, listVersions } = create();
    const [first, second] = [describeAgent('main', '1'), describeAgent('main', '2')];
    agents.publishMain(second);
    expect(agents.publishMain(first)).toEqual(first);
    expect(listVersions()).toEqual(['main 1']);
    expect(agents.getCurrent({ ...origin, agentId: 'main' })?.spec.version).toBe('1');
    expect(agents.mutate(describeAgent('main', '3'), 'update')).toBe('created');
    expect(agents.resolveMain(origin)?.spec.version).toBe('3');
    const updated = { ...origin, packageOperationId: 'next' };
    expect(agents.resolveMain(updated)).toBeUndefined();
    expect(() => agents.publishMain(describeAgent('main', '1', 'other'))).toThrow(
      expect.objectContaining({ code: 'AGENT_REGISTRATION_CONFLICT' }),
    );
    agents.clearMain(appId);
    expect(agents.resolveMain(origin)).toBeUndefined();
  });

  it.each([
    ["spec_json = '{'", 'JSON is invalid'],
    [`spec_json = replace(spec_json, 'high', 'low')`, 'is corrupted'],
    [`spec_digest = 'a'`, 'is corrupted'],
  ])('are refused after %s', (change, reason) => {
    const { database, agents, describeAgent } = create();
    agents.mutate(describeAgent('a', '1'), 'create');
    database.exec(`UPDATE agents SET ${change}`);
    expect(() => agents.getCurrent({ ...origin, agentId: 'a' })).toThrow(reason);
  });
});
