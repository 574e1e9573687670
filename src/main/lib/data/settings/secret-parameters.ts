import * as z from 'zod';
import type { Secrets } from '#platform/shell/api.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { parseJson } from '#shared/json.ts';

const log = createCategoryLogger('SecretParameters');

const encodedParameterSchema = z.object({
  /** Older versions wrote "plainBase64" when encryption was unavailable. It is read but never written. */
  encoding: z.enum(['safeStorage', 'plainBase64']),
  value: z.string(),
});

type EncodedParameter = z.infer<typeof encodedParameterSchema>;

/** Encrypts a secret, such as an API key, for storage. Throws if encryption is unavailable. */
export function encodeParameter(text: string, secrets: Pick<Secrets, 'encrypt'>): EncodedParameter {
  try {
    return {
      encoding: 'safeStorage',
      value: Buffer.from(secrets.encrypt(text)).toString('base64'),
    };
  } catch (error) {
    log.warn('Failed to store a secret parameter because secure storage is unavailable');
    throw error;
  }
}

/** Returns the decrypted secrets by name, omitting those that cannot be decrypted. */
export function safeDecodeParameters(
  encryptedParameters: string,
  secrets: Pick<Secrets, 'decrypt'>,
): Record<string, string> {
  const stored = z
    .record(z.string(), encodedParameterSchema)
    .safeParse(parseJson(encryptedParameters));
  const decoded = Object.entries(stored.data ?? {}).flatMap(([name, { encoding, value }]) => {
    const bytes = Buffer.from(value, 'base64');
    if (encoding === 'plainBase64') return [[name, bytes.toString()]];
    try {
      return [[name, secrets.decrypt(bytes)]];
    } catch (error) {
      log.warn('Failed to decrypt a stored secret', { name, error });
      return [];
    }
  });
  return Object.fromEntries(decoded) as Record<string, string>;
}
