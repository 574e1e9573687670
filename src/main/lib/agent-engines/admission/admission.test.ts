import { expect, test } from 'vitest';
import { assertEngineCompatible, type BlockerInput } from './compatibility.ts';
import { isOrdinaryNativeTool, projectEngineNativeToolPolicy } from './native-tool-policy.ts';
import { assertManagedPluginHookRuntimeCompatibility } from './plugin-hooks.ts';
import { resolveTurnSafetyPlans } from './safety-plans.ts';

const turn: BlockerInput = {
  engine: 'zid',
  interactionMode: 'agent',
  requiredProfileHookEvents: [],
  implementedProfileHookEvents: [],
  disallowedTools: [],
  additionalSubAgents: [],
};

test.for<[Partial<BlockerInput>, string, string]>([
  [{}, 'vzx', 'SAFETY_POLICY_PROJECTION_FAILED'],
  [{ requiredProfileHookEvents: ['Stop'] }, 'vm', 'SAFETY_POLICY_PROJECTION_FAILED'],
  [
    { hostToolHookIds: ['guard'], additionalSubAgents: ['a'] },
    'local',
    'HOST_TOOL_LIFECYCLE_CAPABILITY_MISSING',
  ],
  [
    { unsupportedWorkbenchHookEvents: ['Stop'], additionalSubAgents: ['a'] },
    'local',
    'HARNESS_SUB_AGENT_PROJECTION_UNSUPPORTED',
  ],
  [
    { unsupportedWorkbenchHookEvents: ['Stop'], disallowedTools: ['Bash'] },
    'local',
    'HARNESS_NATIVE_SHELL_SCHEMA_REMOVAL_UNSUPPORTED',
  ],
])(
  'an engine that keeps its own tools is refused %j in %s with %s',
  ([changes, environment, code]) => {
    expect(() => assertEngineCompatible({ ...turn, ...changes }, environment)).toThrow(
      expect.objectContaining({ code }),
    );
  },
);

test('a denied tool is enforced by the host, by the engine, or not at all', () => {
  const input = {
    engine: 'zid',
    interactionMode: 'agent',
    currentMcpToolNames: ['search'],
  } as const;
  const policy = projectEngineNativeToolPolicy(
    { ...input, deniedToolNames: ['search', 'Write', 'Write', 'Bash', '*', ''] },
    {
      nativeShell: { schemaRemoval: 'verified', callDeny: 'unverified' },
      nativeDenyNames: { Write: ['write', 'patch'], Bash: ['bash'] },
      vzxAccess: false,
    },
  );
  expect(policy).toMatchObject({
    hostEnforcedToolNames: ['search'],
    nativeDeniedToolNames: ['patch', 'write'],
    unsupportedToolNames: ['Bash', '*'],
    status: 'unsupported',
  });
  expect(() =>
    assertEngineCompatible({ ...turn, engine: 'opencode', disallowedTools: ['Bash'] }, 'vzx'),
  ).not.toThrow();
});

test.for<[string, object, boolean]>([
  ['ImageGen', { prompt: 'A cat', name: 'cat' }, true],
  ['ImageGen', { prompt: 'A cat', name: '..' }, false],
  ['WebFetch', { url: 'https://example.com' }, true],
  ['WebFetch', { url: 'https://ann@example.com' }, false],
  ['Agent', { isolation: 'default' }, false],
])('%s with %j is ordinary: %s', ([name, input, expected]) => {
  expect(isOrdinaryNativeTool(name, input)).toBe(expected);
});

test("only a plugin's tool hooks need the engine to declare support", () => {
  const check = (event: string) => () =>
    assertManagedPluginHookRuntimeCompatibility(
      {
        harness: 'opencode',
        receipts: [{ pluginId: 'p', componentId: 'h', contribution: 'hooks', state: 'adapted' }],
        snapshot: { hooks: [{ pluginId: 'p', hookId: 'h', event, handlerType: 'command' }] },
      },
      () => ({}),
    );
  expect(check('SessionStart')).not.toThrow();
  expect(check('PreToolUse')).toThrow('its artifact declaration is missing');
});

test('the previous environment is projected only if it needs no hooks', () => {
  const input = {
    executionEnvironment: 'local',
    deniedToolNames: [],
    projectPreviousHostEnvironment: true,
  } as const;
  expect(resolveTurnSafetyPlans(input).previousHost?.location).toBe('vzx');
  expect(
    resolveTurnSafetyPlans({ ...input, requiredHostToolHookIds: ['guard'] }).previousHost,
  ).toBeUndefined();
});
