import type { DebugRunManifest } from '#shared/chat-session/agent-loop-debug.ts';
import type {
  AgentLoopDebugObserver,
  DebugExport,
  DebugStatus,
} from '../debug-recorder/observer.ts';

/** Records nothing. */
export class SilentDebugObserver implements AgentLoopDebugObserver {
  getStatus(): DebugStatus {
    return { available: false, enabled: false, captureMode: 'safe-metadata' };
  }
  setEnabled(): DebugStatus {
    return this.getStatus();
  }
  startTurn(): void {}
  updateTurnContext(): void {}
  observeSdkSubmit(): void {}
  observeSdkMessage(): void {}
  observeSessionEvent(): void {}
  observeProjectionEvent(): void {}
  observeIpcEvent(): void {}
  observeRendererEvent(): void {}
  finishTurn(): void {}
  async listRuns(): Promise<DebugRunManifest[]> {
    return [];
  }
  async getRun(): Promise<null> {
    return null;
  }
  async openRunFolder(): Promise<{ success: boolean }> {
    return { success: false };
  }
  async exportRun(): Promise<DebugExport> {
    return { cancelled: true };
  }
  async clearRuns(): Promise<{ success: true }> {
    return { success: true };
  }
  async flushWrites(): Promise<void> {}
}
