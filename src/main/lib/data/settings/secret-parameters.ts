import * as z from 'zod';
import type { Secrets } from '#platform/shell/api.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { parseJson } from '#shared/json.ts';

const log = createCategoryLogger('SecretParameters');

const encodedParameterSchema = z.object({
  /** Older versions wrote "plainBase64" where nothing could encrypt; it is only read. */
  encoding: z.enum(['safeStorage', 'plainBase64']),
  value: z.string(),
});

export type EncodedParameter = z.infer<typeof encodedParameterSchema>;

/** A secret, such as the key of a model, as it may stand in the database. Fails when nothing can encrypt. */
export function encodeParameter(text: string, secrets: Pick<Secrets, 'encrypt'>): EncodedParameter {
  const value = Buffer.from(secrets.encrypt(text)).toString('base64');
  return { encoding: 'safeStorage', value };
}

/** The secrets by their names, without those that cannot be read any more. */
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
      log.warn('A stored secret cannot be read', { name, error });
      return [];
    }
  });
  return Object.fromEntries(decoded) as Record<string, string>;
}
