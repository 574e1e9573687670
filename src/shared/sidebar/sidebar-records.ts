import type { TaskSortMode } from './task-order.ts';

/** A task as the sidebar shows it. */
export interface SidebarTask {
  id: string;
  /** Null until a title has been generated. */
  name: string | null;
  localProjectId: string | null;
  createdAt: Date;
  /** When the user last wrote in it. */
  activityAt: Date;
  /**
   * "waiting" means that the task needs the user's approval or answer, and "failed" that its last turn broke
   * off.
   */
  state: 'idle' | 'working' | 'waiting' | 'failed';
  /** True if a turn has finished that the user has not seen. */
  isUnread: boolean;
  /**
   * The group of a scheduled run or an automation execution. The layout holds the group's id instead of the
   * task's, and `moveTask` takes that id to move all members.
   */
  group?: { id: string; name: string };
}

/** A named group of tasks, with the folders in which they work. */
export interface SidebarProject {
  id: string;
  name: string;
  icon: string;
  iconColor: string;
  /**
   * The first path is the working directory of its tasks, which may also access the others. The list may be
   * empty.
   */
  rootPaths: string[];
  createdAt: Date;
  updatedAt: Date;
  /** When the user last wrote in, renamed or moved in one of its tasks. */
  activityAt: Date;
}

export type PinnedSortMode = 'recency' | 'manual';

/** How the user has arranged the sidebar. Ids that are not shown at the moment keep their positions. */
export interface SidebarLayout {
  /** The revision of the task layout. Pages send it with each change, and a stale one is refused. */
  revision: number;
  /** The order and pins of projects are stored separately, with their own revision. */
  projectOrderRevision: number;
  /** "projects" applies to the list of projects and to the tasks in each project. */
  sort: { pinned: PinnedSortMode; projects: TaskSortMode; recent: TaskSortMode };
  /** The ids of pinned tasks and groups. */
  pinnedTaskIds: string[];
  pinnedProjectIds: string[];
  /** The manual orders. Each applies only while its section is sorted manually. */
  orders: {
    /** Entry ids of tasks and projects; see `pinned-entries.ts`. */
    pinned: string[];
    projects: string[];
    recent: string[];
    /** The tasks of each project. */
    tasks: Record<string, string[]>;
  };
}

/** An update that a page merges into its copy of the sidebar. */
export interface SidebarChange {
  /** New and changed tasks. */
  tasks?: SidebarTask[];
  /** The tasks that were archived or deleted. */
  removedTaskIds?: string[];
  /** The complete list of projects. */
  projects?: SidebarProject[];
  layout?: SidebarLayout;
}

/** A task whose name or messages contain all words of a query. */
export interface TaskSearchHit {
  id: string;
  name: string | null;
  /** The newest matching messages. The list is empty if only the name matches. */
  messages: {
    subChatId: string;
    messageId: string;
    snippet: string;
    /** True if the words are in what a tool received or returned. The snippet then shows the message's beginning. */
    isInToolCall?: boolean;
    createdAt: Date;
  }[];
}
