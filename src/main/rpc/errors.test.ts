import { TRPCError } from '@trpc/server';
import { expect, it } from 'vitest';
import * as z from 'zod';
import { createDesktopApiTrustRegistry } from '#main/lib/desktop/ipc/desktop-api-trust.ts';
import type { TaskManagerRecord } from '#main/lib/desktop/task-manager/task-manager-window.ts';
import type { Sender, ShellWindow } from '#platform/shell/api.ts';
import { CodedError } from '#shared/errors.ts';
import { errorFormatter, rethrowAsRpcError } from './errors.ts';
import { assertTaskDiagnosticsAccess } from './task-diagnostics-access.ts';

it('summarizes invalid personal assistant requests only, and never sends a stack', () => {
  const schema = z.object({ a: z.string(), b: z.int().min(1), c: z.string() });
  const error = new TRPCError({ code: 'BAD_REQUEST', cause: schema.safeParse({ b: 0 }).error });
  const format = (path: string) =>
    errorFormatter({ shape: { message: 'Original', data: { stack: 'at main' } }, error, path });
  expect(format('personalAssistant.request')).toEqual({
    message: 'Personal assistant request validation failed',
    data: { details: { requestValidation: 'invalid_type, too_small' } },
  });
  expect(format('chats.create')).toEqual({ message: 'Original', data: {} });
});

it('sends the code of an error whose message is for developers', () => {
  const cause = new CodedError('MCP_OAUTH_DENIED', { message: 'Authorization was refused' });
  const error = new TRPCError({ code: 'INTERNAL_SERVER_ERROR', cause });
  const shape = { message: error.message, data: {} };
  expect(errorFormatter({ shape, error })).toEqual({
    message: 'Authorization was refused',
    data: { details: { reason: 'MCP_OAUTH_DENIED' } },
  });
});

it.each([
  ['SQLITE_FULL', 'DISK_FULL'],
  ['ENOSPC', 'DISK_FULL'],
  ['EDQUOT', 'DISK_FULL'],
  ['EROFS', 'FOLDER_FORBIDDEN'],
  ['EACCES', 'FOLDER_FORBIDDEN'],
])('explains to pages that the system has refused a write with %s', (code, message) => {
  const error = Object.assign(new Error(`${code}: mkdir`), { code, path: '/home/ann/tasks/1' });
  const rethrow = () => rethrowAsRpcError(error, 'chats.create');
  expect(rethrow).toThrow(message);
  if (message === 'DISK_FULL') return;
  expect(rethrow).toThrow(
    expect.objectContaining({
      trpcDetails: expect.objectContaining({ folder: '/home/ann/tasks' }),
    }),
  );
});

it('gives task diagnostics to the task manager only, for a trusted workspace', () => {
  const createWindow = (id: number, role: string) =>
    ({ role, isClosed: false, page: { id, address: '/index.html' } }) as ShellWindow;
  const [manager, source, main] = [
    createWindow(1, 'pop'),
    createWindow(2, 'workspace'),
    createWindow(3, 'workspace'),
  ];
  const trust = createDesktopApiTrustRegistry();
  for (const { page } of [source, main]) trust.register(page, [page.address]);
  const record: TaskManagerRecord = {
    window: manager,
    source,
    workspaceId: 2,
    pages: new Map([['a', 1]]),
  };
  const deps = {
    getActiveTaskManager: () => record,
    windows: { getMainWorkspaceWindow: () => main },
    trust,
  };
  const ask = (change: Partial<Sender> = {}) => {
    const caller = { window: manager, page: manager.page, isCurrent: true, ...change } as Sender;
    return assertTaskDiagnosticsAccess({ caller }, deps);
  };

  for (const change of [
    { isCurrent: false },
    { page: main.page },
    { window: main, page: main.page },
  ]) {
    expect(() => ask(change)).toThrow('FORBIDDEN');
  }
  expect(ask()).toEqual({ workspaceId: 2, pages: new Map([['a', 1]]) });
  Object.assign(source, { isClosed: true });
  expect(ask()).toEqual({ workspaceId: 3, pages: new Map() });
  trust.unregister(main.page);
  expect(ask().workspaceId).toBeNull();
});
