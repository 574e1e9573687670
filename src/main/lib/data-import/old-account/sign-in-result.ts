import {
  type ClassifiedNetworkError,
  classifyNetworkError,
} from '#main/lib/network/network-error.ts';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import { describeAuthFailure } from '#shared/auth-failure.ts';
import {
  OLD_ACCOUNT_AUTH_CHANNEL,
  type OldAccountAuthResult,
} from '#shared/data-import/old-account.ts';
import { errorCode, hasErrorCode } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { Translator } from '#shared/locale/translate.ts';
import type { CategoryLogger } from '#shared/logger.ts';

type SafeErrorDetail = Record<string, string | number | boolean>;

const maxErrorBodyBytes = 1024 * 1024;
const maxDetailLength = 500;
/** The fields of an error response that hold no personal data. */
const safeDetailFields = [
  'code',
  'error',
  'message',
  'detail',
  'error_description',
  'request_id',
  'trace_id',
  'errorCode',
];

/** Returns what the log may say about a failed response, or undefined if it explains nothing. Never throws. */
export async function getSafeErrorResponseDetail(
  response: Response,
): Promise<SafeErrorDetail | undefined> {
  const bytes = await readBoundedBody(response, maxErrorBodyBytes).catch(() => undefined);
  const body = bytes && parseJson(Buffer.from(bytes).toString());
  if (!isRecord(body)) return undefined;
  const detail: SafeErrorDetail = {};
  for (const name of safeDetailFields) {
    const value = body[name];
    if (typeof value === 'string') detail[name] = value.slice(0, maxDetailLength);
    if (typeof value === 'number' || typeof value === 'boolean') detail[name] = value;
  }
  return Object.keys(detail).length > 0 ? detail : undefined;
}

/** Explains to the user why a sign-in with an old account has failed. */
export function describeFailure(error: unknown, t: Translator): string {
  return hasErrorCode(error, 'NETWORK')
    ? buildNetworkErrorMessage(classifyNetworkError(error), t)
    : describeAuthFailure(t, errorCode(error));
}

/** Explains to the user why the account service could not be reached. */
export function buildNetworkErrorMessage(failure: ClassifiedNetworkError, t: Translator): string {
  const { type, code = 'unknown', address, port, rawMessage } = failure;
  const server = address && port !== undefined ? `${address}:${port}` : address;
  const endpoint = server ? t('oldAccount.endpoint', { endpoint: server }) : '';
  switch (type) {
    case 'proxy_unreachable':
    case 'connection_refused':
      return t(`oldAccount.failed.${type}`, { endpoint, code });
    case 'dns_failed':
      return t('oldAccount.failed.dns_failed', { code });
    case 'unknown':
      return t('oldAccount.failed.unknown', { message: rawMessage });
    case 'proxy_tunnel_failed':
    case 'timeout':
      return t(`oldAccount.failed.${type}`);
  }
}

/** Tells the windows how the sign-in ended. The log does not say who signed in. */
export function broadcastOldAccountAuthResult(
  result: OldAccountAuthResult,
  {
    windows,
    log,
  }: { windows: readonly Pick<ShellWindow, 'isClosed' | 'page'>[]; log: CategoryLogger },
): void {
  const open = windows.filter((window) => !window.isClosed);
  const targetWindows = open.length;
  if (result.success) log.info('Broadcasting old account auth result (success)', { targetWindows });
  else {
    const { error } = result;
    log.warn('Broadcasting old account auth result (failure)', { error, targetWindows });
  }
  for (const { page } of open) {
    try {
      page.send(OLD_ACCOUNT_AUTH_CHANNEL, { ...result, timestamp: Date.now() });
    } catch {
      // The window has closed meanwhile.
    }
  }
}
