import * as z from 'zod';
import type { Secrets } from '#platform/shell/api.ts';
import { CodedError } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { ConnectorError } from './connector-error.ts';

export interface IdentityEncryptionProvider {
  isEncryptionAvailable(): boolean;
  encryptString(text: string): Buffer;
  decryptString(bytes: Uint8Array): string;
}

/** Where a stored value belongs. It is encrypted with the value, so a value moved to another row is detected. */
interface ValueOwner {
  identityKey: string;
  key: string;
}

const envelopeSchema = z.object({
  version: z.literal(1),
  identityKey: z.string(),
  key: z.string(),
  value: z.unknown().optional(),
});

/** Marks an unencrypted value. Such values are accepted but never written. */
const plainValueMarker = Buffer.from('\0plain\0');

/** Wraps the shell's secret store, which chooses between the system keyring and its own key file. */
export function createIdentityEncryptionProvider(
  secrets: () => Pick<Secrets, 'encrypt' | 'decrypt'>,
): IdentityEncryptionProvider {
  return {
    isEncryptionAvailable() {
      try {
        return secrets().encrypt('').length > 0;
      } catch {
        return false;
      }
    },
    encryptString(text) {
      try {
        return Buffer.from(secrets().encrypt(text));
      } catch (cause) {
        throw new CodedError('IDENTITY_CREDENTIAL_ENCRYPTION_UNAVAILABLE', { cause });
      }
    },
    decryptString: (bytes) => secrets().decrypt(bytes),
  };
}

export function encodeIdentityConnectorValue(
  encryption: IdentityEncryptionProvider,
  owner: ValueOwner,
  value: unknown,
): Buffer {
  return encryption.encryptString(JSON.stringify({ version: 1, ...owner, value }));
}

/** Throws if the value cannot be decrypted or was stored for another owner. */
export function decodeIdentityConnectorValue(
  encryption: IdentityEncryptionProvider,
  { identityKey, key }: ValueOwner,
  bytes: Buffer,
): unknown {
  const envelope = envelopeSchema.safeParse(parseJson(decodeText(encryption, bytes))).data;
  if (envelope?.identityKey === identityKey && envelope.key === key) return envelope.value;
  throw new ConnectorError('IDENTITY_CONNECTOR_OWNER_MISMATCH');
}

function decodeText(encryption: IdentityEncryptionProvider, bytes: Buffer): string {
  const { length } = plainValueMarker;
  if (bytes.subarray(0, length).equals(plainValueMarker)) return bytes.toString('utf8', length);
  if (encryption.isEncryptionAvailable()) return encryption.decryptString(bytes);
  throw new ConnectorError('IDENTITY_CONNECTOR_ENCRYPTION_UNAVAILABLE');
}
