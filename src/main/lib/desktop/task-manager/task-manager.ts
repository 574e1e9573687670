import { getTaskProcessRoleRegistry } from '#main/lib/system/platform/task-process-roles.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { TaskManagerSnapshot } from '#shared/task-manager.ts';
import type { ProcessRows } from './process-rows.ts';
import type { TaskManagerRecord } from './task-manager-window.ts';
import {
  collectTaskPage,
  type DiagnosedPage,
  openTaskPageDevTools,
  type TaskPageAccess,
  workspacePageRoots,
} from './task-pages.ts';
import { createWindowsQuery, readWindowsTaskAncestors } from './task-table.ts';

/** A site that a window shows inside its page. */
export interface EmbeddedSite {
  id: number;
  hostPageId: number;
  title: string;
  address: string;
}

interface Deps {
  platform: string;
  getWindows: () => ShellWindow[];
  getEmbeddedSites: () => EmbeddedSite[];
  processes: Pick<ProcessRows, 'read'>;
  log: Pick<CategoryLogger, 'warn'>;
}

type Access = Pick<TaskManagerRecord, 'workspaceId' | 'pages'>;

/** What the task manager's page shows and does. Callers must have checked that the page may ask for it. */
export class TaskManager {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async getSnapshot(access: Access, managerPageId: number): Promise<TaskManagerSnapshot> {
    const [processes, pages] = await Promise.all([
      this.#deps.processes.read(),
      this.#describePages(),
    ]);
    const roots = workspacePageRoots(pages.find(({ id }) => id === access.workspaceId));
    const pageAccess = toPageAccess(access, managerPageId);
    const all = pages.flatMap((page) => [page, ...page.views]);
    return { processes, pages: all.map((page) => collectTaskPage(page, roots, pageAccess)) };
  }

  async openPageDevTools(
    access: Access,
    managerPageId: number,
    pageId: number,
    frameId?: string,
  ): Promise<{ success: boolean }> {
    const pages = await this.#describePages();
    const workspace = pages.find(({ id }) => id === access.workspaceId);
    const page = pages.flatMap((each) => [each, ...each.views]).find(({ id }) => id === pageId);
    return openTaskPageDevTools(toPageAccess(access, managerPageId), workspace, page, frameId);
  }

  /**
   * Opens the developer tools that a child process offers. The main process offers none: its debugger would let every
   * program on this computer act as the user.
   */
  async openNodeDevTools(request: {
    processDebuggerId?: string;
    executionUnitId?: string;
  }): Promise<{ success: boolean }> {
    const { processDebuggerId, executionUnitId } = request;
    const entry = getTaskProcessRoleRegistry()
      .list()
      .find((each) => processDebuggerId !== undefined && each.debugger?.id === processDebuggerId);
    try {
      if (!entry?.debugger?.open || !(await this.#isDescendant(entry.pid))) {
        return { success: false };
      }
      return { success: await entry.debugger.open(executionUnitId) };
    } catch (error) {
      this.#deps.log.warn('Failed to open developer tools', { error: errorMessage(error) });
      return { success: false };
    }
  }

  /** On Windows a process id is soon used again, so the registered process may be another program by now. */
  async #isDescendant(pid: number): Promise<boolean> {
    if (this.#deps.platform !== 'win32') return true;
    const ancestors = await readWindowsTaskAncestors(createWindowsQuery(), pid);
    return ancestors.some((ancestor) => ancestor.pid === process.pid);
  }

  #describePages(): Promise<DiagnosedPage[]> {
    const sites = this.#deps.getEmbeddedSites();
    return Promise.all(
      this.#deps.getWindows().map(async (window): Promise<DiagnosedPage> => {
        const { page, role } = window;
        const [title, frames] = await Promise.all([
          page.evaluate('document.title').catch(() => ''),
          page.frames().catch(() => []),
        ]);
        return {
          id: page.id,
          type: role,
          title: String(title),
          url: page.address,
          isClosed: window.isClosed,
          frames,
          views: sites.filter(({ hostPageId }) => hostPageId === page.id).map(describeSite),
          openDevTools: () => page.openDevTools(),
        };
      }),
    );
  }
}

function toPageAccess({ pages }: Access, taskManagerPageId: number): TaskPageAccess {
  return { isActive: true, taskManagerPageId, frames: pages };
}

/** The sites' browser has no screen of its own, on which it could show developer tools. */
function describeSite({ id, title, address }: EmbeddedSite): DiagnosedPage {
  // Sites and pages are numbered separately.
  const page = { id: -id, type: 'site', title, url: address };
  return { ...page, isClosed: false, frames: [], views: [] };
}
