import { setImmediate as nextRound } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { eventually } from '#test/eventually.ts';
import { plainTool } from '../test/plain-tool.ts';
import { type BuiltinTool, BuiltinToolRegistry } from './builtin-tool-registry.ts';
import { getHostMcpToolContext, type HostToolCall } from './host-tool-call.ts';
import {
  type FetchModels,
  MODEL_DESCRIPTION_CACHE_TTL_MS,
  ModelDescriptionCache,
} from './model-description.ts';

test('a tool is listed while it is registered and its predicate allows it', async () => {
  const registry = new BuiltinToolRegistry();
  const tool = (name: string, isVisible?: BuiltinTool['isVisible']): BuiltinTool => ({
    ...plainTool,
    name,
    isVisible,
    run: async () => ({ content: [] }),
  });
  registry.registerTool(tool('first', async ({ sourceChatId }) => sourceChatId === 'mine'));
  const remove = registry.registerTool(tool('second'));
  registry.registerTool(tool('broken', () => Promise.reject(new Error('disk'))));
  expect(() => registry.registerTool(tool('second'))).toThrow('HOST_TOOL_ALREADY_REGISTERED');

  const [mine, other] = ['mine', 'other'].map((sourceChatId) => ({
    requester: 'owner' as const,
    sourceChatId,
    chatType: null,
    boundToIm: false,
    executionEnv: null,
  }));
  const names = async (caller = mine!) => (await registry.getTools(caller)).map(({ name }) => name);
  expect(await names()).toEqual(['first', 'second']);
  expect(await names(other)).toEqual(['second']);
  expect(await registry.findTool('first', { visibility: other! })).toBeUndefined();
  remove();
  expect(await names()).toEqual(['first']);
});

test('a listing includes the tools of services that are still starting', async () => {
  const registry = new BuiltinToolRegistry();
  const start = async (): Promise<void> => {
    await nextRound();
    registry.registerTool({
      ...plainTool,
      name: 'late',
      run: async () => ({ content: [] }),
    });
  };
  registry.expectTools(start());
  expect(await registry.getTools()).toMatchObject([{ name: 'late' }]);
});

test('an internal tool is hidden from agents and serves only relay calls with a session', async () => {
  const registry = new BuiltinToolRegistry();
  registry.registerExternalTool(
    'relay',
    { ...plainTool, visibility: 'internal', requiresActiveSession: true },
    async () => ({ content: [{ type: 'text', text: String(getHostMcpToolContext()?.sessionId) }] }),
  );
  const visibility = { requester: 'owner' };
  const call = (context: Partial<HostToolCall>) =>
    registry.callTool('relay', {}, { visibility, ...context } as HostToolCall);
  expect(await registry.getTools()).toEqual([]);
  expect(await call({ sessionId: 'one' })).toBeUndefined();
  await expect(call({ isRelayCall: true })).rejects.toThrow('MCP_CAPABILITY_DENIED');
  expect(await call({ isRelayCall: true, sessionId: 'one' })).toMatchObject({
    content: [{ text: 'one' }],
  });
});

const models = [
  { key: 'fast', displayName: 'Fast' },
  { key: 'deep', displayName: 'Deep' },
];

test('a listing quotes the models once they are known, without waiting for them', async () => {
  const registry = new BuiltinToolRegistry();
  registry.setModelSource(async () => ({ models }));
  registry.registerTool({
    ...plainTool,
    name: 'schedule',
    description: ({ modelText }) => modelText,
    run: async () => ({ content: [] }),
  });
  const describe = async () => (await registry.getTools())[0]?.description;
  expect(await describe()).toBe('');
  expect(await describe()).toBe('"fast" (Fast) | "deep" (Deep)  // Optional');
});

test('the models are fetched once at a time, and again when the cache is stale', async () => {
  let now = 0;
  const fetchModels = vi.fn<FetchModels>(async () => ({ models }));
  const cache = new ModelDescriptionCache(fetchModels, () => now);
  cache.prefetch();
  cache.prefetch();
  await eventually(() => cache.getText()).not.toBe('');
  cache.prefetch();
  expect(fetchModels).toHaveBeenCalledTimes(1);
  now = MODEL_DESCRIPTION_CACHE_TTL_MS;
  cache.prefetch();
  expect(fetchModels).toHaveBeenCalledTimes(2);
});
