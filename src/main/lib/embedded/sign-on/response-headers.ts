import type { ResponseHeaders } from '#platform/shell/api.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AuthenticatedFrameRoute } from './frame-routes.ts';
import type { WorkbenchCookiePartitionPolicy } from './session-cookies.ts';

const frameAncestors = /\bframe-ancestors\s[^;]*(?:;|$)/gi;

/**
 * Returns the headers with which a document loads into a frame of a page. In a frame of a route, the site may be framed
 * and its session cookies serve all frames.
 */
export function prepareAuthenticatedFrameResponseHeaders(
  { url, headers: received }: { url: string; headers: ResponseHeaders },
  route: AuthenticatedFrameRoute | undefined,
  { partitions, log }: { partitions: WorkbenchCookiePartitionPolicy; log: CategoryLogger },
): ResponseHeaders {
  if (!route) return received;
  let headers = received;
  try {
    headers = partitions.normalize(route.storage, url, received);
  } catch {
    const failureReason = 'normalization_failed';
    log.warn('Workbench SSO cookie partition normalization skipped', { failureReason });
  }
  const allowed = Object.entries(headers).flatMap(([name, values]) => {
    const header = name.toLowerCase();
    if (header === 'x-frame-options') return [];
    if (header !== 'content-security-policy') return [[name, values]];
    const policies = values.map((value) => value.replace(frameAncestors, '').trim());
    return [[name, policies.filter(Boolean)]];
  });
  return Object.fromEntries(allowed) as ResponseHeaders;
}
