import { expect, test } from 'vitest';
import type { HookFactory } from '#main/lib/permissions/hooks/plan/hook-factory.ts';
import { createDovriSdkHookPlan } from '#main/lib/permissions/hooks/plan/sdk-hook-plan.ts';
import { type HookEventFields, HookRunner } from '#platform/agent-sdk/hooks.ts';
import type { SdkPermissionResult } from '#platform/agent-sdk/options.ts';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createAgentForegroundHookFactory } from './agent-foreground-hook.ts';
import {
  createAppSkillCompatHookFactory,
  createMcpAnalysisToolContextHookFactory,
  createMcpLazyToolGuidanceHookFactory,
} from './context-hooks.ts';
import { PluginHooks } from './plugin-hooks.ts';
import { createVmHookFactory, createWorkspaceBashRegistration } from './workspace-hooks.ts';

const { signal } = new AbortController();
const analysis = createMcpAnalysisToolContextHookFactory({
  listAnalysisUpstreams: () => [{ name: 'stats', adaptorToolNames: ['stats__sum'] }],
  listAnalysedCommands: () => ['shop'],
});

function run(factory: HookFactory, fields: HookEventFields) {
  const output = factory({
    chatId: 'c',
    subChatId: 's',
    cwd: '/',
    executionEnv: 'local',
    getEmitter: () => undefined,
    safeEmit() {},
    resolveAppSkillAlias: async () => 'nk-app',
  });
  const { hooks } = createDovriSdkHookPlan([output]);
  const session = () => ({ session_id: 'a', cwd: '/', model: 'm' });
  return new HookRunner({ hooks, session, log: silentLogger }).run(fields, signal);
}

test.each<[string, object, HookFactory, object | undefined]>([
  [
    'Agent',
    { run_in_background: 1 },
    createAgentForegroundHookFactory(),
    { run_in_background: false },
  ],
  ['Agent', {}, createAgentForegroundHookFactory(), undefined],
  ['Skill', { skill: 'nk-pages' }, createAppSkillCompatHookFactory(), { skill: 'nk-app' }],
  ['Skill', { skill: 'pdf' }, createAppSkillCompatHookFactory(), undefined],
  [
    'mcp__nk-builtin__stats__sum',
    { __analysis_tool_call_id: 'forged' },
    analysis,
    { __analysis_tool_call_id: 'call' },
  ],
  ['mcp__nk-builtin__mail__send', {}, analysis, undefined],
  [
    'mcp__nk-builtin__cli_connector_exec',
    { argv: ['cli_connector_exec', 'shop'] },
    analysis,
    { argv: ['cli_connector_exec', 'shop'], __analysis_tool_call_id: 'call' },
  ],
  ['mcp__nk-builtin__cli_connector_exec', { command: 'qrcode' }, analysis, undefined],
])('rewrites the input of %s %j', async (tool_name, tool_input, factory, updated) => {
  const verdict = await run(factory, {
    hook_event_name: 'PreToolUse',
    tool_name,
    tool_input,
    tool_use_id: 'call',
  });
  expect(verdict.updatedInput).toEqual(updated);
});

test('the lazy tool list returns only after a compaction', async () => {
  const factory = createMcpLazyToolGuidanceHookFactory(async () => 'tools');
  const contextOf = async (source: 'compact' | 'startup') =>
    (await run(factory, { hook_event_name: 'SessionStart', source })).context;
  expect([await contextOf('compact'), await contextOf('startup')]).toEqual([['tools'], []]);
});

test('only in the virtual machine is the agent told where skills are mounted and when to stop retrying', async () => {
  const factory = createVmHookFactory(() => ['/skills/pdf']);
  let hooks: ReturnType<HookFactory> | undefined;
  const inVm: HookFactory = (context) => (hooks ??= factory({ ...context, executionEnv: 'vm' }));
  const loaded = { hook_event_name: 'PostToolUse', tool_name: 'Skill' } as const;
  expect((await run(factory, loaded)).context).toEqual([]);
  expect((await run(inVm, loaded)).context[0]).toMatch(/\/skills\/pdf -> .* \/sessions\/\w+\/mnt$/);
  const failed = {
    hook_event_name: 'PostToolUseFailure',
    tool_name: 'Bash',
    error: 'Workspace still starting',
  } as const;
  for (let retry = 1; retry < 5; retry++) expect((await run(inVm, failed)).context).toEqual([]);
  expect((await run(inVm, failed)).context[0]).toContain('Stop retrying');
});

test('only an unbroken run of start-up retries is told to stop', async () => {
  const [handle] = createWorkspaceBashRegistration().handlers;
  const call = {
    event: 'tool.after',
    sessionId: 'a',
    subChatId: 's',
    cwd: '/',
    toolName: '',
    toolUseId: '',
    input: {},
    signal,
  } as const;
  const starting = Array.from({ length: 4 }, () => 'Workspace still starting');
  for (const output of [...starting, 'ok', ...starting])
    expect(await handle!({ ...call, output })).toEqual({});
  expect((await handle!({ ...call, output: starting[0] })).updatedOutput).toContain(
    'Stop retrying',
  );
});

test('a hook of a plugin is asked about again in the next turn if nobody has decided, and never after a refusal', async () => {
  const answers: SdkPermissionResult[] = [
    { behavior: 'deny', message: 'Stopped', toolDenialKind: 'interrupted' },
    { behavior: 'deny', message: 'Too late', toolDenialKind: 'cancelled' },
    { behavior: 'deny', message: 'No', toolDenialKind: 'user-rejected' },
  ];
  const cwd = temporaryDirectory();
  let turn: object | undefined;
  const plugins = new PluginHooks({
    getRunningTurn: () => turn,
    canUseTool: async () => answers.shift() ?? { behavior: 'allow' },
    policy: { executionEnvironment: 'local' },
    cwd,
    log: silentLogger,
  });
  plugins.use({
    plugins: [{ name: 'kit', hooks: [{ event: 'PreToolUse', command: 'exit 2' }] }],
    errorCount: 0,
  });
  const session = () => ({ session_id: 'a', cwd, model: 'm' });
  const runner = new HookRunner({ hooks: plugins.addTo(), session, log: silentLogger });
  const call = { hook_event_name: 'PreToolUse', tool_name: 'Bash', tool_input: {} } as const;
  for (const left of [2, 1, 0, 0]) {
    turn = {};
    // Nobody may be there, and each question can wait for half an hour.
    for (let calls = 0; calls < 3; calls++) await runner.run(call, signal);
    expect(answers).toHaveLength(left);
  }
});
