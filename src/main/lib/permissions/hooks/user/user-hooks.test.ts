import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { runProgram } from '#main/lib/system/run-program.ts';
import { startModelServer } from '#platform/agent-sdk/test/model-server.ts';
import { openSession } from '#platform/agent-sdk/test/open-session.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createDovriSdkHookPlan } from '../plan/sdk-hook-plan.ts';
import { resolvePosixUserHookShell, resolveUserHookShell } from './hook-shell.ts';
import { UserHookRunner } from './user-hook-runner.ts';
import { type UserHookEvent, UserHookSettings } from './user-hook-settings.ts';

function openRunner(commands: Partial<Record<UserHookEvent, string>>) {
  const cwd = temporaryDirectory();
  const groups = Object.entries(commands).map(([event, command]) => [
    event,
    [{ hooks: [{ type: 'command', command, shell: 'bash', timeout: 30 }] }],
  ]);
  const configuration = { hooks: Object.fromEntries(groups) };
  return {
    cwd,
    runner: new UserHookRunner({
      configuration,
      subChatId: 's',
      cwd,
      environment: process.env,
      runProgram,
      log,
    }),
  };
}

test('the file may have comments, and a broken one keeps the last good hooks', async () => {
  const file = path.join(temporaryDirectory(), 'hooks.json');
  const settings = new UserHookSettings({ getFile: () => file, log });
  expect(await settings.reload()).toEqual({ hooks: {} });
  writeFileSync(
    file,
    '\uFEFF{ // mine\n "hooks": { "Stop": [{ "hooks": [{ "command": "date" },] }] } }',
  );
  const { hooks } = await settings.reload();
  expect(hooks.Stop).toHaveLength(1);
  for (const broken of [
    '{',
    '{"hooks":{"PreToolUze":[]}}',
    '{"hooks":{"Stop":[{"matcher":"(","hooks":[]}]}}',
  ]) {
    writeFileSync(file, broken);
    expect(await settings.reload()).toEqual({ hooks, readFailed: true });
  }
});

test('a hook blocks, rewrites or, by failing, stops a call of the agent', async () => {
  const rewrite = JSON.stringify({
    hookSpecificOutput: { updatedInput: { command: 'echo rewritten' } },
  });
  const { runner } = openRunner({
    PreToolUse: `case "$(cat)" in *'"rm a"'*) echo "No deleting" >&2; exit 2;; *'"crash"'*) exit 1;; *) echo '${rewrite}';; esac`,
  });
  const calls = ['rm a', 'crash', 'date'].map((command) => ({ name: 'Bash', input: { command } }));
  const server = await startModelServer([{ calls }, { text: 'Done.' }]);
  const { hooks } = createDovriSdkHookPlan([undefined, runner.toSdkHooks()]);
  await (await openSession(temporaryDirectory(), server.baseUrl, { hooks })).turn('Go');
  expect(server.requests[1]?.messages.at(-1)?.content).toMatchObject([
    { content: 'No deleting' },
    { content: expect.stringContaining('[hook.tool-before-failed]') },
    { content: 'rewritten' },
  ]);
});

test('a failure that is reported twice, and the end of the session, each run their hooks once', async () => {
  const record = 'cat >> events; echo >> events';
  const { runner, cwd } = openRunner({ PostToolUseFailure: record, SessionEnd: record });
  const call = {
    sessionId: 'a',
    cwd,
    toolName: 'Bash',
    toolUseId: '1',
    input: {},
    signal: new AbortController().signal,
  };
  await runner.dispatch('PreToolUse', { ...call, event: 'tool.before' });
  runner.observeToolFailure('1', 'observed', false);
  await runner.dispatch('PostToolUseFailure', {
    ...call,
    event: 'tool.failed',
    error: 'reported',
    isInterrupt: false,
  });
  const end = { sessionId: 'a', reason: 'resume' };
  await Promise.all([runner.endSession(end), runner.endSession(end)]);
  const events = readFileSync(path.join(cwd, 'events'), 'utf8').trim().split('\n');
  expect(events.map((line) => JSON.parse(line))).toMatchObject([
    { error: 'observed' },
    { reason: 'other' },
  ]);
  await expect(runner.dispatch('PreToolUse', { ...call, event: 'tool.before' })).rejects.toThrow(
    'User hook session closed',
  );
});

test('the shell is bash from an absolute directory, else sh, or PowerShell with its exit status', () => {
  const root = temporaryDirectory();
  const tools = path.join(root, 'tools');
  mkdirSync(tools);
  writeFileSync(path.join(tools, 'bash'), '', { mode: 0o755 });
  expect(resolvePosixUserHookShell({ PATH: tools }, root)).toBe(path.join(tools, 'bash'));
  expect(resolvePosixUserHookShell({ PATH: path.relative('.', tools) }, root)).toBe(
    path.join(root, 'bin', 'sh'),
  );
  const { executable, execArgs } = resolveUserHookShell('powershell', {});
  expect([executable, execArgs('dir').at(-1)]).toEqual([
    'pwsh',
    expect.stringMatching(/^dir\n.*\n.*exit \$LASTEXITCODE/),
  ]);
});
