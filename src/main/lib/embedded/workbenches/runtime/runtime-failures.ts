import { CodedError, errorMessage } from '#shared/errors.ts';
import type { ReadinessCode, RuntimeFailureCode } from './error-codes.ts';

const readinessMessages: Record<ReadinessCode, string> = {
  DISCOVERY_TIMEOUT: 'VadaVor discovery did not complete in time',
  DISCOVERY_FAILED: 'VadaVor discovery failed',
  RUNTIME_NOT_REGISTERED: 'MCP App runtime is not registered',
  UPSTREAM_OWNER_CONFLICT: 'MCP App upstream conflicts with the configured VadaVor runtime',
};

/** Reports that the tools of a workbench package are not available. */
export class McpAppRuntimeReadinessError extends CodedError {
  declare readonly code: ReadinessCode;
  readonly serverName: string;
  readonly retryable: boolean;

  constructor(code: ReadinessCode, serverName: string, cause?: unknown) {
    super(code, { message: readinessMessages[code], cause });
    this.serverName = serverName;
    this.retryable = code === 'DISCOVERY_TIMEOUT';
  }
}

/** Names the reason why a package did not start, for the log and the windows. */
export function classifyRuntimeError(error: unknown): RuntimeFailureCode {
  if (error instanceof McpAppRuntimeReadinessError) return error.code;
  const text = errorMessage(error);
  if (/ENOENT|bundle/.test(text)) return 'BUNDLE_NOT_FOUND';
  if (text.includes('does not provide ensureRuntime')) return 'EXPORT_MISSING';
  if (/timed out|[Tt]imeout/.test(text)) return 'ENSURE_RUNTIME_TIMEOUT';
  return 'ENSURE_RUNTIME_FAILED';
}
