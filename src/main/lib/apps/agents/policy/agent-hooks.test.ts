import { expect, test } from 'vitest';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import {
  sampleAppId as appId,
  startTestHost,
  unpackSample,
} from '../../host/test/installed-sample.ts';
import { createInstalledAgentHooks } from './agent-hooks.ts';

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
