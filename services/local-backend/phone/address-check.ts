import * as z from 'zod';
import { errorCode } from '#shared/errors.ts';
import type { PhoneAddressState } from '#shared/phone/access.ts';

const timeoutMs = 10_000;

/** Where the page says which computer it is from. */
export const computerPath = '/api/computer';
export const computerSchema = z.object({ id: z.string() });

/** Asks the page for phones under the address, and returns whether the computer with this id has answered. */
export async function checkPhoneAddress(
  address: string,
  id: string,
  fetch: typeof globalThis.fetch,
): Promise<PhoneAddressState> {
  let response: Response;
  try {
    const signal = AbortSignal.timeout(timeoutMs);
    response = await fetch(address + computerPath, { redirect: 'manual', signal });
  } catch (error) {
    const code = errorCode((error as Error).cause) ?? '';
    if (['ENOTFOUND', 'EAI_AGAIN'].includes(code)) return 'unknown';
    return /CERT|SIGNATURE/.test(code) ? 'untrusted' : 'silent';
  }
  const answer: unknown = await response.json().catch(() => undefined);
  return computerSchema.safeParse(answer).data?.id === id ? 'here' : 'elsewhere';
}
