import path from 'node:path';
import * as z from 'zod';
import type { EngineLaunchConfig } from '../availability/engine-manifest.ts';
import { findEngineMode } from '../availability/engine-modes.ts';
import type { ProcessSnapshot } from './process-inspection.ts';
import type { EnginePlatform } from './terminate-process-tree.ts';

/** `ps` reports whole seconds, and a lease is stamped just after its process has started. */
const PROCESS_START_TOLERANCE_MS = 5000;

const descriptorSchema = z.object({
  pid: z.int().positive(),
  ownerPid: z.int().positive(),
  engineId: z.string(),
  binaryPath: z.string().min(1),
  startedAtMs: z.number(),
  /** Names what is released together with the lease. */
  resourceId: z.string().max(165).optional(),
});

/** Records a running engine process, so that the next start can end it after a crash. */
export type EngineProcessDescriptor = z.infer<typeof descriptorSchema>;

export function isEngineProcessDescriptor(value: unknown): value is EngineProcessDescriptor {
  return descriptorSchema.safeParse(value).success;
}

const thisPlatform = { isWindows: process.platform === 'win32' };

function normalize(text: string, { isWindows }: EnginePlatform): string {
  return isWindows
    ? text.trim().replace(/^"/, '').replaceAll('\\', '/').toLowerCase()
    : text.trim();
}

/** Returns true if the live process is the leased one, and not another that got its id. */
export function matchesLeaseFingerprint(
  lease: EngineProcessDescriptor,
  snapshot: ProcessSnapshot,
  platform = thisPlatform,
): boolean {
  if (lease.pid !== snapshot.pid) return false;
  if (Math.abs(lease.startedAtMs - snapshot.startedAtMs) > PROCESS_START_TOLERANCE_MS) return false;
  const program = normalize(lease.binaryPath, platform);
  return snapshot.executablePath
    ? normalize(snapshot.executablePath, platform) === program
    : normalize(snapshot.commandLine, platform).startsWith(program);
}

/** Returns true if the lease names a program that this application starts as the engine. */
export function isTrustedLease(
  { engineId, binaryPath }: EngineProcessDescriptor,
  readManifest: () => Map<string, EngineLaunchConfig>,
  platform = thisPlatform,
): boolean {
  const program = normalize(binaryPath, platform);
  const name = path.posix.basename(program, platform.isWindows ? '.exe' : '');
  if (name === findEngineMode(engineId)?.binaryName) return true;
  try {
    const config = readManifest().get(engineId);
    return config !== undefined && normalize(config.binaryPath, platform) === program;
  } catch {
    return false;
  }
}
