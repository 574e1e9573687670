import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { getIdentityExtensionStore } from '../identity-extensions/identity-extension-store.ts';
import { DeliveryGate } from './delivery/delivery-gate.ts';
import { loadingGate } from '../organization/loading-gate.ts';
import { ManagedRegistry } from './delivery/managed-registry.ts';
import { startShareGrants } from '../skill-market/sharing/active-grants.ts';

/** Hides the packages of the current identity whose lease has ended. */
export const deliveryGate = new DeliveryGate({
  registry: new ManagedRegistry(),
  gate: loadingGate,
});

/** Applies organisations' leases, and issues grants for shared skills, before the rest of their services has loaded. */
export function startEnterpriseGuards(): Dispose {
  const disposals = [
    getIdentityExtensionStore().setActivationCheck((...target) => deliveryGate.isActive(...target)),
    startShareGrants(),
  ];
  return () => disposeAll(disposals);
}
