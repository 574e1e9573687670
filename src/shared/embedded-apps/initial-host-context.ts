import { isRecord } from '#shared/json.ts';
import { appError } from './errors.ts';

const allowedValues = {
  theme: ['light', 'dark'],
  platform: ['web', 'desktop', 'mobile'],
  locale: undefined,
  timeZone: undefined,
} as const;
const textPattern = /^[\x21-\x7e]{1,128}$/;
const fragmentKey = 'nuvikwork-host-context';

/** What an application document may assume about its host's display before the connection is ready. */
export interface InitialHostContext {
  theme?: 'light' | 'dark';
  locale?: string;
  platform?: 'web' | 'desktop' | 'mobile';
  timeZone?: string;
}

/** Returns the display hints. Throws a `ConfigurationError` if they are invalid. */
export function parseInitialHostContext(input: unknown): InitialHostContext {
  if (!isRecord(input)) throw appError('ConfigurationError', 'Expected initial host context');
  const fields = Reflect.ownKeys(input).map((key): [string, string] => {
    if (typeof key !== 'string' || !Object.hasOwn(allowedValues, key)) {
      throw appError('ConfigurationError', 'Unknown initial host context field');
    }
    const value = input[key];
    const values: readonly string[] | undefined = allowedValues[key as keyof InitialHostContext];
    if (
      typeof value !== 'string' ||
      !textPattern.test(value) ||
      values?.includes(value) === false
    ) {
      throw appError('ConfigurationError', 'Invalid initial host context field');
    }
    return [key, value];
  });
  return Object.fromEntries(fields);
}

/** Returns the document's URL with the hints in its fragment, which is never sent to a server. */
export function withInitialHostContext(documentUrl: string, hints: InitialHostContext): string {
  const url = new URL(withoutInitialHostContext(documentUrl));
  const encoded = new URLSearchParams({ ...parseInitialHostContext(hints) }).toString();
  const own = url.hash.slice(1);
  const hint = `${fragmentKey}=${encodeURIComponent(encoded)}`;
  url.hash = own ? `${own}&${hint}` : hint;
  return url.href;
}

/** Returns the URL as it was before the hints were added. */
export function withoutInitialHostContext(documentUrl: string): string {
  const url = new URL(documentUrl);
  const parts = url.hash.slice(1).split('&');
  const own = parts.filter((part) => !isHintPart(part) && part !== '');
  if (own.length === parts.length) return documentUrl;
  url.hash = own.join('&');
  return url.href;
}

/** Reads the hints from the document's URL. Returns no hints if there are none or they are invalid. */
export function readInitialHostContext(documentUrl: string): InitialHostContext {
  try {
    const part = new URL(documentUrl).hash.slice(1).split('&').find(isHintPart);
    const encoded = decodeURIComponent(part?.slice(fragmentKey.length + 1) ?? '');
    return parseInitialHostContext(Object.fromEntries(new URLSearchParams(encoded)));
  } catch {
    return {};
  }
}

function isHintPart(part: string): boolean {
  return part.startsWith(`${fragmentKey}=`);
}
