import { createContext, use, useSyncExternalStore } from 'react';
import type { RpcClients } from '../rpc/client.ts';
import type { RpcApi } from '../rpc/rpc-api.ts';
import type { IdentityReading, PageIdentityScope } from './page-identity-scope.ts';
import type { PageSession } from './page-session.ts';

/** What a page has before anybody has signed in. */
export interface PageServices {
  readonly identity: PageIdentityScope;
  readonly clients: RpcClients;
  /** For procedures that belong to no identity, like those of the sign-in. */
  readonly openRpc: RpcApi;
}

export const PageServicesContext = createContext<PageServices | undefined>(undefined);
export const PageSessionContext = createContext<PageSession | undefined>(undefined);

export function usePageServices(): PageServices {
  const services = use(PageServicesContext);
  if (!services) throw new Error('This is drawn outside of a page');
  return services;
}

/** Who is signed in, as far as it is known. */
export function useIdentityReading(): IdentityReading {
  const { identity } = usePageServices();
  return useSyncExternalStore(identity.onChanged, identity.read);
}

export function usePageSession(): PageSession {
  const session = use(PageSessionContext);
  if (!session) throw new Error('Only what is behind the sign-in has a session');
  return session;
}

/** The main process's procedures, for the identity that is signed in. */
export function useRpc(): RpcApi {
  return usePageSession().rpc;
}
