import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import type { HookCallback } from '#platform/agent-sdk/hooks.ts';
import type { ModelRetry } from '#platform/agent-sdk/options.ts';
import { startModelServer } from '#platform/agent-sdk/test/model-server.ts';
import type { RunShellCommand } from '#platform/agent-sdk/tools/shell-command.ts';
import { errorMessage } from '#shared/errors.ts';
import type {
  SdkMessage,
  SdkResultMessage,
  SdkUserMessage,
} from '#shared/model-api/sdk-messages.ts';
import { eventually } from '#test/eventually.ts';
import { type HeldCommand, holdCommand } from '#test/held-command.ts';
import { isRunning } from '#test/processes.ts';
import { CustomModelService } from '../custom-models/custom-model-service.ts';
import { readTerminalEngineFailure } from '../failures/engine-failure-error.ts';
import { createTestEngines, type TestEngines } from '../test/engines.ts';
import type { MainSessionStart } from './open-runtime.ts';
import type { QueryRuntime } from './query-runtime.ts';
import type { RuntimeTurn, TurnListener } from './runtime-turn.ts';

async function start(
  engines: TestEngines,
  more: Partial<MainSessionStart> = {},
): Promise<QueryRuntime> {
  const { asUser, directory, routes, runtimes } = engines;
  return asUser(async () =>
    runtimes.startMainSessionQueryRuntime({
      subChatId: 'sub-chat',
      sessionId: 'session-1',
      resume: false,
      cwd: path.join(directory, 'work'),
      additionalDirectories: [],
      model: await routes.resolveSessionRoute('sub-chat'),
      agent: { canUseTool: async () => ({ behavior: 'allow' }) },
      ...more,
    }),
  );
}

function submit(
  runtime: QueryRuntime,
  text: string,
  more: Partial<TurnListener> = {},
): RuntimeTurn {
  return runtime.submitTurn({
    hostTurnId: `turn: ${text}`,
    message: userMessage(text),
    ...more,
  });
}

function userMessage(text: string): SdkUserMessage & { uuid: string } {
  const message = { role: 'user' as const, content: text };
  return { type: 'user', uuid: text, parent_tool_use_id: null, message };
}

/** Reads the turn to its end and completes it. */
async function finish(runtime: QueryRuntime, turn: RuntimeTurn): Promise<SdkResultMessage> {
  const messages: SdkMessage[] = [];
  for await (const message of turn.output) messages.push(message);
  runtime.completeTurn(turn);
  const results = messages.filter((message) => message.type === 'result');
  expect(results).toEqual([messages.at(-1)]);
  return results[0]!;
}

test('one agent answers turn after turn, with the model chosen last', async () => {
  const engines = await createTestEngines();
  const { account, asUser, runtimes, routes } = engines;
  account.backend.models.arrange([{ text: 'One.' }, { text: 'Two.' }]);
  const runtime = await start(engines);
  expect((await finish(runtime, submit(runtime, 'first'))).result).toBe('One.');
  expect(runtime.toolCallIdentity.isActingFor('turn: second')).toBe(true);

  const model = await asUser(() => routes.resolveSessionRoute('sub-chat'));
  asUser(() => {
    expect(runtimes.getReusableMainSessionQueryRuntime('sub-chat', 'another')).toBeUndefined();
    expect(runtimes.getReusableMainSessionQueryRuntime('sub-chat', 'session-1')).toBe(runtime);
    const route = { ...model.route, modelId: 'other' };
    runtimes.setMainSessionSelectedModel('sub-chat', { ...model, route });
    expect(runtimes.pushMainSessionReminder('sub-chat', ' It rains. ')).toBe(true);
  });
  const second = submit(runtime, 'second');
  expect(() => submit(runtime, 'third')).toThrow('QueryRuntime already has a running turn');
  expect((await finish(runtime, second)).result).toBe('Two.');

  expect(engines.streamRecords.slice(0, 2)).toMatchObject([
    { phase: 'started', runId: 'turn: first', messageCount: 0 },
    { phase: 'completed', clientRequestId: 'turn: first', lastMessageType: 'result' },
  ]);
  const [asked, askedAgain] = modelRequests(engines);
  expect(asked).toMatchObject({ model: 'practice' });
  expect(JSON.stringify(asked)).toMatch(/User environment — UI language: .*first/);
  expect(askedAgain).toMatchObject({ model: 'other' });
  expect(JSON.stringify(askedAgain)).toMatch(/first.*One\..*It rains\..*second/);
});

