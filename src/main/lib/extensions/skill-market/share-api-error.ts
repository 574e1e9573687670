import type { CategoryLogger } from '#shared/logger.ts';
import { isRecord, parseJson } from '#shared/json.ts';

/** The market answered with an error code of its own. */
export class ShareApiError extends Error {
  override readonly name = 'ShareApiError';
  readonly code: number;
  readonly status: number;

  constructor(code: number, status: number, message: string) {
    super(message);
    this.code = code;
    this.status = status;
  }
}

const maxQuotedLength = 200;

/** Returns the error that a failed response of the market stands for. */
export async function parseErrorResponse(
  response: Response,
  label: string,
  log: CategoryLogger,
): Promise<Error> {
  const { status, statusText } = response;
  const text = await response.text().catch(() => '');
  const body = parseJson(text);
  if (isRecord(body)) {
    const code = [body.code, body.error_code].find((value) => typeof value === 'number');
    if (code !== undefined) {
      const message = [body.message, body.msg].find((value) => typeof value === 'string');
      log.warn(`${label}: server returned error code`, { code, message, status });
      return new ShareApiError(code, status, message ?? statusText);
    }
  }
  const quoted = text && ` - Response: ${text.slice(0, maxQuotedLength)}`;
  return Object.assign(new Error(`HTTP error ${status}: ${statusText}${quoted}`), { status });
}
