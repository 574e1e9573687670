import { existsSync } from 'node:fs';
import { open } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { getWindowsInstallRootDir, type Installation } from '#main/lib/config/install-layout.ts';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface MemorySnapshot {
  availablePhysicalMb: number;
  totalPhysicalMb: number;
  availableCommitMb?: number;
}

interface MemoryEvaluation {
  ok: boolean;
  requiredAvailableMb: number;
  snapshot: MemorySnapshot;
  reason?: 'physical_memory' | 'commit_memory';
}

export interface SystemMemory {
  freemem: () => number;
  totalmem: () => number;
}

const requiredMemoryMb = 2048;
const powerShellTimeoutMs = 10_000;
const commitMemoryQuery =
  'Get-CimInstance Win32_OperatingSystem | Select-Object FreeVirtualMemory | ConvertTo-Json -Compress';
const commitMemorySchema = z.object({ FreeVirtualMemory: z.number().min(0) });
const serviceLogReadLimit = 64 * 1024;
const startupErrorPattern =
  /0x[\da-f]{8}|HCS operation failed|unable to allocate|insufficient system resources|failed to start VM/i;
const elevatorName = 'vm-elevator.exe';

export async function checkWindowsVmResources(
  memory: SystemMemory,
  runProgram: RunProgram,
): Promise<MemoryEvaluation> {
  const toMb = (bytes: number): number => Math.floor(bytes / 1024 ** 2);
  const args = ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', commitMemoryQuery];
  const { stdout } = await runProgram('powershell.exe', args, { timeout: powerShellTimeoutMs });
  const { data } = commitMemorySchema.safeParse(parseJson(stdout));
  return evaluateWindowsVmResources({
    availablePhysicalMb: toMb(memory.freemem()),
    totalPhysicalMb: toMb(memory.totalmem()),
    ...(data && { availableCommitMb: Math.floor(data.FreeVirtualMemory / 1024) }),
  });
}

function evaluateWindowsVmResources(
  snapshot: MemorySnapshot,
  requiredAvailableMb = requiredMemoryMb,
): MemoryEvaluation {
  const { availablePhysicalMb, availableCommitMb = Infinity } = snapshot;
  const base = { requiredAvailableMb, snapshot };
  if (availablePhysicalMb < requiredAvailableMb) {
    return { ...base, ok: false, reason: 'physical_memory' };
  }
  if (availableCommitMb < requiredAvailableMb) {
    return { ...base, ok: false, reason: 'commit_memory' };
  }
  return { ...base, ok: true };
}

/** Returns the last error lines that the service has logged since the start, if there are any. */
export async function readWindowsVmServiceStartupError(
  logPath: string,
  sizeAtStart: number,
): Promise<string | undefined> {
  const appended = await readAppended(logPath, sizeAtStart).catch(() => '');
  const lines = appended.split('\n').map((line) => line.trim());
  const errors = lines.filter((line) => startupErrorPattern.test(line));
  return errors.slice(-8).join('\n') || undefined;
}

async function readAppended(file: string, sizeAtStart: number): Promise<string> {
  const handle = await open(file);
  try {
    const { size } = await handle.stat();
    // A log that has shrunk was rotated, so all of it is new.
    const position = Math.max(size < sizeAtStart ? 0 : sizeAtStart, size - serviceLogReadLimit);
    const { buffer, bytesRead } = await handle.read({
      buffer: Buffer.alloc(size - position),
      position,
    });
    return buffer.toString('utf8', 0, bytesRead);
  } finally {
    await handle.close();
  }
}

/** Returns the program that installs the VM service with administrator rights, or null. */
export function getVmElevatorPath(installation: Installation, log: CategoryLogger): string | null {
  if (!installation.isPackaged) {
    const outputs = ['build', 'resources/vm'].map((output) => path.resolve(output, elevatorName));
    return outputs.find((file) => existsSync(file)) ?? null;
  }
  const current = path.join(path.dirname(installation.executable), elevatorName);
  if (existsSync(current)) return current;
  const legacy = path.join(getWindowsInstallRootDir(installation), elevatorName);
  if (!existsSync(legacy)) return null;
  log.info('Using legacy vm-elevator.exe in install root dir', { path: legacy });
  return legacy;
}
