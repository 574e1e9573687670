import { expect, test } from 'vitest';
import { type BuiltinTool, BuiltinToolRegistry } from './builtin-tool-registry.ts';

test('a tool is there for whom it is meant, and only as long as its owner has it registered', async () => {
  const registry = new BuiltinToolRegistry();
  const tool = (name: string, isVisible?: BuiltinTool['isVisible']): BuiltinTool => ({
    name,
    inputSchema: { type: 'object' },
    isVisible,
    run: async () => ({ content: [] }),
  });
  registry.registerTool(tool('first', async ({ chatId }) => chatId === 'mine'));
  const remove = registry.registerTool(tool('second'));
  expect(() => registry.registerTool(tool('second'))).toThrow('HOST_TOOL_ALREADY_REGISTERED');

  const [mine, other] = ['mine', 'other'].map((chatId) => ({
    chatId,
    subChatId: 'sub',
  }));
  const names = async (caller = mine!) => (await registry.getTools(caller)).map(({ name }) => name);
  expect(await names()).toEqual(['first', 'second']);
  expect(await names(other)).toEqual(['second']);
  expect(await registry.findTool('first', other!)).toBeUndefined();
  remove();
  expect(await names()).toEqual(['first']);
});
