import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { getPluginService } from '../plugins/plugin-service.ts';
import { getSkillService } from '../skills/skill-service.ts';
import {
  getDeliveryScheduler,
  startEnterpriseDeliveryRuntime,
} from './delivery/delivery-runtime.ts';
import { getEnterpriseServices } from './enterprise.ts';
import { createOrganizationSkillServices } from './organization-skills.ts';
import { attachShareInstaller } from './sharing/active-grants.ts';

/** Offers the organisation's market to the other services, and installs what the organisation requires. */
export function startEnterpriseExtensions(): Dispose {
  const { shareInstaller, assertReplaceable } = getEnterpriseServices();
  const accounts = getAuthManagerV2();
  let followed: LocalIdentityScope | undefined;
  const follow = (): void => {
    const { scope } = accounts.getLocalIdentityStatus();
    if (scope?.activationId === followed?.activationId) return;
    followed = scope;
    const user = accounts.getUser();
    if (scope && user?.isBiz && user.orgId) {
      startEnterpriseDeliveryRuntime({ scope, organizationId: user.orgId, userId: user.id });
    } else {
      getDeliveryScheduler().stop();
    }
  };
  const disposals = [
    getSkillService().extensions.register(createOrganizationSkillServices()),
    accounts.onLocalIdentityStatusChanged(follow),
    () => getDeliveryScheduler().stop(),
    getPluginService().attachRemovalCheck((folderName) => assertReplaceable('plugins', folderName)),
    attachShareInstaller(shareInstaller),
  ];
  follow();
  return () => disposals.forEach((dispose) => dispose());
}
