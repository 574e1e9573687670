import { domainToASCII } from 'node:url';
import * as z from 'zod';
import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import type { HubRequests } from '#main/lib/mcp/gateway-providers/hosted/hub-requests.ts';
import { CodedError } from '#shared/errors.ts';
import { connectorAdmissionsPath } from '#shared/skill-hub/paths.ts';

const admissionSchema = z.object({ allowed: z.boolean() });

interface Deps {
  hub: Pick<HubRequests, 'requestAt'>;
  /** Returns a function that throws once the identity that it was called for has changed. */
  captureIdentity: () => () => void;
  now?: () => number;
}

const shortestPauseMs = 1000;

/** Asks the product's service whether a Microsoft account may be connected. */
export class MicrosoftAdmissionClient {
  readonly #deps: Deps;
  #retryAt = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async check(loginAccount: string, signal: AbortSignal): Promise<z.infer<typeof admissionSchema>> {
    const { hub, captureIdentity, now = Date.now } = this.#deps;
    const assertCurrent = captureIdentity();
    assertCurrent();
    if (now() < this.#retryAt) throw new CodedError('M365_ADMISSION_RATE_LIMITED');
    const json = { connector_type: 'microsoft', login_account: loginAccount };
    const request = { method: 'POST', json, signal, assertCurrent } as const;
    try {
      const answer = admissionSchema.safeParse(
        await hub.requestAt(connectorAdmissionsPath, request),
      );
      if (!answer.success) throw new CodedError('M365_ADMISSION_UNAVAILABLE');
      return answer.data;
    } catch (error) {
      if (error instanceof ApiHttpError && error.status === 429) {
        this.#retryAt = now() + Math.max(shortestPauseMs, error.retryAfterMs ?? 0);
      }
      throw error;
    }
  }
}

/** Returns the domain of a mail address in its ASCII form. Throws `MICROSOFT_EMAIL_UNAVAILABLE` for anything else. */
export function microsoftMailDomain(email: unknown): string {
  // eslint-disable-next-line no-control-regex
  const isPlain = typeof email === 'string' && !/[\s,;<>\u0000-\u001f\u007f]/.test(email);
  const [local = '', domain = '', ...rest] = isPlain ? email.split('@') : [];
  const ascii = domainToASCII(domain).toLowerCase();
  const labels = ascii.split('.');
  const isValid =
    rest.length === 0 &&
    local.length >= 1 &&
    local.length <= 64 &&
    ascii.length <= 253 &&
    labels.length > 1 &&
    labels.every((label) => /^[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?$/.test(label));
  if (!isValid) throw new CodedError('MICROSOFT_EMAIL_UNAVAILABLE');
  return ascii;
}
