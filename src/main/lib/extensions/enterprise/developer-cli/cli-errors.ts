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

/** Returns the error of a command-line tool that failed, with the members of Node's own errors. */
export function createExecError(
  command: string,
  { exitCode, signal, stdout, stderr, timedOut, truncated }: RunResult,
): Error {
  const isMissing = exitCode === null && !signal && !timedOut && stderr.includes('ENOENT');
  const reason = truncated ? 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER' : exitCode;
  const error = new Error(stderr.trim() || `${command} failed`);
  const killed = timedOut || signal !== undefined;
  return Object.assign(error, { code: isMissing ? 'ENOENT' : reason, killed, stdout, stderr });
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
