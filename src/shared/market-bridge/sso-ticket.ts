import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** The ticket in the form that market pages expect. */
export interface SsoTicketRecord {
  code: '200';
  /** The token, which may be empty. */
  data: string;
  /** In epoch milliseconds. */
  expiresTime: number;
  signature: '';
  timestamp: string;
}

interface FetchedTicket {
  authToken: string;
  /** In seconds. */
  expiresIn: number;
  errorCode?: string;
}

const defaultLifetimeMs = 55_000;

/** Gets the ticket with which a framed page signs in. Throws if the service refuses it; other failures give an empty token. */
export async function fetchMarketIframeSsoTicket(
  fetchTicket: () => Promise<FetchedTicket>,
  log: CategoryLogger,
): Promise<SsoTicketRecord> {
  const { authToken, expiresIn, errorCode } = await fetchTicket().catch((error: unknown) => {
    log.warn('Failed to fetch SSO ticket for iframe', { error: errorMessage(error) });
    return { authToken: '', expiresIn: 0, errorCode: undefined };
  });
  if (errorCode) throw new SsoTicketError(errorCode);
  if (authToken) log.info('SSO ticket fetched for iframe', { expiresIn });
  else log.warn('SSO ticket request returned an empty token');
  const now = Date.now();
  return {
    code: '200',
    data: authToken,
    expiresTime: now + (expiresIn > 0 ? expiresIn * 1000 : defaultLifetimeMs),
    signature: '',
    timestamp: String(now),
  };
}

/** The service has refused the ticket. The message is its code. */
export class SsoTicketError extends Error {
  readonly code: string;

  constructor(code: string) {
    super(code);
    this.code = code;
  }
}
