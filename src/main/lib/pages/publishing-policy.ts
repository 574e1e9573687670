import * as z from 'zod';
import { assertLocalIdentityScope, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import type {
  ModulePhase,
  ModuleState,
} from '#main/lib/remote-config/client-config/adapter-registry.ts';
import type { WebPublishingSettings } from '#main/lib/remote-config/client-config/adapters/web-publishing.ts';

interface PublishingState {
  publishAllowed: boolean;
  disabledByEnterprise: boolean;
}

/** Holds whether the active organisation lets its members publish. */
export class PagesPublishingPolicyService {
  readonly #isCapabilityOpen: (orgId: string | null) => boolean;
  #orgId: string | null = null;
  #phase: ModulePhase = 'not-applicable';
  #projection: Readonly<WebPublishingSettings> | null = null;

  constructor(deps: { isCapabilityOpen: (orgId: string | null) => boolean }) {
    this.#isCapabilityOpen = deps.isCapabilityOpen;
  }

  /** Takes over a state of the organisation's settings. */
  follow(state: ModuleState<WebPublishingSettings | null> | undefined): void {
    const orgId = state?.scope.orgId;
    if (!state || !orgId) return this.reset();
    const { phase, value } = state;
    this.activate(orgId);
    if (value) this.applyProjection(value, orgId);
    // A ban does not lapse because its last refresh failed.
    this.setPhase(value && phase === 'stale' ? 'ready' : phase, orgId);
  }

  activate(orgId: string | null): void {
    this.#orgId = orgId;
    this.#projection = null;
    this.#phase = orgId ? 'loading' : 'not-applicable';
  }

  /** Returns false, and changes nothing, if the organisation is not the active one. */
  applyProjection(settings: WebPublishingSettings, orgId: string | null): boolean {
    if (orgId !== this.#orgId) return false;
    this.#projection = Object.freeze(structuredClone(settings));
    return true;
  }

  setPhase(phase: ModulePhase, orgId: string | null): void {
    if (phase === 'not-applicable') this.reset();
    else if (orgId === this.#orgId) this.#phase = phase;
  }

  reset(): void {
    this.activate(null);
  }

  getState(orgId: string | null): PublishingState {
    const isDecided = orgId === this.#orgId && this.#phase === 'ready';
    const disabledByEnterprise = isDecided && this.#projection?.publishEnabled === false;
    const publishAllowed = this.#isCapabilityOpen(orgId) && !disabledByEnterprise;
    return { publishAllowed, disabledByEnterprise };
  }

  getCurrentState(): PublishingState {
    return this.getState(this.#orgId);
  }

  isPublishingAllowed(orgId: string | null): boolean {
    return this.getState(orgId).publishAllowed;
  }
}

const autoPublishSetting = defineSetting({
  key: 'pagesAutoPublish.enabled',
  schema: z.boolean(),
  default: false,
  scope: 'identity',
});

/** Holds whether the agent may update a published page without asking. */
export class PagesAutoPublishPreferenceService {
  /** Throws if the setting cannot be read. */
  readEnabled(): boolean {
    return getSetting(autoPublishSetting, { throwOnError: true });
  }

  isEnabled(): boolean {
    try {
      return this.readEnabled();
    } catch {
      return false;
    }
  }

  setEnabled(enabled: boolean): void {
    const scope = requireChatIdentityScope();
    setSetting(autoPublishSetting, enabled);
    assertLocalIdentityScope(scope);
  }
}
