/** What a diagnostic archive is about. */
export interface DiagnosticArchiveOptions {
  /** The text of the user's feedback or of the automatic report. */
  description: string;
  /** The engine session that the user selected. */
  sessionId?: string;
  /** The working directory of the task. Defaults to that of the process. */
  workDir?: string;
  /** The user's own directory if the task works in a copy of it. Defaults to `workDir`. */
  originalWorkDir?: string;
  /** More files and directories, and their names in the archive. */
  includePaths?: ReadonlyArray<{ path: string; zipPath: string }>;
  localConversation?: { chatId: string; subChatId: string };
  /** Facts about the task for the archive's metadata. */
  taskDiagnostics?: Record<string, unknown>;
  /** Adds the latest crash dump, which holds memory. Ask the user before. */
  withCrashDump?: boolean;
}

export interface DiagnosticArchiveResult {
  /** The archive's file, empty until it was written. Delete it with `cleanupDiagnosticPackage`. */
  zipPath: string;
  totalFiles: number;
  /** The size of the contents before compression. */
  totalSize: number;
  /** What could not be collected. The archive is complete without it. */
  errors: string[];
}

/** A file that a diagnostic archive would contain. */
export interface ListedDiagnosticFile {
  zipPath: string;
  sourcePath: string;
}
