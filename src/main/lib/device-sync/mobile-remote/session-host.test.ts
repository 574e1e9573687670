import { randomUUID } from 'node:crypto';
import { homedir } from 'node:os';
import { beforeEach, describe, expect, test } from 'vitest';
import { compareAndSwapSession } from '#main/lib/data/chats/chat-records.ts';
import { markChatsDeleted } from '#main/lib/data/chats/archive-chats.ts';
import { createLocalProject, deleteLocalProject } from '#main/lib/data/projects/local-projects.ts';
import { silentLogger } from '#shared/logger.ts';
import { projectColors, projectIcons } from '#shared/sidebar/project-records.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import type { CreateSessionRequest } from '../session-sdk/api.ts';
import { findLocalProjectId } from './project-ids.ts';
import { createProjectSdkHost } from './project-host.ts';
import { createSessionCapacity } from './session-capacity.ts';
import { LocalSessionHost } from './session-host.ts';
import { toHostCreateSessionInput } from './session-projection.ts';
import { ensureWorkspaceIds } from './workspace-ids.ts';

const context = { requestId: 'request', runtimeId: 'computer' };
const busy = new Set<string>();
/** The conversations whose agent has left a command running. */
const inBackground = new Set<string>();
const released: string[] = [];
let signals: string[];
let host: LocalSessionHost;

beforeEach(() => {
  openTestDatabase();
  busy.clear();
  inBackground.clear();
  released.length = 0;
  signals = [];
  host = new LocalSessionHost({
    runtimeId: 'computer',
    states: {
      sessions: { getRunningTaskIds: () => [...busy], getRunningTurn: () => undefined },
      interactions: { snapshot: () => [] },
      unread: { getUnreadChatIds: () => new Set() },
    },
    sessions: { hasPendingExecution: (id) => busy.has(id) },
    closeIdleAgent: async (subChatId) => {
      if (inBackground.has(subChatId)) return false;
      released.push(subChatId);
      return true;
    },
    hasAgent: () => false,
    ensureBackendHandle: () => '',
    creation: { createChat: () => Promise.reject(new Error('not expected')) },
    startFirstTurn: async () => {},
    logs: { prepare: async () => {} },
    markRead: () => {},
    publishSignal: (_sessionId, kind) => signals.push(kind),
    capacity: createSessionCapacity({ limit: 2, log: silentLogger }),
    idempotency: { run: () => Promise.reject(new Error('not expected')) },
    log: silentLogger,
  });
});

const createTask = (name: string, minute: number, more = {}) =>
  createTestConversation({
    name,
    worktreePath: `/work/${name}`,
    lastRoundStartedAt: new Date(minute * 60_000),
    ...more,
  });

test('phones page through the tasks of their user, and find archived ones', () =>
  runWithTestIdentity(async () => {
    createTask('100% done', 1);
    createTask('old', 2, { archivedAt: new Date() });
    createTask('new', 3);
    createTask('other account', 4, { owner: 'somebody' });
    const hidden = [
      createTask('chat platform', 5, { chatType: 'im' }),
      createTask("an application's", 6, { ext: '{"agentExecutionOwner":{}}' }),
      createTask('deleted', 7),
    ].map(({ chatId }) => chatId);
    markChatsDeleted([hidden[2]!]);

    const list = async (request: Partial<Parameters<typeof host.listSessions>[0]>) => {
      const titles: unknown[] = [];
      let pageToken: string | undefined;
      do {
        const page = await host.listSessions({ context, pageSize: 1, ...request, pageToken });
        titles.push(...page.sessions.map(({ title }) => title));
        ({ nextPageToken: pageToken } = page);
      } while (pageToken);
      return titles;
    };
    expect(await list({})).toEqual(['new', '100% done']);
    expect(await list({ archivedFilter: 'all' })).toEqual(['new', '100% done', 'old']);
    expect(await list({ archivedFilter: 'archived_only' })).toEqual(['old']);
    expect(await list({ query: '0%' })).toEqual(['100% done']);
    await expect(host.listSessions({ context, pageToken: 'x' })).rejects.toThrow('page token');
    expect(host.readSessions(hidden)).toEqual([]);
  }));

test('a task keeps the public id of its folder, and shows its project', () =>
  runWithTestIdentity(async () => {
    const look = { icon: projectIcons[0], iconColor: projectColors[0] };
    const { project } = createLocalProject({ name: 'Taxes', ...look, rootPaths: [] });
    const { id: localProjectId } = project;
    const lastRoundStartedAt = new Date('2100-01-01T00:00:00Z');
    const task = createTask('report', 1, { localProjectId, lastRoundStartedAt });
    const { chatId: sessionId } = task;
    const { session } = await host.getSession({ sessionId });
    expect(session).toMatchObject({
      title: 'report',
      workspace: { displayName: 'Taxes' },
      updatedAt: lastRoundStartedAt.toISOString(),
      runtimeState: 'idle',
      eventStreamId: 'initial',
      lastEventSeq: 0,
    });
    expect(session).not.toHaveProperty('modelId');
    expect(findLocalProjectId(session.projectId!)).toBe(localProjectId);
    const again = (await host.getSession({ sessionId })).session;
    expect(again.workspace).toEqual(session.workspace);
    const roots = ['/work/report/', '/elsewhere', '/elsewhere'].map((root) => ({
      sessionId,
      root,
    }));
    const [first, second, third] = roots.map((root) => ensureWorkspaceIds([root]).get(sessionId));
    expect([first, second === third, first === second]).toEqual([
      session.workspace.workspaceId,
      true,
      false,
    ]);
  }));

