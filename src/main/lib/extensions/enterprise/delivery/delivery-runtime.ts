import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getEnterpriseServices } from '../enterprise.ts';
import type { DeliveryIdentity } from './delivery-executor.ts';
import { ConvergenceScheduler } from './delivery-scheduler.ts';

let scheduler: ConvergenceScheduler | undefined;

export function getDeliveryScheduler(): ConvergenceScheduler {
  scheduler ??= new ConvergenceScheduler({
    converge: (identity) => getEnterpriseServices().delivery.converge(identity),
    log: createCategoryLogger('EnterpriseDelivery'),
  });
  return scheduler;
}

/** Installs what the identity's organisation requires, now and regularly. It replaces the previous identity. */
export function startEnterpriseDeliveryRuntime(identity: DeliveryIdentity): void {
  getEnterpriseServices().deliveryGate.refresh(identity.scope.identityKey);
  getDeliveryScheduler().start(identity);
}
