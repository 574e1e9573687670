import { CodedError } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { safeGatewayErrorCodes } from './diagnostics.ts';

type KibuyQueryErrorCode =
  | 'KIBUY_QUERY_INVALID'
  | 'KIBUY_QUERY_TOO_LARGE'
  | 'KIBUY_QUERY_PREFIX_EMPTY';

export type KibuyErrorCode =
  | KibuyQueryErrorCode
  | 'KIBUY_REQUEST_CONTEXT_UNAVAILABLE'
  | 'KIBUY_REVIEW_IDENTITY_INVALID'
  | 'TOOL_CALL_CONTEXT_MISSING';

/** The user's message cannot accompany a request. */
export class KibuyQueryError extends CodedError {
  declare readonly code: KibuyQueryErrorCode;

  constructor(code: KibuyQueryErrorCode) {
    super(code);
  }
}

export class KibuyRequestContextError extends CodedError {
  constructor() {
    super('KIBUY_REQUEST_CONTEXT_UNAVAILABLE');
  }
}

export class KibuyReviewIdentityError extends CodedError {
  constructor() {
    super('KIBUY_REVIEW_IDENTITY_INVALID');
  }
}

/** A call of the connector does not belong to a running turn. */
export class ToolCallContextError extends CodedError {
  constructor() {
    super('TOOL_CALL_CONTEXT_MISSING');
  }
}

const genericMessage = 'Kibuy MCP request failed; see the diagnostic log';

/** Messages that this application writes itself, so that they cannot quote the platform. */
const safeLocalMessages: ReadonlySet<string> = new Set([
  'Gateway request cancelled',
  'The provider token could not be renewed; try again later',
]);

/** Returns an error that quotes nothing from the platform and can be shown to the user and the model. */
export function sanitizeKibuyMcpError(error: unknown): Error {
  if (error instanceof KibuyQueryError) return new KibuyQueryError(error.code);
  if (error instanceof KibuyRequestContextError) return new KibuyRequestContextError();
  if (error instanceof ToolCallContextError) return new ToolCallContextError();
  const { name, message, code, data } = readFields(error);
  const isKnown = typeof message === 'string' && safeLocalMessages.has(message);
  const errCode = isRecord(data) ? data.errCode : undefined;
  const safe = new Error(isKnown ? message : genericMessage);
  if (name === 'AbortError' || name === 'TimeoutError') safe.name = name;
  return Object.assign(
    safe,
    Number.isSafeInteger(code) && { code },
    safeGatewayErrorCodes.has(errCode) && { data: { errCode } },
  );
}

function readFields(error: unknown): Record<string, unknown> {
  if (typeof error !== 'object' || error === null) return {};
  const { name, message, code, data } = error as Record<string, unknown>;
  return { name, message, code, data };
}
