import { errorCode, errorMessage } from '#shared/errors.ts';

const statusOfCode: Readonly<Record<string, number>> = {
  RUNTIME_NOT_REGISTERED: 404,
  DISCOVERY_TIMEOUT: 503,
  DISCOVERY_FAILED: 500,
  UPSTREAM_OWNER_CONFLICT: 500,
};

/** Returns the HTTP answer for a view whose runtime has not started. */
export function resolveMcpAppRuntimeHttpError(error: unknown): { status: number; message: string } {
  const message = errorMessage(error);
  const status = statusOfCode[errorCode(error) ?? ''];
  return status === undefined
    ? { status: 502, message: `Failed to initialize MCP App runtime: ${message}` }
    : { status, message };
}
