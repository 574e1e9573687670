import { getAuthManagerV2 } from '#main/auth/accounts.ts';

interface Deps {
  /** Returns undefined if nobody is signed in. */
  identityKey: () => string | undefined;
  resolveEligibility: () => Promise<boolean | undefined>;
}

/** Remembers for the current identity whether it may remove the visible watermark from generated images. */
class ImageWatermarkPolicyService {
  readonly #deps: Deps;
  #known: { key: string; isEligible: boolean } | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns false while the answer is unknown, so that the watermark stays. */
  async mayRemoveWatermark(): Promise<boolean> {
    const key = this.#deps.identityKey();
    if (key === undefined) return false;
    if (this.#known?.key === key) return this.#known.isEligible;
    const isEligible = await this.#deps.resolveEligibility();
    if (isEligible === undefined || this.#deps.identityKey() !== key) return false;
    this.#known = { key, isEligible };
    return isEligible;
  }
}

/** Returns undefined until a user is signed in and the account service has confirmed the identity. */
async function resolveImageWatermarkRemovalEligibility(): Promise<boolean | undefined> {
  const manager = getAuthManagerV2();
  const user = manager.getUser();
  if (!user || !manager.isIdentityCalibrated()) return undefined;
  return manager.getActiveIdentity()?.target === 'c' && !user.isBiz;
}

function readIdentityKey(): string | undefined {
  const manager = getAuthManagerV2();
  const user = manager.getUser();
  if (!user) return undefined;
  const { sessionGeneration } = manager.getIdentityScopeStatus();
  return JSON.stringify([
    user.id,
    manager.getActiveIdentity()?.target,
    user.orgId,
    user.teamId,
    sessionGeneration,
  ]);
}

let service: ImageWatermarkPolicyService | undefined;

export function resolveService(): ImageWatermarkPolicyService {
  service ??= new ImageWatermarkPolicyService({
    identityKey: readIdentityKey,
    resolveEligibility: resolveImageWatermarkRemovalEligibility,
  });
  return service;
}
