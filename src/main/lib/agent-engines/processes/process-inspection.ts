import * as z from 'zod';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { parseJson } from '#shared/json.ts';
import type { EnginePlatform } from './terminate-process-tree.ts';

const PROCESS_INSPECT_TIMEOUT_MS = 10_000;
const limits = { timeout: PROCESS_INSPECT_TIMEOUT_MS, maxOutput: 262_144 };

export interface ProcessSnapshot {
  pid: number;
  startedAtMs: number;
  commandLine: string;
  executablePath?: string;
}

interface InspectionDeps {
  platform: EnginePlatform;
  runProgram: RunProgram;
  isProcessAlive: (pid: number) => boolean;
}

/** Returns what runs under a process id, or undefined if nothing does. Throws if a live process cannot be read. */
export async function inspectProcess(
  pid: number,
  deps: InspectionDeps,
): Promise<ProcessSnapshot | undefined> {
  try {
    const inspect = deps.platform.isWindows ? inspectWindowsProcess : inspectPosixProcess;
    return await inspect(pid, deps.runProgram);
  } catch (error) {
    if (deps.isProcessAlive(pid)) throw error;
    return undefined;
  }
}

async function inspectPosixProcess(pid: number, run: RunProgram): Promise<ProcessSnapshot> {
  const args = ['-p', String(pid), '-o', 'lstart=', '-o', 'command='];
  const env = { PATH: process.env.PATH, LC_ALL: 'C', TZ: 'UTC' };
  const { exitCode, stdout } = await run('ps', args, { ...limits, env });
  // The line reads "Sat Dec 26 16:02:00 2026 /usr/bin/program argument".
  const [, startedAt, commandLine = ''] = /^((?:\S+\s+){4}\d{4})\s*(.*)/.exec(stdout.trim()) ?? [];
  const startedAtMs = Date.parse(`${startedAt} UTC`);
  if (exitCode !== 0 || Number.isNaN(startedAtMs)) throw inspectionError(pid, exitCode);
  return { pid, startedAtMs, commandLine };
}

async function inspectWindowsProcess(
  pid: number,
  run: RunProgram,
): Promise<ProcessSnapshot | undefined> {
  const script = [
    "$ErrorActionPreference = 'Stop'",
    '[Console]::OutputEncoding = [Text.Encoding]::UTF8',
    `$p = Get-CimInstance Win32_Process -Filter 'ProcessId = ${pid}'`,
    'if ($null -eq $p) { exit 0 }',
    '$started = ([DateTimeOffset]$p.CreationDate).ToUnixTimeMilliseconds()',
    '@{ ProcessId = $p.ProcessId; StartedAtMs = $started; ExecutablePath = $p.ExecutablePath; CommandLine = $p.CommandLine } | ConvertTo-Json -Compress',
  ].join('; ');
  const args = ['-NoProfile', '-NonInteractive', '-Command', script];
  const { exitCode, stdout } = await run('powershell.exe', args, limits);
  if (exitCode !== 0) throw inspectionError(pid, exitCode);
  return parseWindowsProcessSnapshot(stdout, pid);
}

const windowsProcessSchema = z.object({
  ProcessId: z.number(),
  StartedAtMs: z.number(),
  ExecutablePath: z.string().catch(''),
  CommandLine: z.string().catch(''),
});

function parseWindowsProcessSnapshot(output: string, pid: number): ProcessSnapshot | undefined {
  const found = windowsProcessSchema.safeParse(parseJson(output.trim())).data;
  if (found?.ProcessId !== pid) return undefined;
  return {
    pid,
    startedAtMs: found.StartedAtMs,
    commandLine: found.CommandLine,
    ...(found.ExecutablePath && { executablePath: found.ExecutablePath }),
  };
}

function inspectionError(pid: number, exitCode: number | null): Error {
  return new Error(`Failed to inspect process ${pid} (exit code ${exitCode})`);
}
