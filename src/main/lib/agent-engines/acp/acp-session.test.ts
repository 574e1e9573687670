import path from 'node:path';
import { describe, expect, it } from 'vitest';
import { eventually } from '#test/eventually.ts';
import { isRunning } from '#test/processes.ts';
import type { EngineInteractionResponse } from '../events/engine-interaction.ts';
import type { EngineModelEndpoint } from '../events/engine-session.ts';
import type { AcpEngineSession } from './acp-engine-session.ts';
import { buildAcpPromptContent } from './open-session.ts';
import { addEngineSessionDirectories } from '../events/session-directories.ts';
import { createEngineFixture } from './test/engine-fixture.ts';

const model: EngineModelEndpoint = {
  apiProtocol: 'openai-chat',
  baseUrl: 'http://127.0.0.1:9/v1',
  apiKey: 'key',
  modelId: 'model',
};

function scripted(engineId = 'zid', ...args: string[]) {
  const script = path.join(import.meta.dirname, 'test', 'scripted-agent.mjs');
  return createEngineFixture({ engineId, binaryPath: process.execPath, args: [script, ...args] });
}

async function answerTo(session: AcpEngineSession, text: string): Promise<string> {
  let answer = '';
  const unsubscribe = session.subscribe((event) => {
    if (event.type === 'TextDelta') answer += event.delta;
  });
  await session.prompt({ text });
  unsubscribe();
  return answer;
}

describe('failures', { timeout: 30_000 }, () => {
  it('reports a crash once, closes what was open, and ends the descendants', async () => {
    const fixture = scripted();
    const { session, events, eventsOf } = await fixture.open({ model });

    const { failure } = await session.prompt({ text: 'crash' });

    expect(failure).toMatchObject({
      kind: 'process-exited',
      safeMessage: 'The engine stopped unexpectedly (exit status 3)',
    });
    expect(events.map(({ type }) => type).join(' ')).toBe(
      'RunStatusUpdated TextStart TextDelta TextDone ToolCallStart ToolCallCancelled RunStatusUpdated RunError',
    );
    expect(eventsOf('RunError')[0]?.code).toBe('3');
    expect(isRunning(Number(eventsOf('TextDelta')[0]?.delta))).toBe(false);
    expect(fixture.diagnostics).toContainEqual(
      expect.objectContaining({ code: 3, stderrTail: 'fatal: token=[REDACTED]' }),
    );
    expect(await session.prompt({ text: 'report' })).toMatchObject({
      failure: { kind: 'process-exited' },
    });
  });

  it('stops an engine that closes its output but lives on', async () => {
    const fixture = scripted();
    const { session } = await fixture.open({ model });

    expect((await session.prompt({ text: 'close-output' })).failure).toMatchObject({
      phase: 'transport',
      source: { code: 'stdout-closed' },
    });
    expect(fixture.diagnostics).toContainEqual(
      expect.objectContaining({ message: 'engine run failed', exitAttribution: 'timeout' }),
    );
    expect(isRunning(session.pid!)).toBe(false);
  });

  it('stops an engine that ignores a cancellation', async () => {
    const { session, eventsOf } = await scripted().open({ model });
    const abort = new AbortController();
    const running = session.prompt({ text: 'hang' }, { signal: abort.signal });
    await expect(session.prompt({ text: 'report' })).rejects.toMatchObject({
      code: 'ENGINE_RUN_ACTIVE',
    });

    abort.abort();

    expect(await running).toMatchObject({ stopReason: 'cancelled' });
    expect([
      eventsOf('RunFinished').length,
      eventsOf('RunError').length,
      session.isReusable,
    ]).toEqual([1, 0, false]);
    await eventually(() => isRunning(session.pid!)).toBe(false);
  });

  it('explains a start that fails', async () => {
    const crashing = scripted('zid', '--crash');
    await expect(crashing.open({ model })).rejects.toMatchObject({
      failure: { kind: 'process-exited', phase: 'initialize' },
      cause: {
        message: expect.stringContaining(
          '--- engine stderr (last 1 lines) ---\ncannot open the database',
        ),
      },
    });
    expect(crashing.leases.size).toBe(0);

    const homeless = scripted();
    await expect(
      homeless.open({ model, workingDir: path.join(homeless.root, 'gone') }),
    ).rejects.toMatchObject({
      failure: { source: { namespace: 'engine-process-launch', code: 'ENOENT' } },
    });
    expect(homeless.diagnostics[0]).toMatchObject({
      binaryPathState: 'file',
      workingDirState: 'missing',
      entrypointState: 'file',
    });
  });
});