test('the names of tasks and projects hold no secrets and no places of folders', () =>
  runWithTestIdentity(async () => {
    const name = `Use sk-proj-4f9a8b7c6d5e4f3a2b1c0d9e in ${homedir()}/taxes`;
    const look = { icon: projectIcons[0], iconColor: projectColors[0] };
    const { project } = createLocalProject({ name, ...look, rootPaths: [] });
    const { chatId: sessionId } = createTask('report', 1, { name, localProjectId: project.id });
    const shown = 'Use [REDACTED] in ~/taxes';
    const { session } = await host.getSession({ sessionId });
    expect([session.title, session.workspace.displayName]).toEqual([shown, shown]);
  }));

test('a phone renames, pins and archives a task', () =>
  runWithTestIdentity(async () => {
    const { chatId: sessionId } = createTask('draft', 1);
    const change = { context, sessionId, idempotencyKey: 'key' };
    const { session } = await host.updateSession({
      ...change,
      updateMask: ['title', 'pinned'],
      patch: { title: 'final', pinned: true },
    });
    expect(session).toMatchObject({ title: 'final', pinned: true });
    compareAndSwapSession({ sessionId, patch: {} });
    const { version: expectedVersion } = session;
    await expect(host.archiveSession({ ...change, expectedVersion })).rejects.toMatchObject({
      code: 'ABORTED',
    });
    const archived = await host.archiveSession(change);
    expect(archived.session).toMatchObject({ archived: true });
    expect(signals).toEqual(['session_archived']);
  }));

test('another device manages projects, and moves tasks between them', () =>
  runWithTestIdentity(async () => {
    const projects = createProjectSdkHost(deleteLocalProject);
    const { chatId: sessionId } = createTask('report', 1);
    const key = { context, idempotencyKey: 'key' };
    const move = (projectId: string | null, expectedProjectId?: string) =>
      host.updateSession({
        ...key,
        sessionId,
        updateMask: ['projectId'],
        patch: { projectId },
        ...(expectedProjectId !== undefined && { expectedProjectId }),
      });
    const { projectId } = await projects.createProject({ ...key, name: 'Taxes' });
    const { projectId: other } = await projects.createProject({ ...key, name: 'Other' });
    await projects.updateProject({ ...key, projectId, name: 'Taxes 2026' });
    // The second time, only the answer was lost.
    for (let attempt = 0; attempt < 2; attempt++) {
      const { session } = await move(projectId);
      expect(session).toMatchObject({ projectId, workspace: { displayName: 'Taxes 2026' } });
    }
    const conflict = { code: 'ABORTED', message: 'session project membership has changed' };
    await expect(move(null, other)).rejects.toMatchObject(conflict);
    await projects.removeProject({ ...key, projectId: other });
    await expect(move(null, other)).rejects.toMatchObject(conflict);
    await expect(move(other)).rejects.toMatchObject({ reason: 'PROJECT_NOT_FOUND' });
    expect((await move(null, projectId)).session.projectId).toBeNull();
    await move(projectId);
    const archived = await projects.archiveProjectSessions({ ...key, projectId });
    expect(archived).toMatchObject({ projectId, archivedCount: 1 });
    expect((await host.getSession({ sessionId })).session.archived).toBe(true);
    const unnamed = projects.updateProject({ ...key, projectId, name: ' ' });
    await expect(unnamed).rejects.toMatchObject({ code: 'INVALID_ARGUMENT' });
  }));

describe('capacity', () => {
  test('goes to the tasks that are used, and never from one that works', () =>
    runWithTestIdentity(async () => {
      const tasks = ['a', 'b', 'c', 'd'].map((name) => createTask(name, 1));
      const [a, b, c, d] = tasks.map(({ chatId }) => chatId) as [string, string, string, string];
      await host.activateSession({ sessionId: a });
      await host.activateSession({ sessionId: b });
      busy.add(tasks[0]!.subChatId);
      await host.activateSession({ sessionId: c });
      expect(released).toEqual([tasks[1]!.subChatId]);
      busy.add(tasks[2]!.subChatId);
      await expect(host.activateSession({ sessionId: d })).rejects.toMatchObject({
        reason: 'RUNTIME_NOT_READY',
      });
      busy.clear();
      for (const { subChatId } of tasks) inBackground.add(subChatId);
      await expect(host.activateSession({ sessionId: d })).rejects.toThrow('another session');
      await host.reclaimIdle(a);
      await host.activateSession({ sessionId: d });
      await expect(host.activateSession({ sessionId: randomUUID() })).rejects.toThrow('no such');
    }));
});

test('a new task has either a project or a folder', () =>
  runWithTestIdentity(() => {
    const request = { context, idempotencyKey: '', agentId: 'a', projectId: 'prj_x' };
    const both: CreateSessionRequest = { ...request, workspace: { workspaceId: 'ws' } };
    expect(() => toHostCreateSessionInput(both)).toThrow('projectId is exclusive with workspace');
    expect(() => toHostCreateSessionInput(request)).toThrow('no such project');
  }));
