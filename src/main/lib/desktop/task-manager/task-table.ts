import { execFile } from 'node:child_process';
import path from 'node:path';
import { resolvePowerShellExecutable } from '#platform/system/powershell.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { parseCimDate } from './windows-values.ts';

export const MAX_BUFFER = 16 * 1024 * 1024;
export const QUERY_BATCH_SIZE = 50;
const maxAncestors = 2000;
const maxNameLength = 128;
const tableTimeoutMs = 10_000;

/** A process with the resources that it uses. */
export interface TaskProcess {
  pid: number;
  parentPid: number;
  executable: string;
  /** Always null here; it follows from two readings. */
  cpuPercent: number | null;
  memoryBytes: number | null;
  cpuTimeMs?: number;
  creationTime?: number;
}

/** Runs a PowerShell script and returns its output, or an empty text. */
type RunQuery = (script: string) => Promise<string>;

export type RunTable = typeof runTable;

const taskTableScript = [
  '[Console]::OutputEncoding = [Text.Encoding]::UTF8',
  'Get-CimInstance Win32_Process -Property ProcessId,ParentProcessId,Name,WorkingSetSize,KernelModeTime,UserModeTime,CreationDate -OperationTimeoutSec 3 | Select-Object ProcessId,ParentProcessId,Name,WorkingSetSize,KernelModeTime,UserModeTime,CreationDate | ConvertTo-Json -Compress',
].join('; ');

/** Lists all processes of the computer. Returns an empty list if that fails. */
export async function readTaskProcesses(
  platform: string = process.platform,
  run: RunTable = runTable,
): Promise<TaskProcess[]> {
  if (platform === 'win32') {
    return parseWindowsTaskProcessTable(await createWindowsQuery(run)(taskTableScript));
  }
  const args = ['-axo', 'pid=,ppid=,time=,rss=,lstart=,command='];
  return parsePosixTaskProcessTable((await run('ps', args, tableTimeoutMs)).output);
}

export function createWindowsQuery(run: RunTable = runTable): RunQuery {
  return async (script) => {
    const args = ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', script];
    return (await run(resolvePowerShellExecutable(), args, tableTimeoutMs)).output;
  };
}

export function parseWindowsTaskProcessTable(text: string): TaskProcess[] {
  const value = parseJson(text.replace(/^\uFEFF/, ''));
  return [value]
    .flat()
    .filter(isRecord)
    .flatMap((row) => {
      const { ProcessId: pid, ParentProcessId: parentPid, KernelModeTime, UserModeTime } = row;
      if (!isSafeInteger(pid) || pid <= 0 || !isSafeInteger(parentPid) || parentPid < 0) return [];
      const name = typeof row.Name === 'string' ? path.win32.basename(row.Name.trim()) : '';
      const creationTime = parseCimDate(row.CreationDate);
      const hasTimes = isAmount(KernelModeTime) && isAmount(UserModeTime);
      return {
        pid,
        parentPid,
        executable: toDisplayName(name),
        cpuPercent: null,
        memoryBytes: isAmount(row.WorkingSetSize) ? row.WorkingSetSize : null,
        // Windows counts units of 100 nanoseconds.
        ...(hasTimes && { cpuTimeMs: (KernelModeTime + UserModeTime) / 10_000 }),
        ...(isSafeInteger(creationTime) && { creationTime }),
      };
    });
}

