import * as z from 'zod';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { CodedError } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';

/** Signs the tool in as the application's user. It can be used once. */
export interface FeltoTicket {
  exchangeTicket: string;
  context: {
    expires_at: number;
    base_url: string;
    corp_id: string;
    user_id: string;
    exchange_id: string;
  };
}

interface Deps {
  fetch: typeof fetch;
  getAccessToken: () => Promise<string | null>;
  now?: () => number;
}

const ticketPath = '/openapi/desktop-login/tickets';
const maxErrorBytes = 4096;
const maxTicketBytes = 64 * 1024;
const requestTimeoutMs = 10_000;
const requestIdPattern = /^(?:[\da-f]{32}|[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})$/i;

const idSchema = z.string().min(1).max(512);
const ticketSchema = z.object({
  status: z.literal('ticket_issued'),
  can_auto_use: z.literal(false),
  exchange_ticket: z.string().min(1).max(16_384),
  expires_in: z.int().min(1).max(300),
  corp_id: idSchema,
  user_id: idSchema,
  exchange_id: idSchema,
});
const serviceCode = z
  .string()
  .regex(/^[a-z]\w{2,63}$/i)
  .optional()
  .catch(undefined);
const refusalSchema = z.object({ code: serviceCode, error_code: serviceCode });

/** Throws `FELTO_TICKET_REFUSED` or `FELTO_TICKET_INVALID` if the platform issues none. */
export async function requestFeltoTicket(
  origin: string,
  signal: AbortSignal,
  { fetch: send, getAccessToken, now = Date.now }: Deps,
): Promise<FeltoTicket> {
  const response = await send(`${origin}${ticketPath}`, {
    method: 'POST',
    headers: { authorization: `Bearer ${await getAccessToken()}` },
    // A redirect would pass the token on.
    redirect: 'error',
    signal: AbortSignal.any([signal, AbortSignal.timeout(requestTimeoutMs)]),
  });
  if (!response.ok) throw await readRefusal(response);
  const body = await readBoundedBody(response, maxTicketBytes);
  return parseFeltoTicket(parseJson(Buffer.from(body).toString()), origin, now());
}

function parseFeltoTicket(body: unknown, baseUrl: string, now: number): FeltoTicket {
  const { data } = ticketSchema.safeParse(body);
  if (!data) throw new CodedError('FELTO_TICKET_INVALID');
  const {
    exchange_ticket: exchangeTicket,
    expires_in: seconds,
    corp_id,
    user_id,
    exchange_id,
  } = data;
  const context = {
    expires_at: now + seconds * 1000,
    base_url: baseUrl,
    corp_id,
    user_id,
    exchange_id,
  };
  return { exchangeTicket, context };
}

/** Names what the platform's support needs, and nothing that could be a secret. */
async function readRefusal(response: Response): Promise<CodedError> {
  const isJson = /^application\/json(?:;|$)/i.test(response.headers.get('content-type') ?? '');
  // The status alone must do if the platform explains nothing.
  const body = isJson
    ? await readBoundedBody(response, maxErrorBytes).catch(() => undefined)
    : undefined;
  const refusal = refusalSchema.safeParse(parseJson(Buffer.from(body ?? []).toString())).data;
  const requestId = requestIdPattern.exec(response.headers.get('x-request-id') ?? '')?.[0];
  const details = [response.status, refusal?.code ?? refusal?.error_code, requestId];
  return new CodedError('FELTO_TICKET_REFUSED', {
    message: `Felto has issued no sign-in ticket (${details.filter(Boolean).join(', ')})`,
  });
}
