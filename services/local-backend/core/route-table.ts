import type { Route } from './call.ts';

const anyHost = '*';
/** The user's browser reaches pages by the loopback address, so their original host is unknown. */
const loopback = 'loopback';

export interface RouteMatch {
  route: Route;
  params: Record<string, string>;
}

interface Entry {
  route: Route;
  host: string;
  segments: string[];
}

/** Finds the route of a request. A literal segment wins over a parameter, and a named host over any host. */
export class RouteTable {
  readonly #entries: Entry[];

  /** Throws if two routes would answer the same requests. */
  constructor(routes: readonly Route[]) {
    const entries = new Map<string, Entry>();
    for (const route of routes) {
      const hosts = new Set(route.origins?.map((origin) => new URL(origin).hostname) ?? [anyHost]);
      if (route.isPage) hosts.add(loopback);
      for (const host of hosts) {
        const key = `${route.method} ${host}${route.path.replaceAll(/\/:[^/]+/g, '/:')}`;
        if (entries.has(key)) throw new Error(`Duplicate route: ${key}`);
        entries.set(key, { route, host, segments: route.path.split('/') });
      }
    }
    this.#entries = [...entries.values()].sort((a, b) => rank(a).localeCompare(rank(b)));
  }

  find(method: string, url: URL): RouteMatch | undefined {
    const hosts = url.protocol === 'https:' ? [url.hostname, anyHost] : [loopback];
    const actual = url.pathname.split('/');
    for (const { route, host, segments } of this.#entries) {
      const params = route.method === method && hosts.includes(host) && match(segments, actual);
      if (params) return { route, params };
    }
    return undefined;
  }
}

/** Returns a sort key that puts the more specific of two matching routes first. */
function rank({ segments, host }: Entry): string {
  const wildcards = [...segments.map((segment) => segment.startsWith(':')), host === anyHost];
  return wildcards.map(Number).join('');
}

function match(pattern: string[], actual: string[]): Record<string, string> | undefined {
  if (pattern.length !== actual.length) return undefined;
  const params: Record<string, string> = {};
  for (const [index, expected] of pattern.entries()) {
    const value = decode(actual[index] ?? '');
    if (expected.startsWith(':') && value) params[expected.slice(1)] = value;
    else if (expected !== value) return undefined;
  }
  return params;
}

function decode(segment: string): string | undefined {
  try {
    return decodeURIComponent(segment);
  } catch {
    return undefined;
  }
}
