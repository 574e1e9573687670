import * as z from 'zod';

/** "memory" holds the agent's notes, "user" the profile of the user. */
export const memoryTargetSchema = z.enum(['memory', 'user']);
export type MemoryTarget = z.infer<typeof memoryTargetSchema>;

/** "critical" marks the user's explicit strong rules. */
export const importanceSchema = z.enum(['critical', 'normal', 'low']);
export type MemoryImportance = z.infer<typeof importanceSchema>;

export const MEMORY_WRITE_TOOL_NAME = 'memory';

/** An entry of the notes or of the user profile, as the settings show it. */
export interface MemoryEntryView {
  target: MemoryTarget;
  text: string;
  importance: MemoryImportance;
  /** Milliseconds since the epoch, or null if it is unknown. */
  createdAt: number | null;
  /** The task from which the entry was remembered, if it still exists. */
  source: { chatId: string; subChatId: string; name: string | null } | null;
}

/** What a task, or the user, has noted on a day. */
export interface DailyEntryView {
  /** Such as "2026-03-01". */
  date: string;
  /** Null for what was written by hand. */
  chatId: string | null;
  /** What the task was about, or an empty string. */
  title: string;
  text: string;
  /** The name of the task, or null if there is none to open. */
  taskName: string | null;
}

export interface MemoryFileView {
  /** Such as "AGENTS.md" or "memory/2026-03-01.md". */
  name: string;
  sizeBytes: number;
  /** Milliseconds since the epoch. */
  modifiedAt: number;
}
