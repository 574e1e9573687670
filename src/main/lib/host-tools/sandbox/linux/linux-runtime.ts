import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import path from 'node:path';
import * as z from 'zod';
import { VzxLinuxError } from './linux-error.ts';

const protocolVersion = 1;
export const probeTimeoutMs = 5000;

/** Locates the programs of the Linux sandbox. Only the launcher has to ship with the application. */
export interface LinuxRuntime {
  bundledBwrap: string;
  launcher: string;
  protectedFs: string;
  contract: { protocolVersion: number };
}

export interface ProbeResult {
  status: number | null;
  stdout: string;
  stderr: string;
  /** Set if the program could not be started or timed out. */
  error?: Error;
}

/** The facts about this computer that the probes read. */
export interface ProbeHost {
  run: (file: string, args: string[], timeoutMs: number) => ProbeResult;
  exists: (file: string) => boolean;
}

export const systemProbeHost: ProbeHost = {
  run(file, args, timeout) {
    const result = spawnSync(file, args, { timeout, encoding: 'utf8', windowsHide: true });
    // The streams are null if the program did not start.
    return { ...result, stdout: result.stdout || '', stderr: result.stderr || '' };
  },
  exists: existsSync,
};

/** Returns the runtime in the resource directory. Throws if its launcher is missing or of another version. */
export function verifyLinuxRuntime(resourceRoot: string, host = systemProbeHost): LinuxRuntime {
  const launcher = path.join(resourceRoot, 'vzx-linux-launcher');
  if (!host.exists(launcher)) throw new Error(`${launcher} is missing`);
  verifyHelperProtocol(launcher, host);
  return {
    bundledBwrap: path.join(resourceRoot, 'bwrap'),
    launcher,
    protectedFs: path.join(resourceRoot, 'vzx-protected-fs'),
    contract: { protocolVersion },
  };
}

function verifyHelperProtocol(helperPath: string, host: ProbeHost): void {
  const { status, stdout } = host.run(helperPath, ['--protocol-version'], probeTimeoutMs);
  if (status === 0 && stdout.trim() === String(protocolVersion)) return;
  throw new VzxLinuxError('VZX_LINUX_PROTOCOL_MISMATCH', {
    phase: 'runtime',
    message: `Linux VZX helper protocol mismatch: ${path.basename(helperPath)}`,
  });
}

const finalResultSchema = z.object({
  exitCode: z.int().nullable(),
  signal: z.string().nullable(),
  timedOut: z.boolean(),
  cancelled: z.boolean(),
  safeDeleteNotCompleted: z.boolean(),
  cleanupCompleted: z.boolean(),
  error: z.record(z.string(), z.unknown()).nullable(),
});

/** Validates the launcher's report on a command. */
export function parseFinalResult(value: unknown): z.infer<typeof finalResultSchema> {
  const { data } = finalResultSchema.safeParse(value);
  if (data) return data;
  throw new VzxLinuxError('VZX_LINUX_PROTOCOL_MISMATCH', {
    phase: 'ipc',
    message: 'Linux VZX final result is malformed',
  });
}
