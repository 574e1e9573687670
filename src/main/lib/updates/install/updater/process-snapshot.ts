import * as z from 'zod';
import { runProgram } from '#main/lib/system/run-program.ts';

/** What the application passes to this program to learn how much memory its processes take. */
export const processSnapshotRequestSchema = z.object({
  mode: z.literal('process_snapshot'),
  process_snapshot: z.object({
    processes: z.array(z.object({ pid: z.int().positive(), role: z.string() })),
  }),
});

const groups = ['main', 'browser', 'renderer', 'gpu', 'utility', 'child'];
const kilobyte = 1024;

/** Measures the processes with `ps`, and sums them up by their roles. */
export async function takeProcessSnapshot({
  process_snapshot: { processes },
}: z.infer<typeof processSnapshotRequestSchema>) {
  const pids = processes.map(({ pid }) => pid).join(',');
  const args = ['-o', 'pid=,vsz=,rss=', '-p', pids];
  // It fails if none of the processes runs any more.
  const { stdout } = await runProgram('ps', args, { timeout: 4000 });
  const measured = new Map(
    stdout.split('\n').map((line) => {
      const [pid = 0, virtual = 0, physical = 0] = line.trim().split(/\s+/).map(Number);
      return [pid, { virtual: virtual * kilobyte, physical: physical * kilobyte }];
    }),
  );
  const found = processes.flatMap(({ pid, role }) => {
    const memory = measured.get(pid);
    return memory ? [{ role, ...memory }] : [];
  });
  const sumUp = (role: string) => {
    const members = found.filter((process) => process.role === role);
    const sum = (key: 'virtual' | 'physical') =>
      members.reduce((total, process) => total + process[key], 0);
    return {
      virtual_bytes: sum('virtual'),
      physical_bytes: sum('physical'),
      process_count: members.length,
    };
  };
  return {
    virtual_metric: 'vsz',
    physical_metric: 'rss',
    virtual_estimated: false,
    failed_process_count: processes.length - found.length,
    groups: Object.fromEntries(groups.map((role) => [role, sumUp(role)])),
  };
}
