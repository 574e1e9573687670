import { decodePercent } from '../messages/mention-tokens.ts';

/** The part of an installed app that a frame shows. */
export interface AppViewLocation {
  appHost: string;
  viewId: string;
  resourcePath: string;
  installationRevision: string | null;
  routeId: string | null;
}

const viewUrl = /^nkapp:\/\/([a-z\d][\w.-]{0,127})\/([^?#]*)(?:\?([^#]*))?(?:#.*)?$/i;
// A separator or control character in a segment could change which file the path means.
// eslint-disable-next-line no-control-regex
const forbiddenInSegment = /[\\/%:\u0000-\u001f\u007f]/;

/** Returns what an address such as "nkapp://com.example.app/main/index.html" shows, or null if it is invalid. */
export function parseNuvikWorkAppViewUrl(url: string): AppViewLocation | null {
  const [, host, path, query] = viewUrl.exec(url) ?? [];
  if (!host || !path) return null;
  const segments = path.split('/').map(decodePercent);
  const isSound = (segment?: string): segment is string =>
    Boolean(segment) &&
    segment !== '.' &&
    segment !== '..' &&
    !forbiddenInSegment.test(segment ?? '');
  if (segments.length < 2 || !segments.every(isSound)) return null;
  const [viewId = '', ...resource] = segments;
  const parameters = new URLSearchParams(query);
  const revisions = parameters.getAll('nk_revision');
  const routes = parameters.getAll('nk_routeId');
  if (revisions.length > 1 || routes.length > 1) return null;
  return {
    appHost: host.toLowerCase(),
    viewId,
    resourcePath: resource.join('/'),
    installationRevision: revisions[0] ?? null,
    routeId: routes[0] ?? null,
  };
}
