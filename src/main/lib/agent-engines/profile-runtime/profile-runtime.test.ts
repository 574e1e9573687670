import { expect, test } from 'vitest';
import { HookRunner } from '#platform/agent-sdk/hooks.ts';
import { silentLogger } from '#shared/logger.ts';
import type { ProfileAgentExtension } from './agent-extension.ts';
import { MAX_REFERENCE_BYTES, ProfileAgentRuntime } from './profile-agent-runtime.ts';

const { signal } = new AbortController();
const facts = {
  chatId: 'chat',
  subChatId: 'sub',
  streamId: 'turn',
  userMessageId: 'message',
  abortSignal: signal,
  executionEnv: 'local',
};

function bind(...extensions: ProfileAgentExtension[]) {
  const state = { environment: 'local', warnings: [] as string[] };
  const runtime = new ProfileAgentRuntime(extensions, {
    executionEnv: () => state.environment,
    warn: (message) => state.warnings.push(message),
  });
  runtime.prepareTurn(facts);
  return { runtime, state };
}

test('the first valid owner of a kind resolves it, within the budget of the turn', async () => {
  const offer = (id: string): ProfileAgentExtension => ({
    id,
    referenceMentionKinds: ['kit'],
    resolveReference: async ({ name }) => ({ label: id, content: name }),
  });
  const { runtime, state } = bind(offer('Upper'), offer('first'), offer('first'), offer('second'));
  const resolve = (name: string) => runtime.resolveReference('chat', 'sub', { kind: 'kit', name });
  const exact = 'a'.repeat(MAX_REFERENCE_BYTES);
  expect(state.warnings).toHaveLength(3);
  expect(await resolve(exact)).toEqual({ label: 'first', content: exact });
  expect((await resolve('世'.repeat(MAX_REFERENCE_BYTES)))?.content).toMatch(/^世+\n\[The rest/);
  await resolve(exact);
  expect(await resolve('More')).toBeNull();
});

test("an extension's tool runs only in the environment that its turn confirmed", async () => {
  const { runtime, state } = bind({
    id: 'kit',
    toolNames: ['open'],
    buildReminder: async () => 'Use the kit',
  });
  const session = () => ({ session_id: 'session', cwd: '/', model: 'model' });
  const hooks = new HookRunner({ hooks: runtime.compactHook(facts), session, log: silentLogger });
  const call = (name: string, input: unknown = {}) =>
    hooks.run(
      {
        hook_event_name: 'PreToolUse',
        tool_name: `mcp__nk-builtin__${name}`,
        tool_input: input,
        tool_use_id: 'call',
      },
      signal,
    );
  expect(Object.values((await call('open')).updatedInput ?? {})).toEqual(['call']);
  expect((await call('open', [])).blocked).toBeDefined();
  expect(await hooks.run({ hook_event_name: 'SessionStart', source: 'compact' }, signal)).toEqual({
    context: ['Use the kit'],
  });
  state.environment = 'vzx';
  expect((await call('open')).blocked).toContain('no longer current');
  expect(await call('other')).toEqual({ context: [] });
});

test('directories skip wildcards and failures, and are void once the turn has moved on', async () => {
  let whileReading = (): unknown => undefined;
  const { runtime } = bind(
    { id: 'a', readAdditionalDirectories: async () => ['/a', '/b*', ' '] },
    { id: 'b', readAdditionalDirectories: () => Promise.reject(new Error('Broken')) },
    { id: 'c', isScopeActive: () => false, readAdditionalDirectories: async () => ['/inactive'] },
    {
      id: 'd',
      async readAdditionalDirectories() {
        whileReading();
        return ['/d', '/a'];
      },
    },
  );
  expect(await runtime.resolveAdditionalDirectories(facts)).toEqual(['/a', '/d']);
  whileReading = () => runtime.prepareTurn({ ...facts, streamId: 'next' });
  expect(await runtime.resolveAdditionalDirectories(facts)).toEqual([]);
});
