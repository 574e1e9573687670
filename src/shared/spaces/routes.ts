import { spaceDrivePath } from './drive-paths.ts';
import type { SpaceRouteRequest } from './route-request.ts';

const uuid = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;
/** No address resolves here. */
const placeholderOrigin = 'https://space.invalid';
const space = '/space/v1/spaces/{id}';
const hub = `${space}/digital-employee/skill-hub`;
const preauthorization = `${hub}/installs/{uuid}/preauthorization`;

/** The requests that pages may send to the space service. `{id}` stands for one segment. */
const spaceRoutes: Readonly<Record<string, readonly string[]>> = {
  GET: [
    '/biz/user/v1/auth/identities',
    '/space/v1/capabilities',
    '/space/v1/session-source-candidates',
    '/space/v1/users/me/spaces',
    '/space/v1/workspace/members',
    '/space/v1/tamblo/groups/members',
    '/space/v1/tamblo/groups/owned-inner-groups',
    '/space/v1/spaces/tamb_doc/search',
    '/space/v1/spaces/tamb_doc/recent',
    '/space/v1/feishu-resource-drafts/connection',
    '/space/v1/feishu-resource-drafts/candidates',
    '/space/v1/tamblo-resource-drafts/connection',
    '/space/v1/tamblo-resource-drafts/candidates',
    space,
    `${space}/members`,
    `${space}/icon-download-url`,
    `${space}/resource-bindings`,
    `${space}/content-sources/learning-status`,
    `${space}/session-sources/{id}`,
    `${space}/digital-employees`,
    `${space}/digital-employee`,
    `${space}/digital-employee/statistics`,
    `${space}/feishu-resources/{id}`,
    `${space}/tamblo-resources/{id}`,
    `${space}/connectors/feishu/connection`,
    `${space}/connectors/tamblo/connection`,
    `${space}/scheduled-tasks`,
    `${space}/scheduled-tasks/{id}`,
    `${hub}/skills`,
    `${hub}/skills/categories`,
    `${hub}/skills/{id}`,
    `${hub}/expert-kits`,
    `${hub}/expert-kits/{id}`,
    `${hub}/connectors`,
    `${hub}/connectors/{id}`,
    `${hub}/connectors/{id}/credentials`,
    `${hub}/connectors/{id}/user-configuration`,
    `${hub}/installs`,
    `${hub}/category-options`,
    preauthorization,
  ],
  POST: [
    '/space/v1/icons',
    '/space/v2/spaces',
    '/space/v1/spaces/tamb_doc/nodes/resolve',
    '/space/v1/spaces/tamb_minutes/list',
    '/space/v1/spaces/tamb_minutes/search',
    '/space/v1/spaces/tamb_minutes/resolve',
    '/project/v1/spaces/{id}/tasks/query',
    `${space}/leave`,
    `${space}/resource-bindings`,
    `${space}/group-binding-applications`,
    `${space}/members/batch-add`,
    `${space}/members/batch-remove`,
    `${space}/members/batch-get`,
    `${space}/team-assistants/batch-add`,
    `${space}/files/learning-status:batch`,
    `${space}/feishu-resources/imports`,
    `${space}/tamblo-resources/imports`,
    `${space}/scheduled-tasks`,
    `${space}/scheduled-tasks/{id}/pause`,
    `${space}/scheduled-tasks/{id}/resume`,
    `${space}/scheduled-tasks/{id}/run-once`,
    `${hub}/connectors/{id}/connect-session`,
    `${hub}/my-skills`,
    `${hub}/my-skills/{id}/upload`,
    `${hub}/my-skills/{id}/upload/commit`,
    `${hub}/installs`,
    `${preauthorization}/team/start`,
    `${preauthorization}/team/complete`,
    `${preauthorization}/team/revoke`,
    `${preauthorization}/team/credentials`,
    `${preauthorization}/personal/start`,
    `${preauthorization}/personal/complete`,
    `${preauthorization}/personal/revoke`,
  ],
  PUT: [`${space}/resource-bindings`],
  PATCH: [
    space,
    `${space}/digital-employee`,
    `${space}/scheduled-tasks/{id}`,
    `${hub}/connectors/{id}/credentials`,
    `${hub}/connectors/{id}/user-configuration`,
    `${hub}/my-skills/{id}`,
    `${hub}/installs/{id}`,
    preauthorization,
  ],
  DELETE: [
    space,
    '/space/v1/resource-bindings/{id}',
    `${space}/scheduled-tasks/{id}`,
    `${hub}/connectors/{id}/credentials`,
    `${hub}/connectors/{id}/connection`,
    `${hub}/installs/{id}`,
  ],
};

