/** One conversation of a task. */
export interface SubChatRecord {
  id: string;
  chatId: string;
  name: string | null;
  mode: 'agent' | 'plan';
  /** The key of its model. */
  modelLevel: string | null;
  /** What the user thinks of single answers, by message. */
  messageFeedbacks: Record<string, string>;
  updatedAt: Date;
}

/** A task as its page shows it. */
export interface ChatRecord {
  id: string;
  name: string | null;
  localProjectId: string | null;
  /** Where its agent works. */
  worktreePath: string | null;
  /** That directory was made for the task: the user has not chosen it. */
  hasPrivateWorkspace: boolean;
  outputDirectory: string | null;
  additionalDirectories: string[];
  /** The task that this one was forked from. */
  forkedFrom: { chatId: string; name: string | null } | null;
  createdAt: Date;
  updatedAt: Date;
  archivedAt: Date | null;
  /** Set while it lies in the trash. */
  deletedAt: Date | null;
  /** The newest first. */
  subChats: SubChatRecord[];
}

/** A task in the archive or in the trash. */
export interface HiddenChat {
  id: string;
  name: string | null;
  /** When it was put there. */
  since: Date;
}