describe('requests of the engine', () => {
  const options = [
    { optionId: '', kind: 'allow_once' },
    { optionId: 'always', kind: 'allow_always' },
    { optionId: 'no', kind: 'reject_once' },
  ];
  const permission = {
    method: 'session/request_permission',
    params: {
      options,
      toolCall: { toolCallId: 'call', name: 'read_file', rawInput: { absolute_path: '/a' } },
    },
  };
  const selected = (optionId: string) => ({ outcome: { outcome: 'selected', optionId } });
  const cancelled = { outcome: { outcome: 'cancelled' } };
  const denial = { kind: 'user-rejected', message: 'No' } as const;
  const questions = [{ id: 'a', question: 'Which?' }, { question: 'Why?' }];
  const form = (properties: object) => ({
    method: 'elicitation/create',
    params: { mode: 'form', message: 'Fill in', requestedSchema: { properties } },
  });

  it.for<[string, string, object, EngineInteractionResponse | Error, object]>([
    ['an approval', 'zid', permission, { action: 'approve' }, selected('always')],
    ['a lasting rejection', 'zid', permission, { action: 'reject-always', denial }, selected('no')],
    ['a handler that fails', 'zid', permission, new Error('broken'), cancelled],
    [
      'a changed input that the engine would ignore',
      'zid',
      permission,
      { action: 'approve', updatedInput: { absolute_path: '/b' } },
      selected('no'),
    ],
    [
      'a changed input, in native names',
      'vudivadaz',
      permission,
      { action: 'approve', updatedInput: { file_path: '/b' } },
      { ...selected('always'), _meta: { nuvikwork: { updatedInput: { absolute_path: '/b' } } } },
    ],
    [
      'questions',
      'zid',
      { method: '_nuvikwork/question', params: { toolCallId: 'q', questions } },
      { action: 'answer', answers: { 'q:a': 'yes' } },
      { answers: [['yes'], []] },
    ],
    [
      'questions inside a permission request',
      'vudivadaz',
      {
        ...permission,
        params: {
          options,
          toolCall: { toolCallId: 'q', kind: 'ask_user_question', rawInput: { questions } },
        },
      },
      { action: 'answer', answers: { 'q:0': ['x', 'y'] } },
      { ...selected('always'), answers: { 0: 'x, y', 1: '' } },
    ],
    [
      'a form',
      'zid',
      form({ age: { type: 'integer' } }),
      { action: 'submit', values: { age: 3 } },
      { action: 'accept', content: { age: 3 } },
    ],
    [
      'a malformed form',
      'zid',
      form({ tags: { type: 'array', items: {} } }),
      { action: 'accept' },
      { code: -32_602, message: 'ACP elicitation array field has no supported options' },
    ],
    [
      'an unknown method',
      'zid',
      { method: 'terminal/create' },
      { action: 'approve' },
      { code: -32_601, message: 'Method not found: terminal/create' },
    ],
  ])('answers %s', async ([, engineId, request, response, expected]) => {
    const { session } = await scripted(engineId).open({ model }, async () => {
      if (response instanceof Error) throw response;
      return response;
    });
    expect(JSON.parse(await answerTo(session, `ask ${JSON.stringify(request)}`))).toEqual(expected);
  });

  it('withdraws an open request when the turn is cancelled', async () => {
    const signals: AbortSignal[] = [];
    const { session } = await scripted().open(
      { model },
      (_request, { signal }) => new Promise(() => signals.push(signal)),
    );
    const answer = answerTo(session, `ask ${JSON.stringify(permission)}`);
    await eventually(() => signals.length).toBe(1);

    await session.cancel();

    expect([JSON.parse(await answer), signals[0]?.aborted, session.isReusable]).toEqual([
      cancelled,
      true,
      true,
    ]);
  });
});

