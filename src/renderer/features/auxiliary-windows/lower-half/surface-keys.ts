import type { LowerHalfModule } from './layout-seeding.ts';

export interface AppSurfaceKeys {
  appId: string;
  viewId: string;
  installationRevision: string;
  sessionId: string;
  routeId: string;
}

/** Returns the names under which a module's application is shown, or undefined if it hosts none. */
export function appSurfaceKeysOf(
  layoutScopeId: string,
  { id, config = {} }: LowerHalfModule,
): AppSurfaceKeys | undefined {
  const { appId, sessionId } = config;
  if (typeof appId !== 'string' || !appId) return undefined;
  const prefix = `${layoutScopeId}:${id}`;
  return {
    appId,
    viewId: `${prefix}:view`,
    installationRevision: `${prefix}:revision`,
    sessionId: typeof sessionId === 'string' && sessionId ? sessionId : `${prefix}:session`,
    routeId: `${prefix}:route`,
  };
}