test('the tools that load on demand are listed once, and a model change needs a stored route', async () => {
  const engines = await createTestEngines();
  engines.account.backend.models.arrange([{ text: 'One.' }, { text: 'Two.' }]);
  const runtime = await start(engines, { buildToolListReminder: () => 'mcp__mail__send' });
  await finish(runtime, submit(runtime, 'first'));
  await finish(runtime, submit(runtime, 'second'));
  const mentions = modelRequests(engines).map((request) =>
    JSON.stringify(request).match(/mcp__mail__send/g),
  );
  expect(mentions).toEqual([['mcp__mail__send'], ['mcp__mail__send']]);

  getDatabase().update(subChats).set({ ext: null }).run();
  expect(() =>
    engines.asUser(() => engines.runtimes.setMainSessionSelectedModel('sub-chat', runtime.model)),
  ).toThrow('Complete session model execution route is unavailable');
});

test('plugins load again as the identity of the conversation', async () => {
  const engines = await createTestEngines();
  const owners: unknown[] = [];
  const loadPlugins = async () => {
    owners.push(getChatIdentityScope());
    return { plugins: [], errorCount: 0 };
  };
  const agent = { canUseTool: async () => ({ behavior: 'allow' as const }), loadPlugins };
  const runtime = await start(engines, { agent });
  await eventually(() => owners.length).toBe(1);
  // Whatever changes during a reload needs only one more.
  for (const reason of ['tools-changed', 'skills-changed', 'tools-changed']) {
    engines.runtimes.reloadMainSessionPlugins(reason);
  }
  await eventually(() => owners.length).toBe(3);
  await runtime.reloadPlugins();
  expect(owners).toEqual(Array.from({ length: 4 }, () => runtime.identityScope));
});

test('a stop is reported once the running command is gone', async () => {
  const engines = await createTestEngines();
  const { account, asUser, directory, runtimes } = engines;
  const input = { command: 'sleep 600 & echo $! > child; wait' };
  account.backend.models.arrange([{ toolCalls: [{ name: 'Bash', input }] }, { text: 'Go on.' }]);
  const runtime = await start(engines);
  const turn = submit(runtime, 'Wait.');
  const result = finish(runtime, turn);
  const readChild = () => Number(readFileSync(path.join(directory, 'work/child'), 'utf8'));
  await eventually(readChild).toBeGreaterThan(0);
  const child = readChild();
  expect(await asUser(() => runtimes.terminateMainSessionTurn('sub-chat'))).toBe(true);
  expect(isRunning(child)).toBe(false);
  expect((await result).terminal_reason).toBe('interrupted');
  expect((await finish(runtime, submit(runtime, 'And now?'))).result).toBe('Go on.');
});

test('a stop that cannot be confirmed is not reported as one', async () => {
  const engines = await createTestEngines();
  const { account, asUser, runtimes } = engines;
  const input = { command: 'true' };
  account.backend.models.arrange([{ toolCalls: [{ name: 'Bash', input }] }]);
  const runShellCommand = vi.fn<RunShellCommand>(() => new Promise(() => {}));
  const runtime = await start(engines, {
    agent: { canUseTool: async () => ({ behavior: 'allow' }), runShellCommand },
  });
  const turn = submit(runtime, 'Wait.');
  await eventually(() => runShellCommand).toHaveBeenCalled();

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const stopped = asUser(() => runtimes.terminateMainSessionTurn('sub-chat'));
  await vi.advanceTimersByTimeAsync(5000);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await stopped).toBe(false);
  expect(turn.output.isClosed).toBe(true);
  expect(runtimes.isMainSessionPhysicallyStopped('sub-chat')).toBe(false);
  // The agent still works on the stopped turn, so its tool calls must not run for the next one.
  expect(runtime.toolCallIdentity.isActingFor('turn: Next.')).toBe(false);
  const restarted = start(engines).catch(readTerminalEngineFailure);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await restarted).toMatchObject({ reason: 'engine-cleanup-failed' });
});

