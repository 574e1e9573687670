import { createHash } from 'node:crypto';
import type { PageFrame } from '#platform/shell/api.ts';
import type { TaskFrameRow, TaskPageRow } from '#shared/task-manager.ts';

export const MAX_URL_LENGTH = 2048;
export const MAX_FRAMES = 100;
const maxTitleLength = 160;

/** A page as the task manager sees it. */
export interface DiagnosedPage {
  readonly id: number;
  readonly type: string;
  readonly title: string;
  readonly url: string;
  readonly isClosed: boolean;
  /** The main frame comes first. */
  readonly frames: readonly PageFrame[];
  /** The pages that this one shows inside itself. */
  readonly views: readonly DiagnosedPage[];
  /** Absent for pages whose browser cannot show developer tools. */
  openDevTools?: () => Promise<void>;
}

/** The listed frames of each page, by page id. */
export type ListedFrames = Map<string, unknown>;

export interface TaskPageAccess {
  isActive: boolean;
  taskManagerPageId: number;
  /** Only a frame that the task manager has listed can be opened. */
  frames: ListedFrames;
}

export interface PageRoots {
  source: DiagnosedPage | undefined;
  pages: ReadonlySet<DiagnosedPage>;
}

/** Returns the workspace's page with everything that it shows. */
export function workspacePageRoots(page: DiagnosedPage | undefined): PageRoots {
  if (!page || page.isClosed) return { source: undefined, pages: new Set() };
  const pages = new Set<DiagnosedPage>();
  const add = (next: DiagnosedPage): void => {
    if (next.isClosed || pages.has(next)) return;
    pages.add(next);
    next.views.forEach(add);
  };
  add(page);
  return { source: page, pages };
}

/** Describes a page. The titles and addresses of other windows are not shown. */
export function collectTaskPage(
  page: DiagnosedPage,
  roots: PageRoots,
  access?: TaskPageAccess,
): TaskPageRow {
  const isTaskManager = page.id === access?.taskManagerPageId;
  const isOwned = isTaskManager || roots.pages.has(page);
  const title = isOwned ? page.title.slice(0, maxTitleLength) : '';
  const isTooLong = isOwned && page.url.length > MAX_URL_LENGTH;
  const frames = isOwned && !isTaskManager ? listFrames(page) : [];
  access?.frames.set(String(page.id), new Set(frames.map(({ id }) => id)));
  return {
    id: page.id,
    type: page.type,
    title: !title || /(?<![a-z\d+.-])[a-z\d+.-]+:\/\//i.test(title) ? `Page ${page.id}` : title,
    url: isOwned && !isTooLong ? toDisplayUrl(page.url) : '',
    canOpenDevTools: isOwned && page.openDevTools !== undefined,
    frames,
    ...(isTaskManager && { isTaskManager }),
    ...(isTooLong && { urlTooLong: true as const }),
  };
}

/** Opens the developer tools of a page that belongs to the watched workspace. Returns false if that is impossible. */
export async function openTaskPageDevTools(
  access: TaskPageAccess,
  workspace: DiagnosedPage | undefined,
  page: DiagnosedPage | undefined,
  frameId?: string,
): Promise<{ success: boolean }> {
  try {
    const isOwned =
      page?.id === access.taskManagerPageId ||
      (page && workspacePageRoots(workspace).pages.has(page));
    if (!access.isActive || !page || page.isClosed || !isOwned || !page.openDevTools) {
      return { success: false };
    }
    if (frameId !== undefined && !isListedFrame(access, page, frameId)) return { success: false };
    await page.openDevTools();
    return { success: true };
  } catch {
    return { success: false };
  }
}

/** Returns an id that changes when the frame shows another document. */
export function taskFrameId({ id, url }: PageFrame): string {
  return `${id}:${createHash('sha256').update(url).digest('hex').slice(0, 16)}`;
}

function isListedFrame(access: TaskPageAccess, page: DiagnosedPage, frameId: string): boolean {
  const listed = access.frames.get(String(page.id));
  if (!(listed instanceof Set) || !listed.has(frameId)) return false;
  const frame = page.frames
    .slice(1, MAX_FRAMES + 1)
    .find(({ id }) => id === frameId.slice(0, frameId.indexOf(':')));
  return (
    frame !== undefined && frame.url.length <= MAX_URL_LENGTH && taskFrameId(frame) === frameId
  );
}

function listFrames(page: DiagnosedPage): TaskFrameRow[] {
  return page.frames
    .slice(1, MAX_FRAMES + 1)
    .filter(({ url }) => url.length <= MAX_URL_LENGTH)
    .map((frame) => ({ id: taskFrameId(frame), url: toDisplayUrl(frame.url) }));
}

/** Returns the address without its query, which may hold tokens. */
function toDisplayUrl(url: string): string {
  return url.replace(/[?#].*$/s, '');
}
