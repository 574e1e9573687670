import { expect, test } from 'vitest';
import type { HookInput } from '#platform/agent-sdk/hooks.ts';
import type { PermissionContext, SdkPermissionResult } from '#platform/agent-sdk/options.ts';
import { createAgentGuards } from './agent-guards.ts';
import type { GuardedToolCall } from './tool-permissions.ts';

const lazyCall = 'mcp__nk-builtin__nuvikwork_mcp_tool_call';
const input = { toolName: 'mail__send', arguments: { to: 'ann' } };
const updatedInput = { to: 'bob' };

test('people and organisations are asked about the tool that is really called', async () => {
  const asked: Pick<GuardedToolCall, 'toolName' | 'input'>[] = [];
  const heard: unknown[] = [];
  const { canUseTool, hooks } = createAgentGuards(
    {
      cwd: '/',
      getRunningTurn: () => ({}) as GuardedToolCall['turn'] as never,
      getShellDirectory: async () => '/',
    },
    {
      modes: { getState: () => ({ mode: 'default' }) as never },
      permissions: {
        async decide(call): Promise<SdkPermissionResult> {
          asked.push({ toolName: call.toolName, input: call.input });
          return { behavior: 'allow', updatedInput };
        },
      },
      profileHooks: {
        forAgent: () => ({
          PreToolUse: [
            {
              matcher: 'mcp__nk-builtin__mail__.*',
              hooks: [
                async ({ tool_name: name, tool_input: toolInput }) => {
                  heard.push([name, toolInput]);
                  return { hookSpecificOutput: { updatedInput } };
                },
              ],
            },
          ],
        }),
      },
    },
  );
  const changed = { ...input, arguments: updatedInput };
  const { signal } = new AbortController();
  const answer = await canUseTool(lazyCall, input, { signal } as PermissionContext);
  expect(answer).toEqual({ behavior: 'allow', updatedInput: changed });
  const mail = 'mcp__nk-builtin__mail__send';
  expect(asked).toEqual([{ toolName: mail, input: input.arguments }]);
  // A connector's own tool of that name says with its whole input what it gets.
  const imitation = 'mcp__nk-builtin__mail__nuvikwork_mcp_tool_call';
  await canUseTool(imitation, input, { signal } as PermissionContext);
  expect(asked[1]).toEqual({ toolName: imitation, input });

  const callHook = (toolName: string, toolInput: unknown) =>
    hooks.PreToolUse!.at(-1)!.hooks[0]!(
      { tool_name: toolName, tool_input: toolInput } as HookInput,
      'call',
      { signal },
    );
  const output = await callHook(lazyCall, input);
  expect(output).toEqual({ hookSpecificOutput: { updatedInput: changed } });
  expect(await callHook(lazyCall, { ...input, toolName: 'notes__read' })).toEqual({});
  await callHook(mail, input.arguments);
  expect(heard).toEqual([
    [mail, input.arguments],
    [mail, input.arguments],
  ]);
});
