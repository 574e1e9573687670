import { appError } from '#shared/embedded-apps/errors.ts';
import { parseRequestOptions, type RequestOptions } from '#shared/embedded-apps/options.ts';
import { isExactOrigin } from '#shared/embedded-apps/protocol.ts';
import { isRecord } from '#shared/json.ts';

export interface PageConnectionOptions extends RequestOptions {
  /** The exact origin of the page that frames this one and connects it with the application. */
  portalOrigin?: string;
}

const optionKeys: readonly unknown[] = ['timeout', 'signal', 'portalOrigin'];

export function parseConnectionOptions(
  options: unknown,
): ReturnType<typeof parseRequestOptions> & { portalOrigin?: string } {
  if (options === undefined) return parseRequestOptions(undefined);
  if (!isRecord(options)) throw appError('ConfigurationError', 'Expected connection options');
  for (const key of Reflect.ownKeys(options)) {
    const property = Object.getOwnPropertyDescriptor(options, key);
    if (!optionKeys.includes(key) || !property || !('value' in property)) {
      throw appError('ConfigurationError', 'Unknown or non-data connection option');
    }
  }
  const { portalOrigin, ...request } = options;
  const parsed = parseRequestOptions(request);
  if (portalOrigin === undefined) return parsed;
  if (!isExactOrigin(portalOrigin)) {
    throw appError('ConfigurationError', 'Portal origin must be an exact HTTP(S) origin');
  }
  return { ...parsed, portalOrigin };
}

export type ConnectionPolicy =
  | { readonly type: 'direct' }
  | { readonly type: 'relay'; readonly portalOrigin: string };

const policies = new WeakMap<object, ConnectionPolicy>();

/** Returns how a document connects. Its first connection decides that for all later ones. */
export function selectPortalPolicy(
  document: object,
  portalOrigin: string | undefined,
): ConnectionPolicy {
  const known = policies.get(document);
  if (portalOrigin !== undefined) {
    const isSame = known?.type === 'relay' && known.portalOrigin === portalOrigin;
    if (!isExactOrigin(portalOrigin) || (known && !isSame)) {
      const message = 'The selected Portal does not match this Document connection policy';
      throw appError('ConfigurationError', message);
    }
  }
  if (known) return known;
  const policy: ConnectionPolicy =
    portalOrigin === undefined ? { type: 'direct' } : { type: 'relay', portalOrigin };
  policies.set(document, policy);
  return policy;
}
