import type { RunResult } from '#main/lib/system/run-program.ts';
import { CodedError } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';

export interface ExecErrorInfo {
  kind: 'not_found' | 'timeout' | 'buffer_overflow' | 'process_error';
  exitCode: number | null;
  stderr: string;
  stdout: string;
}

export const SKILL_INSTALL_FAILED = 46400;
export const SKILL_UNINSTALL_FAILED = 46600;

/** A command-line tool ended with an error or could not be run. */
export class CliExecutionError extends Error {
  readonly code: number | string | null;
  readonly killed: boolean;
  readonly stdout: string;
  readonly stderr: string;

  constructor(command: string, { exitCode, signal, stdout, stderr, ...result }: RunResult) {
    super(stderr.trim() || `${command} failed`);
    const isMissing = exitCode === null && !signal && !result.timedOut && stderr.includes('ENOENT');
    this.code = isMissing ? 'ENOENT' : exitCode;
    if (result.truncated && !isMissing) this.code = 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER';
    this.killed = result.timedOut || signal !== undefined;
    this.stdout = stdout;
    this.stderr = stderr;
  }
}

/** A skill command of the development platform's tool failed. Pages read the numeric code from the message. */
export class XepoCliError extends CodedError {
  readonly operationCode: number;
  readonly stderr: string;
  readonly exitCode: number | null;
  readonly kind: ExecErrorInfo['kind'];

  constructor(operationCode: number, firstLine: string, info: ExecErrorInfo) {
    const { stderr, exitCode, kind } = info;
    super('XEPO_SKILL_COMMAND_FAILED', {
      message: JSON.stringify({ code: operationCode, message: firstLine, kind, exitCode }),
      details: { kind, code: String(operationCode) },
    });
    this.operationCode = operationCode;
    this.stderr = stderr;
    this.exitCode = exitCode;
    this.kind = kind;
  }
}

/** Says why a program failed. */
export function extractExecError(error: unknown): ExecErrorInfo {
  if (!(error instanceof Error)) {
    return { kind: 'process_error', exitCode: null, stderr: String(error), stdout: '' };
  }
  const { code, killed, signal, stderr, stdout }: Record<string, unknown> = isRecord(error)
    ? error
    : {};
  const output = { stderr: readOutput(stderr), stdout: readOutput(stdout) };
  if (code === 'ENOENT') {
    return { kind: 'not_found', exitCode: null, stderr: error.message, stdout: '' };
  }
  if (killed || signal) return { kind: 'timeout', exitCode: null, ...output };
  if (typeof code === 'string' && code.includes('MAXBUFFER')) {
    return { kind: 'buffer_overflow', exitCode: null, ...output };
  }
  return { kind: 'process_error', exitCode: typeof code === 'number' ? code : null, ...output };
}

function readOutput(output: unknown): string {
  return typeof output === 'string' ? output : '';
}
