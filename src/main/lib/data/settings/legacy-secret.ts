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
  return base64.replace(/=+$/, '');
}
