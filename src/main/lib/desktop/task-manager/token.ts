import { createPublicKey, type KeyObject, verify } from 'node:crypto';
import { loadDovriDotEnv } from '#main/lib/config/device-environment/device-environment.ts';

export type TokenState = 'valid' | 'expired' | 'decrypt_failed';

export const TASK_MANAGER_TOKEN_PREFIX = 'NWTM3';
/** The issuer signs this text, followed by the hour number. */
export const TASK_MANAGER_TOKEN_CONTEXT = 'nuvikwork:task-manager:v3:';
const publicKeyVariable = 'TASK_MANAGER_PUBLIC_KEY';
const tokenForm = new RegExp(
  `^${TASK_MANAGER_TOKEN_PREFIX}\\.(0|[1-9]\\d{0,10})\\.([A-Za-z0-9_-]{86})$`,
);
const hourMs = 3_600_000;

/**
 * Returns the key that verifies the codes of this deployment's support staff, or undefined if there is none or it is
 * invalid. The setting holds the key in the SPKI format, as one line of Base64.
 */
export function getTaskManagerPublicKey(variables = loadDovriDotEnv()): KeyObject | undefined {
  const text = variables[publicKeyVariable]?.trim();
  if (!text) return undefined;
  try {
    return createPublicKey({ key: Buffer.from(text, 'base64'), format: 'der', type: 'spki' });
  } catch {
    return undefined;
  }
}

/** Checks a code from the support staff, which is valid only during the clock hour that it names. */
export function checkTaskManagerToken(
  token: string,
  now = Date.now(),
  key = getTaskManagerPublicKey(),
): TokenState {
  try {
    const [, hour, signature] = tokenForm.exec(token) ?? [];
    if (!hour || !signature || !key) return 'decrypt_failed';
    const bytes = Buffer.from(signature, 'base64url');
    // The last character has spare bits, so that other texts decode to the same bytes.
    if (bytes.toString('base64url') !== signature) return 'decrypt_failed';
    const message = Buffer.from(`${TASK_MANAGER_TOKEN_CONTEXT}${hour}`);
    const isSigned = verify('sha256', message, { key, dsaEncoding: 'ieee-p1363' }, bytes);
    if (!isSigned) return 'decrypt_failed';
    return Number(hour) === Math.floor(now / hourMs) ? 'valid' : 'expired';
  } catch {
    return 'decrypt_failed';
  }
}
