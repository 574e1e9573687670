/** Describes an operation whose course is reported, so that failed installations can be explained. */
export interface InstallOperation {
  operationId: string;
  pluginId: string;
  source: 'public' | 'enterprise';
  process: 'main';
  entry: string;
  action: 'install' | 'update';
}

/** Records the stages of one installation. */
export interface InstallDiagnostics {
  /** Returns the function that ends the stage. */
  startStage(stage: string, details?: { component: string }): () => void;
  /** Closes the record and any open stage. Without an error the operation has succeeded. */
  finish(error?: unknown): void;
}

export type OpenInstallDiagnostics = (operation: InstallOperation) => InstallDiagnostics;
