import { mkdirSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { AgentTurnEvent } from '#shared/chat-session/agent-turn-events.ts';
import { CodedError } from '#shared/errors.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { DesktopTasks } from './desktop-tasks.ts';
import { DesktopTaskRuntime, type TaskTurn } from './desktop-task-runtime.ts';
import { validateScreenshots, viewIssue } from './issue-view.ts';
import {
  resolveControlWorkspaceMode,
  resolveDesktopLocalProject,
  resolveDesktopWorkingDirectories,
} from './session-resolution.ts';

function createRuntime() {
  const turns = new Map<string, TaskTurn>();
  const state = { identity: 'ann', actions: [] as unknown[] };
  let emit: (sessionId: string, event: AgentTurnEvent) => void = () => {};
  let start: () => Promise<unknown> = async () => {};
  const runtime = new DesktopTaskRuntime({
    running: (sessionId) => turns.get(sessionId),
    identity: () => state.identity,
    session() {},
    actions: () => state.actions,
    prepare: async () => () => start(),
    subscribe(listener) {
      emit = listener;
      return () => {};
    },
  });
  onTestFinished(() => runtime.dispose());
  const run = (taskId: string, work: () => Promise<unknown>) => {
    start = work;
    const sessionId = `session of ${taskId}`;
    runtime.reserve(sessionId);
    const request = { prompt: 'Go' };
    return runtime.prepareTask(sessionId, request, taskId, state.identity, 'print', () => {});
  };
  return {
    runtime,
    turns,
    state,
    run,
    emit: (id: string, event: AgentTurnEvent) => emit(id, event),
  };
}

test('forgets the oldest ended task for a new one, but never a running one', async () => {
  const { runtime } = createRuntime();
  const tasks = Array.from({ length: 64 }, (_, index) => runtime.add(`${index}`, 's', 'ann'));
  expect(() => runtime.add('more', 's', 'ann')).toThrow('Too many active desktop tasks');
  const createSession = vi.fn<() => Promise<never>>();
  await expect(runtime.startOnce('more', 'print', createSession)).rejects.toThrow('Too many');
  expect(createSession).not.toHaveBeenCalled();
  tasks[5]!.state = 'completed';
  runtime.add('more', 's', 'ann');
  expect(() => runtime.get('5')).toThrow('not retained');
  expect(() => runtime.add('more', 's', 'ann')).toThrow('Request ID is already in use');
});

test('bounds the log of a task, and its sequence numbers go on', () => {
  const { runtime } = createRuntime();
  const task = runtime.add('one', 's', 'ann');
  for (let index = 0; index < 600; index++) runtime.append(task, { type: 'small' });
  expect([task.events.length, task.events[0]!.sequence, task.sequence]).toEqual([512, 89, 600]);
  runtime.append(task, { type: 'big', text: 'x'.repeat(100 * 1024) });
  expect(task.events.at(-1)!.event).toEqual({
    type: 'event.omitted',
    original_type: 'big',
    reason: 'payload_too_large',
  });
  for (let index = 0; index < 5; index++) {
    runtime.append(task, { type: 'large', text: 'é'.repeat(40 * 1024) });
  }
  expect(task.events).toHaveLength(3);
});

test('follows a turn until its answer, and shows what waits for the user', async () => {
  const { runtime, turns, state, run, emit } = createRuntime();
  let end = (): void => {};
  const task = await run('one', () => new Promise<void>((resolve) => (end = resolve)));
  const turn = {
    hostTurnId: 'turn',
    assistantMessageId: 'message',
    callerContext: { desktopTaskId: 'one' },
  };
  const read = () => runtime.view(runtime.get('one'));
  expect(read()).toMatchObject({ status: 'starting', terminal: false });
  turns.set(task.session_id, turn);
  state.actions = ['question'];
  expect(read()).toMatchObject({ status: 'waiting_for_input', turn_id: 'message' });
  emit(task.session_id, { type: 'turn.completed', turnId: 'another', finalText: 'No' });
  emit(task.session_id, { type: 'turn.completed', turnId: 'turn', finalText: 'Done' });
  end();
  expect(read()).toMatchObject({
    status: 'completed',
    terminal: true,
    actions: [],
    answer: 'Done',
    answer_is_final: true,
    answer_may_be_truncated: false,
  });
  state.identity = 'bob';
  expect(read).toThrow('not retained');
});

test.for([
  [async () => {}, 'unknown', undefined, 'task.ended_without_terminal_event'],
  [() => Promise.reject(new CodedError('SESSION_BUSY')), 'failed', 'SESSION_BUSY', 'turn.failed'],
  [
    () => Promise.reject(new Error('secret')),
    'failed',
    'Desktop task failed to start or execute',
    'turn.failed',
  ],
] as [() => Promise<unknown>, string, string | undefined, string][])(
  'keeps a task whose turn ended without an answer as "%s"',
  async ([work, status, error, event]) => {
    const { runtime, run } = createRuntime();
    const task = await run('one', work);
    await eventually(() => runtime.view(task).terminal).toBe(true);
    expect(runtime.view(runtime.get('one'))).toMatchObject({ status, ...(error && { error }) });
    expect(task.events.at(-1)!.event.type).toBe(event);
    // The session is free again.
    await eventually(() => {
      runtime.reserve(task.session_id);
      return true;
    }).toBe(true);
  },
);

test('starts a repeated request once, and refuses another one with its id', async () => {
  const { runtime, run } = createRuntime();
  let starts = 0;
  const start = () => {
    starts++;
    return run('one', () => new Promise(() => {}));
  };
  const once = (fingerprint: string) => runtime.startOnce('one', fingerprint, start);
  const [first, second] = await Promise.all([once('print'), once('print')]);
  expect([first === second, (await once('print')) === first, starts]).toEqual([true, true, 1]);
  await expect(once('other')).rejects.toMatchObject({ code: 'REQUEST_ID_CONFLICT' });
  expect(() => runtime.reserve(first.session_id)).toThrow('busy');
});

test('starts nothing more once the user has switched the control off', async () => {
  let creations = 0;
  const tasks = new DesktopTasks({
    creation: {
      async createChat() {
        creations++;
        throw new Error('Created');
      },
    },
    submitter: { submit: () => Promise.reject(new Error('Submitted')) },
    sessions: { getRunningTurn: () => undefined },
    turnEvents: { subscribe: () => () => {} },
    listPendingActions: () => [],
    getIdentityKey: () => '',
    workspaceModes: () => undefined,
  });
  const request = { request_id: 'one', prompt: 'Go', working_directories: [temporaryDirectory()] };
  const start = runWithTestIdentity(() => tasks.start(request));
  tasks.dispose();
  await expect(start).rejects.toThrow('aborted');
  expect(creations).toBe(0);
});

test('takes only existing directories and unhidden modes', async () => {
  const directory = temporaryDirectory();
  const link = path.join(directory, 'link');
  const real = path.join(directory, 'real');
  mkdirSync(real);
  symlinkSync(real, link);
  writeFileSync(path.join(directory, 'file'), '');
  expect(await resolveDesktopWorkingDirectories([link])).toEqual([real]);
  const many = Array.from({ length: 11 }, (_, index) => `/d${index}`);
  for (const [paths, code] of [
    [['work'], 'ROOT_PATH_INVALID'],
    [many, 'ROOT_PATH_LIMIT_EXCEEDED'],
    [[path.join(directory, 'file')], 'WORKING_DIRECTORY_UNAVAILABLE'],
  ] as const) {
    await expect(resolveDesktopWorkingDirectories(paths)).rejects.toMatchObject({ code });
  }
  const modes = {
    getWorkspaceModeById: (id: string) => (id === 'none' ? undefined : { hidden: id === 'hidden' }),
    isWorkspaceModeAvailableInRegistry: (id: string) => id === 'slides',
  };
  expect(resolveControlWorkspaceMode('slides', modes)).toBe('slides');
  expect(() => resolveControlWorkspaceMode('hidden', modes)).toThrow('Unknown or hidden');
  expect(() => resolveControlWorkspaceMode('none', modes)).toThrow('Unknown or hidden');
  expect(() => resolveControlWorkspaceMode('writing', modes)).toThrow('is not available');
});

beforeEach(() => void openTestDatabase());

test('reuses a project with the same name and directories', () =>
  runWithTestIdentity(async () => {
    const scope = testIdentityScope();
    const resolve = (projectName: string, ...workingDirectories: string[]) =>
      resolveDesktopLocalProject({ projectName, workingDirectories }, scope, () => {});
    const directory = temporaryDirectory();
    const project = await resolve('Taxes', directory);
    expect(await resolve('Taxes', directory)).toEqual(project);
    expect((await resolve('Taxes')).id).not.toBe(project.id);
    const byId = await resolveDesktopLocalProject({ localProjectId: project.id }, scope, () => {});
    expect(byId).toEqual(project);
    await expect(resolve(' ')).rejects.toMatchObject({ code: 'INVALID_INPUT' });
  }));

test('attaches only real images of a reasonable size to a report', async () => {
  const inDirectory = (name: string): string => path.join(directory, name);
  const directory = temporaryDirectory();
  for (const name of ['a.PNG', 'b.svg', 'big.png']) writeFileSync(inDirectory(name), '');
  truncateSync(inDirectory('big.png'), 10 * 1024 * 1024 + 1);
  symlinkSync(inDirectory('a.PNG'), inDirectory('link.png'));
  expect(await validateScreenshots([inDirectory('a.PNG')])).toEqual([inDirectory('a.PNG')]);
  for (const [file, message] of [
    ['a.PNG', 'must be absolute'],
    [inDirectory('b.svg'), 'must be png, jpg, gif or webp'],
    [inDirectory('link.png'), 'existing regular file'],
    [inDirectory('big.png'), 'exceeds 10 MiB'],
  ] as const) {
    await expect(validateScreenshots([file])).rejects.toThrow(message);
  }
  const times = { diagnosticId: null, createdAt: 'then', updatedAt: 'then' };
  const submission = { requestId: 'r', phase: 'accepted', sessionId: null, chatId: null, ...times };
  const accepted = { state: 'queued', saved: true, delivered: false, terminal: false };
  expect(viewIssue(submission, undefined)).toMatchObject(accepted);
  expect(viewIssue({ ...submission, phase: 'sending' }, undefined)).toMatchObject({ saved: false });
  const delivery = { state: 'completed', url: 'https://issues.example/1', ...times };
  expect(viewIssue(submission, delivery)).toMatchObject({ delivered: true, url: delivery.url });
});