it('orders the blocks of a prompt and leaves out a blank text', () => {
  const media = { data: 'AA==', mimeType: 'x/y' };
  const input = {
    audios: [media],
    images: [media],
    resourceLinks: [{ uri: 'file:///a', name: 'a' }],
  };
  expect(buildAcpPromptContent({ ...input, text: ' a' }).map(({ type }) => type)).toEqual([
    'resource_link',
    'image',
    'audio',
    'text',
  ]);
  expect(buildAcpPromptContent({ images: [media], text: ' \n' })).toStrictEqual([
    { type: 'image', ...media },
  ]);
});

describe('extensions', () => {
  it('keeps a fork apart from its parent, and deletes it when it closes', async () => {
    const { session, events } = await scripted().open({ model });
    const fork = await session.fork();

    expect(await answerTo(fork, 'report')).toContain('session/fork');
    await fork.close();

    expect([events, fork.isReusable]).toEqual([[], false]);
    expect(await answerTo(session, 'report')).toContain('session/close session/delete');
  });

  it('offers suggestions and jobs on the context of the latest prompt', async () => {
    const { session } = await scripted().open({ model });
    const suggestions: unknown[] = [];
    session.onPromptSuggestion((suggestion) => suggestions.push(suggestion));
    const source = { turnId: 'turn', requestSetId: 'set' };
    const { parentContext } = await session.prompt({ text: 'report' }, { runId: 'run', source });
    const job = { snapshot: parentContext!, jobId: 'job', attemptId: 'attempt' };

    expect(suggestions).toEqual([{ suggestion: 'Go on', sourcePromptId: 'run' }]);
    expect(
      await session.runParentContext({ ...job, instruction: 'suggest', executionId: 'one' }),
    ).toBe('snapshot');

    session.runParentContext({ ...job, instruction: 'hang', executionId: 'two' }).catch(() => {});
    await Promise.all(['one', 'two', 'two'].map((id) => session.cancelParentContext(id)));
    expect((await answerTo(session, 'report')).match(/parent_context\/cancel/g)).toHaveLength(1);
  });

  it('adds directories to the live session, unless it is replaced meanwhile', async () => {
    const { session } = await scripted().open({ model });
    let live: AcpEngineSession | undefined = session;
    const host = { getEngineSession: () => live, getActiveEngineSessionScope: () => 'scope' };
    const add = () => addEngineSessionDirectories('chat', ['/more'], host);

    expect(await add()).toEqual({ status: 'applied', directories: ['/more'], scope: 'scope' });
    const adding = add();
    live = undefined;
    expect(await adding).toEqual({ status: 'next-turn', reason: 'replaced' });
    expect(await add()).toEqual({ status: 'next-turn', reason: 'missing-session' });
  });
});

it('lets a session end before its resident process is replaced', async () => {
  const fixture = scripted();
  const { session } = await fixture.open({ model, resident: true });
  fixture.pool.retire();
  expect(await answerTo(session, 'report')).toContain('session/prompt');
  await session.close();
  const { session: next } = await fixture.open({ model, resident: true });
  expect(next.pid).not.toBe(session.pid);
  await eventually(() => isRunning(session.pid!)).toBe(false);
});

it('opens a session on a resident process that no longer knows the idle one', async () => {
  const fixture = scripted('zid', '--forgets-sessions');
  const { session } = await fixture.open({ model, resident: true });
  await session.close();
  const { session: next } = await fixture.open({ model, resident: true });
  expect(next.pid).toBe(session.pid);
});

it('reuses a resident process and its idle session, but only for the same configuration', async () => {
  const fixture = scripted();
  const open = async (config = {}) =>
    (await fixture.open({ model, resident: true, ...config })).session;
  const first = await open();
  await first.close();

  const resumed = await open({ resumeSessionId: first.harnessSessionId });
  expect([resumed.pid, resumed.resumed]).toEqual([first.pid, true]);
  await resumed.close();
  const other = await open({ model: { ...model, apiKey: 'another' } });
  const fresh = await open();
  expect(other.pid).not.toBe(first.pid);
  expect(await answerTo(fresh, 'report')).toBe(
    'initialize session/new session/close session/new session/prompt',
  );

  const shutdown = fixture.pool.shutdown();
  expect(fixture.pool.shutdown()).toBe(shutdown);
  await shutdown;
  expect([isRunning(first.pid!), isRunning(other.pid!), fresh.isReusable]).toEqual([
    false,
    false,
    false,
  ]);
});
