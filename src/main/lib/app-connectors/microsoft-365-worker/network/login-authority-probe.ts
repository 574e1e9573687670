import { withDeadline } from '#shared/async/deadline.ts';
import { clouds } from '../cloud.ts';
import type { WorkerFetch } from './worker-network.ts';

/** Who refused a request to a login authority. */
export interface LoginAuthorityEvidence {
  host: string;
  status: number;
  /** False if something on the way answered, such as a company's proxy or firewall. */
  isFromMicrosoft: boolean;
  /** The server's name for itself, if it gives one. */
  server?: string;
}

export interface ProbeOptions {
  signal?: AbortSignal;
  /** Tells whether the caller still wants the answer. */
  isCurrent: () => boolean;
  deadlineMs: number;
  fetch: WorkerFetch;
}

const authorityHosts = new Set(Object.values(clouds).map(({ login }) => new URL(login).hostname));

/** Asks a login authority again, without any credentials. Returns undefined if that shows nothing. */
export async function probeLoginAuthority(
  address: string,
  { signal, isCurrent, deadlineMs, fetch }: ProbeOptions,
): Promise<LoginAuthorityEvidence | undefined> {
  if (!URL.canParse(address)) return undefined;
  const { protocol, hostname, origin, pathname } = new URL(address);
  if (protocol !== 'https:' || !authorityHosts.has(hostname)) return undefined;
  try {
    const response = await withDeadline(
      deadlineMs,
      (ending) => fetch(origin + pathname, { redirect: 'manual', signal: ending }),
      { signal },
    );
    await response.body?.cancel();
    return isCurrent() ? readRefusal(address, response) : undefined;
  } catch {
    return undefined;
  }
}

/** Returns undefined unless the response is a 403. */
export function readRefusal(
  address: string,
  { status, headers }: Pick<Response, 'status' | 'headers'>,
): LoginAuthorityEvidence | undefined {
  if (status !== 403) return undefined;
  return {
    host: new URL(address).hostname,
    status,
    isFromMicrosoft: headers.has('x-ms-request-id'),
    server: headers.get('server') ?? undefined,
  };
}

export function describeRefusal({ host, isFromMicrosoft, server }: LoginAuthorityEvidence): string {
  if (isFromMicrosoft) return `${host} refused the request (403)`;
  const name = server ? ` (it calls itself "${server}")` : '';
  return `The network refused the request to ${host} (403). A proxy or firewall answered${name}; ask your administrator to allow this address`;
}
