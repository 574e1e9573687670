import { CodedError } from '#shared/errors.ts';
import { fieldsOf, textOf } from '../events/wire-values.ts';

const minImageLeaseMs = 5 * 60_000;
const maxImageLeaseAgeMs = 60 * 60_000;

const messages = {
  invalid_link: 'Duxo did not return a valid image link',
  origin_mismatch: 'Duxo image link is outside the approved origins',
  invalid_expiry: 'Duxo image link has no usable expiry',
};

export type ImageLeaseErrorCode = keyof typeof messages;

class ImageLeaseError extends CodedError {
  constructor(code: ImageLeaseErrorCode) {
    super(code, { message: messages[code] });
  }
}

/** Returns the time at which the URL's signature ends, or NaN if it states none. */
function signedExpiry({ searchParams }: URL): number {
  const expires = searchParams.get('Expires') ?? '';
  if (/^\d{1,10}$/.test(expires)) return Number(expires) * 1000;
  const date = searchParams.get('x-jupa-date') ?? '';
  const seconds = searchParams.get('x-jupa-expires') ?? '';
  const compactDate = /^(\d{4})(\d\d)(\d\d)T(\d\d)(\d\d)(\d\d)Z$/;
  if (!compactDate.test(date) || !/^\d{1,6}$/.test(seconds)) return Number.NaN;
  return Date.parse(date.replace(compactDate, '$1-$2-$3T$4:$5:$6Z')) + Number(seconds) * 1000;
}

/** Reads the cloud file store's answer to an upload. Throws if its link must not be given to an engine. */
export function readImageLease(
  response: unknown,
  approvedOrigins: ReadonlySet<string>,
  now = Date.now(),
): { url: string; expiresAt: number } {
  const fields = fieldsOf(response);
  const url = URL.parse(textOf(fields.presigned_url) ?? '');
  if (!url) throw new ImageLeaseError('invalid_link');
  const isPlain = !url.username && !url.password && !url.href.includes('#');
  if (url.protocol !== 'https:' || !approvedOrigins.has(url.origin) || !isPlain) {
    throw new ImageLeaseError('origin_mismatch');
  }
  const expiry = findExpiry(fields, url);
  if (!Number.isSafeInteger(expiry) || expiry <= now + minImageLeaseMs) {
    throw new ImageLeaseError('invalid_expiry');
  }
  return { url: url.href, expiresAt: Math.min(expiry, now + maxImageLeaseAgeMs) };
}

function findExpiry(response: Record<string, unknown>, url: URL): number {
  const signed = signedExpiry(url);
  if ('expires_at' in response) {
    const stated = Date.parse(textOf(response.expires_at) ?? '');
    return Number.isNaN(signed) ? stated : Math.min(stated, signed);
  }
  // A temporary token may end before the signature does, and only the response can say when.
  const hasToken = [...url.searchParams.keys()].some((name) => /security-token$/i.test(name));
  return hasToken ? Number.NaN : signed;
}
