import { isRecord } from '#shared/json.ts';

const signingModes: readonly unknown[] = ['url', 'body', 'url-and-body'];

/** Returns whether the security module can sign the input without reading it differently from the server. */
export function isValidInput(input: unknown): boolean {
  if (!isRecord(input) || !signingModes.includes(input.mode) || !isSignableUrl(input.url)) {
    return false;
  }
  return input.body === undefined ? input.mode === 'url' : isWellFormedText(input.body);
}

function isSignableUrl(url: unknown): boolean {
  if (!isWellFormedText(url) || url !== url.trim() || !URL.canParse(url)) return false;
  const { username, password } = new URL(url);
  return /^https?:\/\/[^\\# \p{Cc}]+$/iu.test(url) && !username && !password;
}

function isWellFormedText(value: unknown): value is string {
  return typeof value === 'string' && !/\p{Surrogate}/u.test(value);
}