test('a start that hangs can be stopped', async () => {
  const engines = await createTestEngines();
  const hang = vi.fn<HookCallback>(() => new Promise(() => {}));
  const hooks = { SessionStart: [{ hooks: [hang] }] };
  const starting = start(engines, { agent: { hooks } }).catch(errorMessage);
  await eventually(() => hang).toHaveBeenCalled();
  await expect(start(engines)).rejects.toThrow('Main session runtime is already initializing');
  const { asUser, runtimes } = engines;
  expect(await asUser(() => runtimes.terminateMainSessionTurn('sub-chat'))).toBe(true);
  expect(await starting).toContain('aborted');
  expect(runtimes.isMainSessionPhysicallyStopped('sub-chat')).toBe(true);
});

test.each(['/models/v1/keys', '/v1/messages'])(
  'a lost connection to %s is tried again',
  async (at) => {
    const engines = await createTestEngines();
    const { models, faultInjector } = engines.account.backend;
    await engines.asUser(() => engines.routes.resolveSessionRoute('sub-chat'));
    faultInjector.arrange([
      { path: at, end: 'cut' },
      { path: at, end: 'cut' },
    ]);
    models.arrange([{ text: 'Here I am.' }]);
    const runtime = await start(engines);
    const onModelRetry = vi.fn<(retry: ModelRetry) => void>();
    const result = await finish(runtime, submit(runtime, 'Hello?', { onModelRetry }));
    expect(result.result).toBe('Here I am.');
    expect(onModelRetry.mock.calls.at(0)).toMatchObject([{ nextAttempt: 2 }]);
  },
);

test('a turn survives revoked keys but not a sign-out', async () => {
  const engines = await createTestEngines();
  const { accounts, models } = engines.account.backend;
  const runtime = await start(engines);
  accounts.expireTokens();
  models.arrange([{ text: 'Still here.' }]);
  expect((await finish(runtime, submit(runtime, 'Hello?'))).result).toBe('Still here.');
  await engines.account.manager.logout();
  expect(() => submit(runtime, 'And now?')).toThrow('IDENTITY_SCOPE_STALE');
  await engines.runtimes.closeMainSessionsOfOthers(undefined);
  expect(runtime.isClosed).toBe(true);
});

test('an own-key model serves named sub-agents and passive runs too', async () => {
  const engines = await createTestEngines();
  const { asUser, routes, runtimes } = engines;
  const build = holdCommand();
  const task = { subagent_type: 'counter', description: 'Count', prompt: 'Count the files.' };
  const { baseUrl: address, received } = await startModelServer([
    { text: 'OK' },
    { calls: [{ name: 'Agent', input: task }] },
    { text: 'Three files.' },
    { calls: [{ name: 'Bash', input: { command: build.command, run_in_background: true } }] },
    { text: 'It builds.' },
    { text: 'It is built.' },
  ]);
  await asUser(async () => {
    const saved = await new CustomModelService(engines.customModelDeps).save({
      address,
      apiKey: '',
      format: 'openai',
      model: 'served',
      contextWindow: 128_000,
      isVl: false,
      isReasoning: false,
    });
    await routes.switchModel({
      subChatId: 'sub-chat',
      targetModeKey: (saved as { key: string }).key,
    });
  });
  const begun = vi.fn<(runtime: QueryRuntime) => void>();
  runtimes.setMainSessionPassiveTurnHandler(begun);
  const counter = { description: 'Counts', prompt: 'You count.', model: 'default' };
  const runtime = await start(engines, {
    agent: { canUseTool: async () => ({ behavior: 'allow' }), agents: { counter } },
  });

  expect((await finish(runtime, submit(runtime, 'Count and build.'))).result).toBe('It builds.');
  expect(received[2]?.text).toContain('You count.');
  build.end();
  await eventually(() => begun).toHaveBeenCalledWith(runtime);
  const passive = runtime.takePassiveTurn({ hostTurnId: 'passive' })!;
  expect((await finish(runtime, passive)).result).toBe('It is built.');
});

