import { CodedError, errorMessage } from '#shared/errors.ts';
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

/** The failure of a local server. The message is the end of its error output, if there is any. */
export class ProgramFailure extends CodedError {
  constructor(errorOutput: string, cause: unknown) {
    super('CONNECTOR_PROGRAM_FAILED', { message: errorOutput || errorMessage(cause), cause });
  }
}

export interface CloudBlockEvidence {
  origin: string;
  httpStatus: number;
  occurredAt: string;
}

/**
 * Classifies an error and its causes; a deeper cause overrides the one above. With `statusFieldsOnly`, words in a
 * message never count as an authentication failure, so "Unexpected token" is not mistaken for one.
 */
export function classifyConnectorDiagnosticFailure(
  error: unknown,
  statusFieldsOnly = false,
): ConnectorFailure {
  const failure: ConnectorFailure = {
    occurredAt: new Date().toISOString(),
    code: 'unknown',
    message: readMessage(error),
  };
  // A program's error output can contain any word, so only the cause is classified.
  const isProgram = error instanceof ProgramFailure;
  let level = isProgram ? error.cause : error;
  for (let depth = 0; depth < 3 && isRecord(level); depth++, level = level.cause) {
    const { code, message } = level;
    const text = [code, typeof message === 'string' ? message.slice(0, 4096) : undefined]
      .filter((part) => typeof part === 'string')
      .join(' ');
    if (!isProgram && message) failure.message = readMessage(level);
    failure.httpStatus =
      httpStatusOf(level) ??
      (statusFieldsOnly ? undefined : findAuthStatus(text)) ??
      failure.httpStatus;
    if (failure.httpStatus === 401 || failure.httpStatus === 403) {
      return { ...failure, code: 'authentication' };
    }
    const matched = patterns.find(([pattern]) => pattern.test(text))?.[1];
    const isAuthWord = !statusFieldsOnly && /AUTH|CREDENTIAL|TOKEN/i.test(text);
    failure.code = matched ?? (isAuthWord ? 'authentication' : failure.code);
  }
  return failure;
}

/** Recognises status 451, and status 403 with the wording of a firewall's block page. */
export function readCloudBlockEvidence(
  url: string,
  error: unknown,
): CloudBlockEvidence | undefined {
  const { httpStatus, message, occurredAt } = classifyConnectorDiagnosticFailure(error, true);
  const isBlocked = httpStatus === 451 || (httpStatus === 403 && /blocked|firewall/i.test(message));
  return isBlocked ? { origin: new URL(url).origin, httpStatus, occurredAt } : undefined;
}

/** Returns the server's own words, without those of the client library, or else the status. */
function readMessage(error: unknown): string {
  const message = errorMessage(error).replace(/^Error POSTing to endpoint[^:]*: ?/, '');
  const status = isRecord(error) ? httpStatusOf(error) : undefined;
  return status !== undefined && ['', '{}', 'null'].includes(message) ? `HTTP ${status}` : message;
}

function findAuthStatus(text: string): number | undefined {
  return [401, 403].find((status) => new RegExp(`\\b${status}\\b`).test(text));
}

function httpStatusOf(level: Record<string, unknown>): number | undefined {
  // The client library reports this status without its number.
  if (level.name === 'InsufficientScopeError') return 403;
  const { status, statusCode, code } = level;
  return [status, statusCode, code]
    .map(Number)
    .find((value) => Number.isInteger(value) && value >= 100 && value < 600);
}