/** Returns a process and its ancestors up to the main process, or just the processes that are known already. */
export async function readWindowsTaskAncestors(
  query: RunQuery,
  start: number,
  known: readonly Pick<TaskProcess, 'pid'>[] = [],
  mainPid = process.pid,
): Promise<TaskProcess[]> {
  const properties = 'ProcessId,ParentProcessId,CreationDate';
  const output = `Select-Object ${properties} | ConvertTo-Json -Compress`;
  const find = `Get-CimInstance Win32_Process -Property ${properties} -Filter`;
  const lines: string[] = [];
  const pids = known.slice(0, 2 * QUERY_BATCH_SIZE).map(({ pid }) => pid);
  for (let index = 0; index < pids.length; index += QUERY_BATCH_SIZE) {
    const batch = pids.slice(index, index + QUERY_BATCH_SIZE);
    const filter = batch.map((pid) => `ProcessId = ${pid}`).join(' OR ');
    lines.push(`${find} '${filter}' -OperationTimeoutSec 3 | ForEach-Object { $_ | ${output} }`);
  }
  if (lines.length === 0) {
    lines.push(
      `$seek = [uint32]${start}`,
      '$seen = @{}',
      `while ($seek -gt 0 -and $seen.Count -lt ${maxAncestors} -and -not $seen.ContainsKey($seek)) {`,
      '  $seen[$seek] = $true',
      `  $found = ${find} "ProcessId = $seek" -OperationTimeoutSec 3`,
      '  if ($null -eq $found) { break }',
      `  $found | ${output}`,
      `  if ($found.ProcessId -eq ${mainPid}) { break }`,
      '  $seek = [uint32]$found.ParentProcessId',
      '}',
    );
  }
  const text = await query(lines.join('\n'));
  return text.split(/\r?\n/).flatMap(parseWindowsTaskProcessTable);
}

const posixLine =
  /^\s*(\d+)\s+(\d+)\s+([\d:.-]+)\s+(\d+)\s+([A-Z][a-z]{2}\s+[A-Z][a-z]{2}\s+\d{1,2}\s+\d\d:\d\d:\d\d\s+\d{4})\s+(\S.*)$/;

export function parsePosixTaskProcessTable(text: string): TaskProcess[] {
  return text.split('\n').flatMap((line) => {
    const [, pid, parentPid, cpuTime, kilobytes, started, command] = posixLine.exec(line) ?? [];
    if (!command) return [];
    const cpuTimeMs = parseCpuTime(cpuTime!);
    const creationTime = Date.parse(started!);
    return {
      pid: Number(pid),
      parentPid: Number(parentPid),
      executable: toDisplayName(readExecutable(command)),
      cpuPercent: null,
      memoryBytes: Number(kilobytes) * 1024,
      ...(cpuTimeMs !== undefined && { cpuTimeMs }),
      ...(Number.isFinite(creationTime) && { creationTime }),
    };
  });
}

/** Runs a command that prints a table, whose dates and numbers do not depend on the user's language. Never fails. */
export function runTable(
  file: string,
  args: readonly string[],
  limitMs: number,
  { platform = process.platform as string, environment = process.env } = {},
): Promise<{ output: string; collectorPid: number | undefined }> {
  const env = { ...environment };
  if (platform !== 'win32') {
    const characters = env.LC_ALL || env.LC_CTYPE || env.LANG;
    delete env.LC_ALL;
    if (platform === 'darwin') env.LC_CTYPE = 'en_US.UTF-8';
    else if (characters) env.LC_CTYPE = characters;
    env.LC_TIME = 'C';
    env.LC_NUMERIC = 'C';
  }
  const options = { env, encoding: 'utf8', timeout: limitMs, maxBuffer: MAX_BUFFER } as const;
  return new Promise((resolve) => {
    const child = execFile(file, args, { ...options, windowsHide: true }, (error, output) =>
      resolve({ output: error ? '' : output, collectorPid: child.pid }),
    );
  });
}

/** Parses "[days-]hours:minutes:seconds" and macOS's "minutes:seconds.hundredths". */
function parseCpuTime(text: string): number | undefined {
  const [, days = '0', clock = ''] = /^(?:(\d+)-)?([\d:.]+)$/.exec(text) ?? [];
  const parts = clock.split(':').map(Number);
  if (parts.length < 2 || parts.some(Number.isNaN)) return undefined;
  const seconds = parts.reduce((total, part) => total * 60 + part, 0);
  return Math.round((Number(days) * 86_400 + seconds) * 1000);
}

/** Returns the program's name from a command line, in which a path may contain spaces on macOS. */
function readExecutable(command: string): string {
  const application = /\/([^/]+)$/.exec(command.split(/(?<!\s)\s+-/)[0]!)?.[1];
  return /\.app\//.test(command) && application
    ? application
    : path.basename(command.split(' ')[0]!);
}

function toDisplayName(name: string): string {
  return name.slice(0, maxNameLength) || 'Process';
}

function isSafeInteger(value: unknown): value is number {
  return Number.isSafeInteger(value);
}

function isAmount(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0;
}
