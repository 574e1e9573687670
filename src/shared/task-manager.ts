import * as z from 'zod';

/** A page of the application's windows. */
export interface TaskPageRow {
  id: number;
  /** The kind of page: a window's role or "browser tab". */
  type: string;
  title: string;
  url: string;
  canOpenDevTools: boolean;
  isTaskManager?: true;
  urlTooLong?: true;
  frames: TaskFrameRow[];
}

export interface TaskFrameRow {
  id: string;
  url: string;
}

export interface TaskProcessRow {
  pid: number;
  /** 0 for the main process, 1 for its children and so on. */
  depth: number;
  executable: string;
  /** The command line without secrets. */
  commandLine: string;
  /** What the process does for the application, such as "connector". */
  roles: string[];
  /** The share of one processor since the last reading, or null for the first. */
  cpuPercent: number | null;
  memoryBytes: number | null;
  /** Names the process to its debugger, if it has one. */
  processDebuggerId?: string;
}

export interface TaskManagerSnapshot {
  processes: TaskProcessRow[];
  pages: TaskPageRow[];
}

export const pageDevToolsSchema = z.object({
  webContentsId: z.int(),
  frameId: z.string().max(200).optional(),
});

export const nodeDevToolsSchema = z.object({
  workerId: z.string().max(200).optional(),
  processDebuggerId: z.string().max(200).optional(),
  executionUnitId: z.string().max(200).optional(),
});

export const devToolsEventSchema = z.object({
  name: z.enum([
    'page_devtools_clk',
    'node_devtools_clk',
    'page_devtools_result',
    'node_devtools_result',
  ]),
  result: z.enum(['success', 'failed']).optional(),
});

export type DevToolsEvent = z.infer<typeof devToolsEventSchema>;
