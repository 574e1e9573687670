import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { CodedError } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';

type NangoErrorCode = 'request-failed' | 'invalid-response';

export class NangoClientRegistrationError extends CodedError {
  constructor(code: NangoErrorCode, cause?: unknown) {
    super(code, { cause });
  }
}

/** What the user has to do in the browser, and how often to ask whether it is done. */
export interface NangoVerification {
  registrationId: string;
  phase: 'app_registration' | 'user_authorization';
  verificationUrl: string;
  expiresAt: string;
  intervalSeconds: number;
}

export type NangoRegistrationStatus =
  | ({ status: 'pending' | 'next_step' } & NangoVerification)
  | { status: 'denied' | 'expired' | 'wrong_region' }
  | { status: 'success'; providerConfigKey: string; connectionId: string };

/** Posts to the registration service and returns the answer's data. An aborted request keeps its abort error. */
export async function requestNangoData(
  url: string,
  bearerToken: string,
  { fetch, signal, body }: { fetch: NetworkFetch; signal?: AbortSignal; body?: unknown },
): Promise<unknown> {
  let response: Response;
  let text: string;
  try {
    response = await fetch(url, {
      method: 'POST',
      headers: {
        Authorization: `Bearer ${bearerToken}`,
        ...(body !== undefined && { 'Content-Type': 'application/json' }),
      },
      ...(body !== undefined && { body: JSON.stringify(body) }),
      credentials: 'omit',
      redirect: 'error',
      signal,
    });
    text = await response.text();
  } catch (error) {
    if (signal?.aborted) throw error;
    throw new NangoClientRegistrationError('request-failed', error);
  }
  const answer = parseJson(text);
  if (answer === undefined && response.ok) {
    throw new NangoClientRegistrationError('invalid-response');
  }
  if (!response.ok || !isRecord(answer) || !('data' in answer)) {
    throw new NangoClientRegistrationError('request-failed');
  }
  return answer.data;
}

export function parseVerification(data: unknown): NangoVerification {
  const fields = isRecord(data) ? data : {};
  const { phase, interval, expires_at: expiresAt } = fields;
  const isValid =
    (phase === 'app_registration' || phase === 'user_authorization') &&
    typeof expiresAt === 'string' &&
    !Number.isNaN(Date.parse(expiresAt)) &&
    typeof interval === 'number' &&
    Number.isFinite(interval) &&
    interval > 0;
  if (!isValid) throw new NangoClientRegistrationError('invalid-response');
  return {
    registrationId: requireText(fields.registration_id),
    phase,
    verificationUrl: requireText(fields.verification_uri_complete),
    expiresAt,
    intervalSeconds: interval,
  };
}

export function parseStatus(data: unknown): NangoRegistrationStatus {
  const fields = isRecord(data) ? data : {};
  const { status } = fields;
  switch (status) {
    case 'pending':
    case 'next_step':
      return { status, ...parseVerification(data) };
    case 'denied':
    case 'expired':
    case 'wrong_region':
      return { status };
    case 'success':
      return {
        status,
        providerConfigKey: requireText(fields.providerConfigKey),
        connectionId: requireText(fields.connectionId),
      };
    default:
      throw new NangoClientRegistrationError('invalid-response');
  }
}

function requireText(value: unknown): string {
  if (typeof value === 'string' && value !== '') return value;
  throw new NangoClientRegistrationError('invalid-response');
}
