import type { TaskSortMode } from './task-order.ts';

/** A task as the sidebar shows it. */
export interface SidebarTask {
  id: string;
  /** Null until it has been given one. */
  name: string | null;
  localProjectId: string | null;
  createdAt: Date;
  /** When the user last wrote in it. */
  activityAt: Date;
  /** "waiting": for the user's approval or answer. "failed": its last answer broke off. */
  state: 'idle' | 'working' | 'waiting' | 'failed';
  /** Something has ended in it that the user has not seen. */
  isUnread: boolean;
  /**
   * The row in which it stands together with others: the runs of a scheduled task, or of an automation rule. The
   * layout names that row in place of the task, and `moveTask` moves it as one.
   */
  group?: { id: string; name: string };
}

/** A named group of tasks, with the folders in which they work. */
export interface SidebarProject {
  id: string;
  name: string;
  icon: string;
  iconColor: string;
  /** The first one is where its tasks work; the others are open to them. It may have none. */
  rootPaths: string[];
  createdAt: Date;
  updatedAt: Date;
  /** When the user last wrote in one of its tasks. */
  activityAt: Date;
}

export type PinnedSortMode = 'recency' | 'manual';

/** How the user has arranged their sidebar. Ids of what is not shown keep their places. */
export interface SidebarLayout {
  /** Sent along with each change; a change to an older layout is refused. */
  revision: number;
  /** "projects" is for the list of projects and for the tasks in each. */
  sort: { pinned: PinnedSortMode; projects: TaskSortMode; recent: TaskSortMode };
  /** Of tasks, and of groups of them. */
  pinnedTaskIds: string[];
  pinnedProjectIds: string[];
  /** What was put in order by hand. It counts where the sort is "manual". */
  orders: {
    /** Entry ids, since tasks and projects stand there together: see `pinned-entries.ts`. */
    pinned: string[];
    projects: string[];
    recent: string[];
    /** The tasks of each project. */
    tasks: Record<string, string[]>;
  };
}

/** To be folded into what a page has. */
export interface SidebarChange {
  /** New ones, and others in place of those with the same ids. */
  tasks?: SidebarTask[];
  /** Archived, in the trash, or gone. */
  removedTaskIds?: string[];
  /** All that there are now. */
  projects?: SidebarProject[];
  layout?: SidebarLayout;
}

/** A task that holds all words of a search, in its name or in messages. */
export interface TaskSearchHit {
  id: string;
  name: string | null;
  /** The newest that hold them; none where only the name does. */
  messages: { subChatId: string; messageId: string; snippet: string; createdAt: Date }[];
}
