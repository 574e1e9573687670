import { utf8Length } from '../messages/json-limits.ts';
import { coversOrigin, parseOrigin, type StandardOrigin } from './origin.ts';

/** A compiled pattern such as "https://*.example.com/i/nodes/:id" or "https://example.com/app/**". */
export interface UrlPattern {
  origin: StandardOrigin;
  /** The parts of the path, beginning with the empty one before the first "/". */
  segments: readonly string[];
  /** It also matches everything below its path. */
  isSubtree: boolean;
}

const maxResourceIdBytes = 1024;
const unsafeInResourceId = /[\s\p{Cc}/\\%?#]/u;
const isParameter = (segment: string): boolean => segment.startsWith(':');

/** Throws if the pattern's origin is invalid. */
export function compileUrlPattern(
  pattern: string,
  httpOrigins: readonly string[] = [],
): UrlPattern {
  const [, origin = '', path = ''] = /^([a-z]+:\/\/[^/]*)(.*)$/i.exec(pattern) ?? [];
  const segments = path.split('/');
  const isSubtree = segments.at(-1) === '**';
  if (isSubtree) segments.pop();
  return { origin: parseOrigin(origin, httpOrigins), segments, isSubtree };
}

export function matchesPattern(url: URL, { origin, segments, isSubtree }: UrlPattern): boolean {
  const { protocol, hostname, port } = url;
  if (!coversOrigin(origin, { origin: url.origin, protocol, hostname, port })) return false;
  const path = url.pathname.split('/');
  const fits = isSubtree ? path.length >= segments.length : path.length === segments.length;
  return (
    fits &&
    segments.every((segment, index) =>
      isParameter(segment) ? path[index] !== '' : path[index] === segment,
    )
  );
}

/** Returns whether there can be a URL that both patterns match. */
export function patternsOverlap(a: UrlPattern, b: UrlPattern): boolean {
  if (!coversOrigin(a.origin, b.origin) && !coversOrigin(b.origin, a.origin)) return false;
  const [shorter, longer] = a.segments.length <= b.segments.length ? [a, b] : [b, a];
  if (shorter.segments.length !== longer.segments.length && !shorter.isSubtree) return false;
  return shorter.segments.every((segment, index) =>
    segmentsOverlap(segment, longer.segments[index]!),
  );
}

function segmentsOverlap(a: string, b: string): boolean {
  if (isParameter(a)) return b !== '';
  return isParameter(b) ? a !== '' : a === b;
}

/** Returns the resource id in the URL's path, or undefined unless all matching patterns agree on a safe one. */
export function extractResourceId(
  url: URL,
  patterns: readonly UrlPattern[],
  parameterName: string,
): string | undefined {
  const path = url.pathname.split('/');
  const ids = patterns
    .filter((pattern) => matchesPattern(url, pattern))
    .map(({ segments, isSubtree }) => {
      const index = isSubtree ? -1 : segments.indexOf(`:${parameterName}`);
      return index < 0 ? undefined : decodeResourceId(path[index]!);
    });
  return ids.every((id) => id === ids[0]) ? ids[0] : undefined;
}

function decodeResourceId(segment: string): string | undefined {
  let id: string;
  try {
    id = decodeURIComponent(segment);
  } catch {
    return undefined;
  }
  const isSafe = id !== '' && id !== '.' && id !== '..' && !unsafeInResourceId.test(id);
  return isSafe && utf8Length(id) <= maxResourceIdBytes ? id : undefined;
}