/** The same for the drive, below the collection. */
const collectionRoutes: Readonly<Record<string, readonly string[]>> = {
  GET: ['directories/children', 'entries'],
  POST: ['imports', 'entries/delete'],
};
const materialRoutes = ['directories', 'links', 'entries/move'];

/** Returns whether a page may send the request. The main process attaches the user's token to no other. */
export function isAdmittedRoute(request: SpaceRouteRequest): boolean {
  const { path, service, method, idempotencyKey, multipart, body } = request;
  const [pathname, query] = splitQuery(path);
  if (!isPlainPath(path, pathname)) return false;
  const createsSpace = method === 'POST' && /^\/space\/v[12]\/spaces$/.test(pathname);
  if (idempotencyKey !== undefined && !createsSpace) return false;
  const uploadsIcon = method === 'POST' && pathname === '/space/v1/icons';
  if (multipart && !(uploadsIcon && body === undefined)) return false;
  return service === 'drive'
    ? isDriveRoute(request, pathname)
    : isSpaceRoute(method, pathname, query);
}

function splitQuery(path: string): [pathname: string, query?: string] {
  const start = path.indexOf('?');
  return start < 0 ? [path] : [path.slice(0, start), path.slice(start + 1)];
}

/** Returns whether a request to the path goes exactly there. An id like ".." would lead it elsewhere. */
export function isLiteralPath(path: string): boolean {
  const url = URL.parse(path, placeholderOrigin);
  return url?.origin === placeholderOrigin && url.pathname === splitQuery(path)[0];
}

/** Refuses whatever a server could read as another path than the one that is checked here. */
function isPlainPath(path: string, pathname: string): boolean {
  if (!/^\/(?!\/)[^\\#\s]*$/.test(path) || !isLiteralPath(path)) return false;
  return pathname.split('/').every((segment) => {
    const name = decode(segment);
    return name !== undefined && !/[/%\\]/.test(name) && name !== '.' && name !== '..';
  });
}

function decode(segment: string): string | undefined {
  try {
    return decodeURIComponent(segment);
  } catch {
    return undefined;
  }
}

function isSpaceRoute(method: string, pathname: string, query?: string): boolean {
  const isPreauthorization = matches(pathname.split('/').slice(0, 10).join('/'), preauthorization);
  if (isPreauthorization && query !== undefined) return false;
  const [, resource] = /\/feishu-resources\/([^/]+)$/.exec(pathname) ?? [];
  const isDisguised = resource !== 'candidates' && decode(resource ?? '') === 'candidates';
  if (method === 'GET' && isDisguised) return false;
  return (spaceRoutes[method] ?? []).some((route) => matches(pathname, route));
}

function isDriveRoute(
  { method, context }: Extract<SpaceRouteRequest, { service: 'drive' }>,
  pathname: string,
): boolean {
  const base = `${spaceDrivePath(context.spaceId)}/`;
  if (!pathname.startsWith(base)) return false;
  const rest = pathname.slice(base.length);
  if (method === 'GET' && matches(rest, 'entries/{id}')) return true;
  const routes = [...(collectionRoutes[method] ?? [])];
  if (method === 'POST' && context.collection === 'materials') routes.push(...materialRoutes);
  return routes.some((route) => rest === `${context.collection}/${route}`);
}

function matches(pathname: string, route: string): boolean {
  const segments = pathname.split('/');
  const expected = route.split('/');
  if (segments.length !== expected.length) return false;
  return expected.every((name, index) => {
    const segment = segments[index] ?? '';
    if (name === '{id}') return segment !== '';
    return name === '{uuid}' ? uuid.test(segment) : segment === name;
  });
}
