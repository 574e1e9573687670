import type { PerformanceExportConfig } from './export-config.ts';
import type { PerformanceMessage } from './run-indicators.ts';

export type MessageToWorker =
  | PerformanceMessage
  | { kind: 'configure'; config: PerformanceExportConfig | undefined }
  | { kind: 'reply'; id: number; ok: boolean; body: Uint8Array }
  | { kind: 'close' };

export type MessageToHost =
  | { kind: 'export_failed' }
  | { kind: 'post'; id: number; endpoint: string; body: Uint8Array };
