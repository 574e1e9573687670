import { expect, test, vi } from 'vitest';
import type { HookFactoryOutput } from '#main/lib/permissions/hooks/plan/hook-factory.ts';
import type { HookInput } from '#platform/agent-sdk/hooks.ts';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import {
  sampleAppId as appId,
  startTestHost,
  unpackSample,
} from '../../host/test/installed-sample.ts';
import {
  type AgentHookDeps,
  createInstalledAgentHooks,
  registerAgentHooks,
} from './agent-hooks.ts';

type HookFactory = (turn: object) => HookFactoryOutput;

const obstacle = await findConfinementObstacle();

test.runIf(obstacle === undefined)(
  'the code of an application answers its hooks while it is allowed to have any',
  async () => {
    const { host } = await startTestHost();
    const event = 'PreToolUse';
    const sample = await unpackSample('operation-1', {
      'tool-catalog.json': JSON.stringify({
        tools: [],
        agentHooks: [{ owner: { kind: 'main' }, event }],
      }),
      'dist/main.mjs': `export const agentHooks = {
      PreToolUse: ({ toolInput }) => toolInput.path === 'x' ? { block: 'Not x' } : undefined,
    };`,
    });
    const hooks = createInstalledAgentHooks(host);
    await host.discoverInstalled(sample);
    expect(hooks.listHooks(appId)).toEqual([]);

    const manifest = { ...sample.manifest, permissions: ['agent.hooks'] };
    await host.discoverInstalled({ ...sample, operationId: 'operation-2', manifest });
    const [hook] = hooks.listHooks(appId);
    const ask = (path: string) => {
      const input = { event, sessionId: 's', toolInput: { path } };
      return hooks.invokeHook(appId, hook!, input, new AbortController().signal);
    };
    expect([await ask('x'), await ask('y')]).toEqual([{ block: 'Not x' }, null]);
    await host.forgetInstalled(appId);
    expect([hooks.listHooks(appId), await ask('x')]).toEqual([[], undefined]);
  },
);

test.each([
  [undefined, true],
  ['*', true],
  ['Read|mcp__.*', true],
  ['Read|mcp__', false],
  // Trying every way in which this could match would take longer than the test may.
  [String.raw`(\w+[_-]*)+!`, false],
])('an application names the tools of its hook as %j', async (matcher, isAsked) => {
  const factories: HookFactory[] = [];
  const contributions = { register: (factory: HookFactory) => void factories.push(factory) };
  const invokeHook = vi.fn<AgentHookDeps['invokeHook']>(async () => null);
  registerAgentHooks({ sessionHooks: contributions, scopes: contributions } as never, {
    listHooks: () => [{ owner: { kind: 'main' }, event: 'PreToolUse', matcher }],
    invokeHook,
  });
  const application = { appId, sessionId: 's', serverName: 'crm', agent: {} };
  const { PreToolUse: [entry] = [] } = factories[0]!({ policy: { application } });
  const call = { hook_event_name: 'PreToolUse', tool_name: 'mcp__nk-builtin__nuvikwork_pictures' };
  await entry!.hooks[0]!(call as HookInput, 'call', { signal: new AbortController().signal });
  expect(invokeHook.mock.calls).toHaveLength(isAsked ? 1 : 0);
});
