import { getGateRegistry } from '#main/lib/config/gates/gate-registry.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getConfigService } from '#main/lib/remote-config/service/remote-config.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AppTrustLevel } from '#shared/apps/permissions.ts';
import type { AppCapability } from '../host/runtime-source.ts';
import type { InstalledApp } from '../host/installed-app.ts';
import { AppMirtClientPool } from './client-pool.ts';
import { AppConfigObservationCapability } from './config-capability.ts';

interface Deps {
  /** Tests whether exactly this version of the application is installed. */
  readonly isCurrent: (app: InstalledApp) => boolean;
  readonly readTrustLevel: (app: InstalledApp) => AppTrustLevel;
}

/**
 * Serves the capability "configuration" to the applications of one identity. The maker's own applications may read all
 * values that the account has, others only those in the namespace with their id.
 */
export function createConfigurationCapability({ isCurrent, readTrustLevel }: Deps): {
  readonly serve: AppCapability;
  readonly dispose: () => void;
} {
  const service = getConfigService();
  const pool = new AppMirtClientPool({
    getClient: () => service.getClientInstance(),
    onClientChanged: service.onClientChanged,
    readLocalOverride: (namespace, key) => getGateRegistry().readLocalOverride(namespace, key),
    log: createCategoryLogger('AppConfiguration'),
  });
  const capability = new AppConfigObservationCapability({ pool });
  return {
    serve: async (app, operation, payload, { signal, deadlineAt }) => {
      const { appId, installationId } = app;
      const caller = {
        appId,
        installationId,
        assertCurrent() {
          if (isCurrent(app)) return;
          throw new AgentCapabilityError('CAPABILITY_REVOKED', 'The application has changed');
        },
        mayRead: (namespace: string) => namespace === appId || readTrustLevel(app) !== 'public',
      };
      return capability.invoke(caller, operation, payload, { signal, deadlineAt });
    },
    dispose: () => {
      capability.dispose();
      pool.dispose();
    },
  };
}
