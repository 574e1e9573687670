/** One conversation of a task. */
export interface SubChatRecord {
  id: string;
  chatId: string;
  name: string | null;
  mode: 'agent' | 'plan';
  /** The key of the conversation's model. */
  modelLevel: string | null;
  /** The user's feedback on answers, by message id. */
  messageFeedbacks: Record<string, string>;
  updatedAt: Date;
}

/** A task as its page shows it. */
export interface ChatRecord {
  id: string;
  name: string | null;
  localProjectId: string | null;
  /** The agent's working directory. */
  worktreePath: string | null;
  /** True if the application created the working directory for this task. */
  hasPrivateWorkspace: boolean;
  outputDirectory: string | null;
  additionalDirectories: string[];
  /** The task that this one was forked from. */
  forkedFrom: { chatId: string; name: string | null } | null;
  /** The chat platform whose conversation this is. */
  channel: { channelId: string; isGroup: boolean; boundToChatId: string | null } | null;
  /** The application whose agent works in this task. */
  appId: string | null;
  /** True for an example whose making the user has not watched yet. */
  hasReplay?: boolean;
  createdAt: Date;
  updatedAt: Date;
  archivedAt: Date | null;
  /** Set while the task is in the trash. */
  deletedAt: Date | null;
  /** The conversations, most recently updated first. */
  subChats: SubChatRecord[];
}

/** A task in the archive or in the trash. */
export interface HiddenChat {
  id: string;
  name: string | null;
  /** The time at which the task was archived or deleted. */
  since: Date;
  /** For the chat of a scheduled run: the scheduled task's name, and the time of the run in milliseconds. */
  cronTaskName: string | null;
  cronRunAt: number | null;
}
