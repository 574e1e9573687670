import { AppProfile } from '#shared/profile/app-profile.ts';
import { InstallerDelivery, type InstallerDeliveryContext } from './installer-delivery.ts';
import { markDedicatedNotifyDeferred } from './notify-deferral.ts';

/** How updates reach the user. The product profile selects one by its id. */
export interface UpgradeFlowStrategy {
  readonly id: string;
  /** False if each new version comes as a complete installer. */
  readonly installsInPlace: boolean;
  /** Whether a failed update in place is followed by the installer. */
  readonly fallsBackToInstaller: boolean;
  createInstallerDelivery: (context: InstallerDeliveryContext) => InstallerDelivery;
  /** Keeps the flow from prompting the user again too soon. */
  recordNotifyCooldown: (userId: string) => void;
}

const createInstallerDelivery = (context: InstallerDeliveryContext): InstallerDelivery =>
  new InstallerDelivery(context);

const native: UpgradeFlowStrategy = {
  id: 'native',
  installsInPlace: true,
  fallsBackToInstaller: true,
  createInstallerDelivery,
  recordNotifyCooldown() {},
};

const dedicated: UpgradeFlowStrategy = {
  id: 'dedicated',
  installsInPlace: false,
  fallsBackToInstaller: false,
  createInstallerDelivery,
  recordNotifyCooldown(userId) {
    markDedicatedNotifyDeferred(userId, AppProfile.policy.upgradeDedicatedNotifyIntervalSecs());
  },
};

/** Returns the flow with the id, or the one that updates in place. */
export function resolveUpgradeFlowStrategy(
  id = AppProfile.effective?.upgrade?.policy?.flow,
): UpgradeFlowStrategy {
  return id === dedicated.id ? dedicated : native;
}
