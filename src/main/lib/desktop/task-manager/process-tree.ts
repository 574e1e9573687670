import { resolvePowerShellExecutable } from '#platform/system/powershell.ts';
import { readProgramOutput } from '#main/lib/system/program-output.ts';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { parseCimDate } from './windows-values.ts';

export const ENUMERATE_RETRY = 1;
export const ENUMERATE_TIMEOUT_MS = 10_000;
export const ENUMERATE_MAX_BUFFER = 16 * 1024 * 1024;
export const MAX_SUBTREE_NODES = 500;

const limits = { timeout: ENUMERATE_TIMEOUT_MS, maxOutput: ENUMERATE_MAX_BUFFER };
const processTableScript = [
  '[Console]::OutputEncoding = [Text.Encoding]::UTF8',
  'Get-CimInstance Win32_Process -Property ProcessId,ParentProcessId,Name,CommandLine,CreationDate -OperationTimeoutSec 3 | Select-Object ProcessId,ParentProcessId,Name,CommandLine,CreationDate | ConvertTo-Json -Compress',
].join('; ');

export interface ProcessRecord {
  pid: number;
  /** 0 if unknown. */
  ppid: number;
  name: string;
  command: string;
  creationMs?: number;
}

export interface SubtreeNode extends ProcessRecord {
  /** 1 for a child of the root. */
  depth: number;
  /** The process ids from the root down to this process. */
  chain: number[];
}

interface Deps {
  runProgram: RunProgram;
  log: Pick<CategoryLogger, 'warn'>;
}

/** Lists the processes of a Windows computer. Returns an empty list if that fails. */
export async function enumerateWindows({ runProgram, log }: Deps): Promise<ProcessRecord[]> {
  const args = ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', processTableScript];
  for (let attempt = 1; attempt <= ENUMERATE_RETRY + 1; attempt += 1) {
    try {
      const program = resolvePowerShellExecutable();
      return parseWindowsRows(await readProgramOutput(runProgram, program, args, limits), log);
    } catch (error) {
      const data = { attempt, error: errorMessage(error) };
      log.warn('Windows process table enumeration failed', data);
    }
  }
  log.warn('Windows process table enumeration gave up');
  return [];
}

export function parseWindowsRows(
  output: string,
  log: Pick<CategoryLogger, 'warn'>,
): ProcessRecord[] {
  const text = output.replace(/^\uFEFF/, '').trim();
  if (text === '') return [];
  const value = parseJson(text);
  if (value === undefined) {
    log.warn('Failed to parse Windows process table JSON');
    return [];
  }
  return [value]
    .flat()
    .filter(isRecord)
    .flatMap((row) => {
      const { ProcessId: pid, ParentProcessId: ppid, Name, CommandLine, CreationDate } = row;
      if (!Number.isInteger(pid)) return [];
      const name = typeof Name === 'string' ? Name : '';
      const creationMs = parseCimDate(CreationDate);
      return {
        pid: pid as number,
        ppid: Number.isInteger(ppid) ? (ppid as number) : 0,
        name,
        command: typeof CommandLine === 'string' ? CommandLine : name,
        ...(creationMs !== undefined && { creationMs }),
      };
    });
}

/** Lists the processes of a macOS or Linux computer. Returns an empty list if that fails. */
export async function enumeratePosix({ runProgram, log }: Deps): Promise<ProcessRecord[]> {
  try {
    const args = ['-axo', 'pid=,ppid=,command='];
    const output = await readProgramOutput(runProgram, 'ps', args, limits);
    return output.split('\n').flatMap((line) => {
      const [, pid, ppid, command] = /^\s*(\d+)\s+(\d+)\s+(\S.*)$/.exec(line) ?? [];
      if (!command) return [];
      return { pid: Number(pid), ppid: Number(ppid), name: command.split(' ')[0]!, command };
    });
  } catch (error) {
    log.warn('POSIX process table enumeration failed', { error: errorMessage(error) });
    return [];
  }
}

/** Returns the descendants of a process in breadth-first order, each of them once. */
export function buildProcessSubtree(
  root: number,
  records: readonly ProcessRecord[],
): SubtreeNode[] {
  const children = new Map<number, ProcessRecord[]>();
  for (const record of records) {
    const siblings = children.get(record.ppid);
    if (siblings) siblings.push(record);
    else children.set(record.ppid, [record]);
  }
  const visited = new Set([root]);
  const nodes: SubtreeNode[] = [];
  const queue: SubtreeNode[] = [];
  const enqueueChildren = (pid: number, depth: number, chain: number[]): void => {
    for (const child of children.get(pid) ?? []) {
      if (!visited.has(child.pid)) queue.push({ ...child, depth, chain: [...chain, child.pid] });
    }
  };
  enqueueChildren(root, 1, [root]);
  for (const node of queue) {
    if (nodes.length >= MAX_SUBTREE_NODES) break;
    if (visited.has(node.pid)) continue;
    visited.add(node.pid);
    nodes.push(node);
    enqueueChildren(node.pid, node.depth + 1, node.chain);
  }
  return nodes;
}
