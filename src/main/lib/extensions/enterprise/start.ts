import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { followIdentity } from '#main/auth/identity/follow-identity.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { getPluginService } from '../plugins/plugin-service.ts';
import { getSkillService } from '../skill-management/skill-service.ts';
import {
  getDeliveryScheduler,
  startEnterpriseDeliveryRuntime,
} from './delivery/delivery-runtime.ts';
import { getEnterpriseServices } from './enterprise.ts';
import { createOrganizationSkillServices } from './organization-skills.ts';
import { attachShareInstaller } from '../skill-market/sharing/active-grants.ts';

/**
 * Offers the organisation's market to the other services, and installs what the organisation requires. The market loads
 * when somebody uses it.
 */
export function startEnterpriseExtensions(): Dispose {
  const accounts = getAuthManagerV2();
  const disposals = [
    getSkillService().extensions.register(createOrganizationSkillServices()),
    followIdentity({
      accounts,
      activate(scope, ending) {
        const user = accounts.getUser();
        if (!user?.isBiz || !user.orgId) return;
        ending.add(() => getDeliveryScheduler().stop());
        startEnterpriseDeliveryRuntime({ scope, organizationId: user.orgId, userId: user.id });
      },
      log: createCategoryLogger('EnterpriseDelivery'),
    }),
    getPluginService().attachRemovalCheck((folderName) =>
      getEnterpriseServices().assertReplaceable('plugins', folderName),
    ),
    attachShareInstaller({
      getInstallScope: () => getEnterpriseServices().shareInstaller.getInstallScope(),
      performEnterpriseSkillShareInstall: (...request) =>
        getEnterpriseServices().shareInstaller.performEnterpriseSkillShareInstall(...request),
    }),
  ];
  return () => disposeAll(disposals);
}
