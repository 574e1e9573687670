import { TRPCError } from '@trpc/server';
import { createTrustEvent, desktopApiTrust } from '#main/lib/desktop/ipc/desktop-api-trust.ts';
import { windowManager } from '#main/lib/desktop/window-manager.ts';
import type { TaskManagerRecord } from '#main/lib/desktop/task-manager/task-manager-window.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import type { RpcContext } from './trpc.ts';

type TaskManagerAccess = Pick<TaskManagerRecord, 'workspaceId' | 'pages'>;

interface Deps {
  /** Returns the record of the open task manager window, if there is one. */
  getActiveTaskManager: () => TaskManagerRecord | undefined;
  windows?: Pick<typeof windowManager, 'getMainWorkspaceWindow'>;
  trust?: Pick<typeof desktopApiTrust, 'isTrusted'>;
}

/** Throws `FORBIDDEN`, without a reason, unless the caller is the task manager window's current document. */
export function assertTaskDiagnosticsAccess({ caller }: RpcContext, deps: Deps): TaskManagerAccess {
  const isCurrent = caller?.isCurrent && caller.window.page.id === caller.page.id;
  const access = isCurrent ? getTaskManagerAccess(caller.window, deps) : null;
  if (!access) throw new TRPCError({ code: 'FORBIDDEN' });
  return access;
}

/** Returns null unless `window` is the task manager. Clears the page records when the workspace changes. */
export function getTaskManagerAccess(
  window: ShellWindow,
  { getActiveTaskManager, windows = windowManager, trust = desktopApiTrust }: Deps,
): TaskManagerAccess | null {
  const record = getActiveTaskManager();
  if (record?.window !== window || window.isClosed) return null;
  const candidate = isOpenWorkspace(record.source)
    ? record.source
    : windows.getMainWorkspaceWindow();
  let workspaceId: number | null = null;
  if (candidate && isOpenWorkspace(candidate) && trust.isTrusted(createTrustEvent(candidate))) {
    record.source = candidate;
    workspaceId = candidate.page.id;
  }
  if (workspaceId !== record.workspaceId) {
    record.pages.clear();
    record.workspaceId = workspaceId;
  }
  return { workspaceId, pages: record.pages };
}

function isOpenWorkspace(window: ShellWindow | undefined): boolean {
  return window?.role === 'workspace' && !window.isClosed;
}