test('passive output becomes its own turn or the start of the next one', async () => {
  const engines = await createTestEngines();
  const [first, second] = [holdCommand(), holdCommand()];
  const build = ({ command }: HeldCommand) => ({
    toolCalls: [{ name: 'Bash', input: { command, run_in_background: true } }],
  });
  engines.account.backend.models.arrange([
    build(first),
    { text: 'It builds.' },
    { text: 'It is built.' },
    build(second),
    { text: 'It builds again.' },
    { text: 'Built again.' },
    { text: 'You are welcome.' },
  ]);
  const begun = vi.fn<(runtime: QueryRuntime) => void>();
  engines.runtimes.setMainSessionPassiveTurnHandler(begun);
  const runtime = await start(engines);

  await finish(runtime, submit(runtime, 'Build it.'));
  expect(runtime.hasBackgroundTasks).toBe(true);
  const release = () => engines.runtimes.releaseMainSessionForHarnessChange('sub-chat');
  expect([await engines.asUser(release), runtime.isClosed]).toEqual([false, false]);
  first.end();
  await eventually(() => begun).toHaveBeenCalledWith(runtime);
  const passive = runtime.takePassiveTurn({ hostTurnId: 'passive' })!;
  expect((await finish(runtime, passive)).result).toBe('It is built.');

  await finish(runtime, submit(runtime, 'Once more.'));
  second.end();
  await eventually(() => begun).toHaveBeenCalledTimes(2);
  const next = submit(runtime, 'Thanks.');
  const said: string[] = [];
  for await (const message of next.output) {
    if (message.type === 'assistant') said.push(JSON.stringify(message.message.content));
  }
  expect(said.join()).toMatch(/Built again\..*You are welcome\./);
  expect(runtime.takePassiveTurn({ hostTurnId: 'late' })).toBeUndefined();
  expect([await engines.asUser(release), runtime.isClosed]).toEqual([true, true]);
});

test('a steered message is handled by the running turn or refused', async () => {
  const engines = await createTestEngines();
  const { account, asUser, runtimes } = engines;
  const { command, begun, end } = holdCommand();
  const input = { command };
  account.backend.models.arrange([{ toolCalls: [{ name: 'Bash', input }] }, { text: 'In red.' }]);
  const runtime = await start(engines);
  const turn = submit(runtime, 'Paint it.');
  await begun();
  const outcome = { onHandled: vi.fn<() => void>(), onUnhandled: vi.fn<() => void>() };
  const steer = (uuid: string): boolean =>
    asUser(() =>
      runtimes.steerMainSessionTurn('sub-chat', turn.hostTurnId, userMessage(uuid), outcome),
    );
  expect(steer('red')).toBe(true);
  end();
  await finish(runtime, turn);
  expect(outcome.onHandled).toHaveBeenCalledOnce();
  expect(outcome.onUnhandled).not.toHaveBeenCalled();
  expect(steer('too late')).toBe(false);
});

test('a steered message that the agent has not read when the user stops it is not handled', async () => {
  const engines = await createTestEngines();
  const { account, asUser, runtimes } = engines;
  const { command, begun } = holdCommand();
  const input = { command };
  account.backend.models.arrange([{ toolCalls: [{ name: 'Bash', input }] }, { text: 'In blue.' }]);
  const runtime = await start(engines);
  const turn = submit(runtime, 'Paint it.');
  await begun();
  const outcome = { onHandled: vi.fn<() => void>(), onUnhandled: vi.fn<() => void>() };
  await asUser(async () => {
    runtimes.steerMainSessionTurn('sub-chat', turn.hostTurnId, userMessage('red'), outcome);
    expect(await runtimes.terminateMainSessionTurn('sub-chat')).toBe(true);
  });
  expect(outcome.onUnhandled).toHaveBeenCalledExactlyOnceWith('steer_cancelled', expect.anything());
  expect(outcome.onHandled).not.toHaveBeenCalled();
  await finish(runtime, submit(runtime, 'blue'));
  expect(JSON.stringify(modelRequests(engines).at(-1))).not.toContain('"red"');
});

function modelRequests({ account }: TestEngines): unknown[] {
  const { received } = account.backend.faultInjector;
  return received.filter(({ path: at }) => at === '/v1/messages').map(({ body }) => body);
}
