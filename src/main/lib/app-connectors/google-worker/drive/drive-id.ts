const bareId = /^[\w-]{20,80}$/;
const idsInUrls = [/\/folders\/([\w-]+)/, /\/d\/([\w-]+)/, /[?&]id=([\w-]+)/];

/** Returns the id in an id or an address of Google Drive. */
export function parseDriveFileId(value: unknown): string {
  if (typeof value !== 'string' || value === '') {
    const got = JSON.stringify(value) ?? 'undefined';
    throw new Error(`Drive file id/url is required and must be a non-empty string; got: ${got}`);
  }
  const text = value.trim();
  if (bareId.test(text)) return text;
  for (const pattern of idsInUrls) {
    const id = pattern.exec(text)?.[1];
    if (id) return id;
  }
  throw new Error(`Cannot parse Drive file id from: ${value}`);
}
