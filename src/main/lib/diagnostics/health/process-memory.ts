import * as z from 'zod';
import { getUpdaterProgram } from '#main/lib/config/install-layout.ts';
import { getInstallation } from '#main/lib/config/release.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { getTaskProcessRoleRegistry } from '#main/lib/system/platform/task-process-roles.ts';
import { readProgramOutput } from '#main/lib/system/program-output.ts';
import { runProgram as defaultRunProgram, type RunProgram } from '#main/lib/system/run-program.ts';
import type { BrowserProcess } from '#platform/shell/api.ts';

const processGroups = ['main', 'browser', 'renderer', 'gpu', 'utility', 'child'] as const;
type ProcessGroup = (typeof processGroups)[number];

const limits = { timeout: 5000, maxOutput: 1024 * 1024 };

const countSchema = z.number().nonnegative();
const groupSchema = z.object({
  virtual_bytes: countSchema,
  physical_bytes: countSchema,
  process_count: countSchema,
});
const snapshotSchema = z.object({
  virtual_metric: z.string(),
  physical_metric: z.string(),
  virtual_estimated: z.boolean(),
  failed_process_count: countSchema,
  groups: z.record(z.enum(processGroups), groupSchema),
});
export type ProcessMemorySnapshot = z.infer<typeof snapshotSchema>;

/** The fields of an event: each group's three numbers, their totals, and how complete they are. */
export type MemorySummary = Record<string, string | number> & {
  collection_status: 'complete' | 'partial' | 'failed' | 'unsupported';
};

interface Deps {
  platform: string;
  /** Returns the updater, which also measures processes. */
  findProgram: () => string | undefined;
  getBrowserProcesses: () => Promise<BrowserProcess[]>;
  runProgram: RunProgram;
}

const defaultDeps: Deps = {
  platform: process.platform,
  findProgram: () => getUpdaterProgram(getInstallation()),
  getBrowserProcesses: () => getShell().app.browserProcesses(),
  runProgram: defaultRunProgram,
};

/** Measures the memory of all processes of the application. Throws if the program for it fails. */
export async function collectProcessMemory(deps: Deps = defaultDeps): Promise<MemorySummary> {
  const { platform, findProgram, getBrowserProcesses, runProgram } = deps;
  const isSupported = platform === 'win32' || platform === 'darwin';
  const program = isSupported ? findProgram() : undefined;
  if (!program) return { collection_status: 'unsupported' };
  const browser = await getBrowserProcesses();
  const known = new Set([process.pid, ...browser.map(({ pid }) => pid)]);
  const children = getTaskProcessRoleRegistry()
    .list()
    .filter(({ pid }) => !known.has(pid));
  const request = {
    mode: 'process_snapshot',
    oneshot: true,
    process_snapshot: {
      root_pid: process.pid,
      processes: [
        { pid: process.pid, role: 'main' },
        ...browser.map(({ pid, type }) => ({ pid, role: groupOf(type) })),
        ...children.map(({ pid }) => ({ pid, role: 'child' })),
      ],
    },
  };
  const output = await readProgramOutput(runProgram, program, [JSON.stringify(request)], limits);
  return summarizeProcessMemory(snapshotSchema.parse(JSON.parse(output)));
}

export function summarizeProcessMemory(snapshot: ProcessMemorySnapshot): MemorySummary {
  const { virtual_metric, physical_metric, failed_process_count } = snapshot;
  const summary: MemorySummary = {
    virtual_metric,
    physical_metric,
    virtual_estimated: snapshot.virtual_estimated ? 1 : 0,
    failed_process_count,
    collection_status: failed_process_count > 0 ? 'partial' : 'complete',
  };
  const total = { virtual_bytes: 0, physical_bytes: 0, process_count: 0 };
  for (const name of processGroups) {
    for (const key of ['virtual_bytes', 'physical_bytes', 'process_count'] as const) {
      const value = snapshot.groups[name][key];
      summary[`${name}_${key}`] = value;
      total[key] += value;
    }
  }
  for (const [key, value] of Object.entries(total)) summary[`total_${key}`] = value;
  if (total.process_count === 0) summary.collection_status = 'failed';
  return summary;
}

/** The browser names its services like "network.mojom.NetworkService". */
function groupOf(type: string): ProcessGroup {
  const name = type.toLowerCase();
  return processGroups.find((group) => group === name) ?? 'utility';
}
