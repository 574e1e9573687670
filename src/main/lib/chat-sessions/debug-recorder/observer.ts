import type {
  DebugEvent,
  DebugRunManifest,
  RendererDebugEvent,
} from '#shared/chat-session/agent-loop-debug.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';

export interface DebugStatus {
  available: boolean;
  enabled: boolean;
  captureMode: 'safe-metadata';
}

export type DebugTurnContext = Pick<
  DebugRunManifest,
  'traceId' | 'sessionId' | 'modelId' | 'harness' | 'engineId' | 'apiProtocol' | 'catalogVersion'
>;

export type FinalRunStatus = Exclude<DebugRunManifest['status'], 'running'>;

export interface DebugRunPage {
  manifest: DebugRunManifest;
  events: DebugEvent[];
  hasMore: boolean;
}

export type DebugExport = { cancelled: true } | { cancelled: false; filePath: string };

/** Records what happens inside turns: kinds, counts and lengths, but never content. */
export interface AgentLoopDebugObserver {
  getStatus(): DebugStatus;
  setEnabled(enabled: boolean): DebugStatus;
  startTurn(subChatId: string, runId: string): void;
  updateTurnContext(subChatId: string, context: DebugTurnContext): void;
  observeSdkSubmit(subChatId: string, message: unknown): void;
  observeSdkMessage(subChatId: string, message: unknown): void;
  observeSessionEvent(subChatId: string, event: SessionEvent): void;
  observeProjectionEvent(subChatId: string, event: SessionEvent): void;
  observeIpcEvent(subChatId: string, name: string, delivered: boolean): void;
  observeRendererEvent(event: RendererDebugEvent): void;
  finishTurn(subChatId: string, status: FinalRunStatus): void;
  /** Returns the newest run first. */
  listRuns(): Promise<DebugRunManifest[]>;
  /** Returns the run with its last events, or null if there is no such run. */
  getRun(storageId: string, limit?: number): Promise<DebugRunPage | null>;
  openRunFolder(storageId: string): Promise<{ success: boolean }>;
  exportRun(storageId: string): Promise<DebugExport>;
  clearRuns(): Promise<{ success: true }>;
  flushWrites(): Promise<void>;
}
