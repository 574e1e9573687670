import { createContext, use, useSyncExternalStore } from 'react';
import type { RpcClients } from '../rpc/client.ts';
import type { RpcApi } from '../rpc/rpc-api.ts';
import type { IdentityReading, PageIdentityScope } from './page-identity-scope.ts';
import type { PageSession } from './page-session.ts';

/** The services that a page has before sign-in. */
export interface PageServices {
  readonly identity: PageIdentityScope;
  readonly clients: RpcClients;
  /** Calls procedures that need no identity, such as those of the sign-in. */
  readonly openRpc: RpcApi;
}

export const PageServicesContext = createContext<PageServices | undefined>(undefined);
export const PageSessionContext = createContext<PageSession | undefined>(undefined);

export function usePageServices(): PageServices {
  const services = use(PageServicesContext);
  if (!services) throw new Error('This is drawn outside of a page');
  return services;
}

/** Returns the current sign-in state. */
export function useIdentityReading(): IdentityReading {
  const { identity } = usePageServices();
  return useSyncExternalStore(identity.onChanged, identity.read);
}

export function usePageSession(): PageSession {
  const session = use(PageSessionContext);
  if (!session) throw new Error('Only what is behind the sign-in has a session');
  return session;
}

/** Returns the RPC client of the signed-in identity. */
export function useRpc(): RpcApi {
  return usePageSession().rpc;
}
