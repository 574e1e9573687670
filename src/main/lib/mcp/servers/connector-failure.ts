import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { ConnectorFailure, ConnectorFailureCode } from '#shared/mcp/connector.ts';

const patterns: [RegExp, ConnectorFailureCode][] = [
  [/ETIMEDOUT|TIMEOUT|timed out/i, 'timeout'],
  [/ENOTFOUND|EAI_AGAIN/i, 'dns'],
  [/ECONNREFUSED/i, 'connection_refused'],
  [/ECONNRESET/i, 'connection_reset'],
  [/CERT_|TLS|SSL/i, 'tls'],
  [/ENOENT/i, 'process_not_found'],
];

/** Why a program is of no use, with what it has said about it, if anything. */
export class ProgramFailure extends Error {
  constructor(said: string, cause: unknown) {
    super(said || errorMessage(cause), { cause });
  }
}

/**
 * What went wrong with a server, read from the error and its causes; a deeper one tells more. Words never
 * count as a refused sign-in: "Unexpected token" is none.
 */
export function classifyConnectorDiagnosticFailure(error: unknown): ConnectorFailure {
  const failure: ConnectorFailure = {
    occurredAt: new Date().toISOString(),
    code: 'unknown',
    message: errorMessage(error),
  };
  // What a program says may mention anything.
  const isProgram = error instanceof ProgramFailure;
  let level = isProgram ? error.cause : error;
  for (let depth = 0; depth < 3 && isRecord(level); depth++, level = level.cause) {
    const { code, message } = level;
    const text = [code, typeof message === 'string' ? message.slice(0, 4096) : undefined]
      .filter((part) => typeof part === 'string')
      .join(' ');
    if (!isProgram && message) failure.message = errorMessage(level);
    failure.httpStatus = httpStatusOf(level) ?? failure.httpStatus;
    if (failure.httpStatus === 401 || failure.httpStatus === 403) {
      return { ...failure, code: 'authentication' };
    }
    failure.code = patterns.find(([pattern]) => pattern.test(text))?.[1] ?? failure.code;
  }
  return failure;
}

function httpStatusOf({ status, statusCode, code }: Record<string, unknown>): number | undefined {
  return [status, statusCode, code]
    .map(Number)
    .find((value) => Number.isInteger(value) && value >= 100 && value < 600);
}
