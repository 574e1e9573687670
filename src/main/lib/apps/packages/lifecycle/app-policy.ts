import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { AppPackageError } from '../errors.ts';
import type { DamagedApp } from '../store/damaged-apps.ts';
import type { InstallCandidate } from '../store/install-package.ts';
import { assertRuntimeCompatibility } from './compatibility.ts';
import type { LifecycleOptions } from './lifecycle-options.ts';

export type RemovableDamagedApp = DamagedApp & { readonly canRemove: boolean };

/** What the identity and the product allow for installed applications. */
export class AppPolicy {
  readonly #options: Pick<LifecycleOptions<unknown>, 'access' | 'protectedAppIds'>;

  constructor(options: Pick<LifecycleOptions<unknown>, 'access' | 'protectedAppIds'>) {
    this.#options = options;
  }

  isVisible(appId: string): boolean {
    return this.#options.access?.(appId).visible ?? true;
  }

  assertInstallable({ inspection }: InstallCandidate): void {
    assertRuntimeCompatibility(inspection.rawManifest);
    if (this.#options.access?.(inspection.manifest.id).enabled === false) {
      const message = 'NKAPP is unavailable for this identity';
      throw new AgentCapabilityError('PERMISSION_DENIED', message);
    }
  }

  /** Says what the user can do about damaged applications, without those that are hidden. */
  describeDamaged(damaged: readonly DamagedApp[]): RemovableDamagedApp[] {
    return damaged.flatMap((item) => {
      const access = this.#options.access?.(item.appId);
      if (access?.visible === false) return [];
      const isProtected = this.isProtected(item.appId);
      const canRepair = item.canRepair && !isProtected && access?.enabled !== false;
      return [{ ...item, canRepair, canRemove: !isProtected }];
    });
  }

  isProtected(appId: string): boolean {
    return this.#options.protectedAppIds?.has(appId) ?? false;
  }

  assertNotProtected(appId: string, kind: 'disable' | 'remove'): void {
    if (!this.isProtected(appId)) return;
    const message = `The application cannot be changed: ${kind}`;
    throw new AppPackageError('APP_PACKAGE_PROTECTED', 'state', message, {
      details: { appId, kind },
    });
  }
}
