import type { Secrets } from '#platform/shell/api.ts';
import type { Setting } from './define-setting.ts';
import { getSetting, setSetting } from './settings.ts';

type SecretSetting = Setting<string | undefined>;

const encryptedPrefix = 'enc:';

/** Returns a stored secret, and encrypts one that an older version left as plain base64. Throws if that fails. */
export function readSecretSetting(setting: SecretSetting, secrets: Secrets): string | undefined {
  const stored = getSetting(setting, { throwOnError: true });
  if (stored?.startsWith(encryptedPrefix)) {
    return secrets.decrypt(Buffer.from(stored.slice(encryptedPrefix.length), 'base64'));
  }
  const legacy = decodeLegacyBase64Secret(stored);
  if (legacy !== undefined) writeSecretSetting(setting, legacy, secrets);
  return legacy;
}

export function writeSecretSetting(setting: SecretSetting, secret: string, secrets: Secrets): void {
  setSetting(setting, encryptedPrefix + Buffer.from(secrets.encrypt(secret)).toString('base64'));
}

/**
 * Returns the secret that an older version stored as plain base64, or undefined for any other value. The
 * caller must store the result again in encrypted form.
 */
export function decodeLegacyBase64Secret(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined;
  const encoded = value.trim();
  // The pattern also excludes encrypted values, which begin with "enc:".
  if (!/^[A-Za-z0-9+/]+={0,2}$/.test(encoded)) return undefined;
  const bytes = Buffer.from(encoded, 'base64');
  if (withoutPadding(bytes.toString('base64')) !== withoutPadding(encoded)) return undefined;
  const text = bytes.toString('utf8');
  return /^[\t\n\r -~]+$/.test(text) ? text : undefined;
}

function withoutPadding(base64: string): string {
  return base64.replace(/(?<!=)=+$/, '');
}
