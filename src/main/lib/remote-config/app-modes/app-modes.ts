import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { IndustryHome } from '#shared/industry-editions/home.ts';
import { readContextPreferences } from '#shared/industry-editions/preferences.ts';
import {
  type EditionChoice,
  type IndustryEdition,
  isBuiltInIndustryEdition,
} from '#shared/industry-editions/records.ts';
import {
  resolveIndustryEditionIdentity,
  resolveIndustryEditionSelection,
  type WorkbenchEntry,
} from '#shared/industry-editions/selection.ts';
import type { IndustryEditionSnapshot, ModeSnapshot } from '#shared/profile/override-payload.ts';
import type { LocalizedText } from '#shared/profile/product.ts';
import type { IndustrySelection, OverrideIdentity } from '../profile-override/app-mode-ports.ts';
import { type AccountRequest, IndustryEditionError } from './account-api.ts';
import { type EditionCatalog, emptyCatalog, IndustryEditionCatalog } from './edition-catalog.ts';
import { IndustryEditionClient } from './industry-edition-client.ts';
import { type PolicyCheckpointDeps, PolicyCheckpoints } from './policy-checkpoints.ts';
import { AppModeRemote } from './remote-profile.ts';

export interface AppModesDeps extends PolicyCheckpointDeps {
  request: AccountRequest;
  /** Returns undefined if the account has no source of an access policy. */
  resolvePolicySourceAuthorityKey: (identity: OverrideIdentity) => string | undefined;
  /** Returns the configurable editions that the server offers to the account. */
  readAvailableEditions: (refresh: boolean) => Promise<EditionCatalog>;
  getLanguage: () => string;
  mockScenario?: string;
}

/** Connects the server's mode profile, the access policy and the industry editions to the profile override. */
export class AppModes {
  readonly #deps: AppModesDeps;
  #identity: OverrideIdentity | undefined;
  #selection: IndustrySelection | undefined;

  readonly catalog = new IndustryEditionCatalog();
  readonly client: IndustryEditionClient;
  readonly checkpoints: PolicyCheckpoints;

  constructor(deps: AppModesDeps) {
    this.#deps = deps;
    this.checkpoints = new PolicyCheckpoints(deps);
    this.client = new IndustryEditionClient({
      request: deps.request,
      getWorkbenches: () => this.#listWorkbenches(),
      readAvailable: async (refresh) => ({
        ...(await deps.readAvailableEditions(refresh)),
        switches: this.checkpoints.policy.switches,
      }),
    });
  }

  /** Must be called before the first identity begins. */
  connect(): Dispose {
    const { overrides } = this.#deps;
    const remote = new AppModeRemote({ ...this.#deps, getEdition: () => this.#identity?.edition });
    const client = {
      fetch: () => remote.fetchProfile(),
      patch: (preferences: Record<string, unknown>) => remote.patchPreferences(preferences),
    };
    overrides.connect({
      remote: (identity) => (hasServerModes(identity) ? client : undefined),
      onIdentityStarted: (identity, epoch) => this.#startIdentity(identity, epoch),
      isModeAllowed: (mode) => this.checkpoints.policy.isModeAllowed(mode),
      currentOrgPolicyCheckpoint: () => this.checkpoints.current,
      invalidateOrgPolicyCheckpoint: () => this.#endIdentity(),
      describeIndustryEditions: (_identity, selection) => this.#describe(selection),
      isBuiltInIndustryEdition,
      setIndustryEditionState: (snapshot) => this.#setIndustryEditionState(snapshot),
    });
    return this.catalog.onChange(() => overrides.publishIndustryEditionCatalog());
  }

  /** Stores an edition, and optionally a role in it, as the account's choice. Throws `FORBIDDEN` if it is closed. */
  async select({ industryCode, identityTypeId }: EditionChoice): Promise<void> {
    const { overrides } = this.#deps;
    const activation = overrides.getIndustryEditionActivation();
    const isAllowed = await this.client.getIndustryEditionAccess(industryCode, activation);
    if (!isAllowed) throw new IndustryEditionError('FORBIDDEN');
    const roles = identityTypeId ? { [industryCode]: [identityTypeId] } : undefined;
    const { defaultIndustryCode } = await this.client.updateIndustryEditionPreferences(
      { preferredIndustryCode: industryCode, identityTypeIdsByIndustry: roles },
      activation,
    );
    overrides.publishIndustrySelection(defaultIndustryCode);
    await overrides.refreshModeContext();
  }

  /** Returns the wording of the new task screen that the active edition, mode or organisation has of its own. */
  async getHomeTexts(): Promise<{ prompt?: string; placeholder?: string }> {
    const { profile, getLanguage } = this.#deps;
    const language = getLanguage();
    const { welcome, prompt, greeting } = profile.homepage;
    const own = {
      prompt: welcome('withoutProject', language) ?? prompt(language) ?? greeting(language),
      placeholder: profile.chatInput.copy('normal', language),
    };
    const code = this.#beginEditionRequest();
    if (!code) return own;
    const [config] = await this.client.getIndustryEditionConfigs({ industryCodes: [code] });
    return {
      prompt: config?.prompt ?? own.prompt,
      placeholder: config?.placeholder ?? own.placeholder,
    };
  }

  /** Returns what the active edition suggests for a new task, or null if it has no suggestions of its own. */
  async getHome(): Promise<IndustryHome | null> {
    const code = this.#beginEditionRequest();
    return code === undefined ? null : this.client.getIndustryEditionHome(code);
  }

  /** Builds the catalogue again from what the server last sent. Never rejects. */
  async reloadCatalog(): Promise<void> {
    if (!this.#identity) return;
    try {
      const catalog = await this.client.getIndustryEditionCatalog();
      const selection = this.#selection;
      const profile = selection && {
        defaultIndustryCode: selection.code,
        requestedAt: selection.observedAt,
      };
      if (this.#identity) this.catalog.publish({ ...catalog, profile });
    } catch (error) {
      if (hasErrorCode(error, 'CANCELLED')) return;
      this.#deps.log.warn('Failed to read the industry editions', { error: errorMessage(error) });
    }
  }

  #startIdentity(identity: OverrideIdentity, epoch: number): void {
    const { accountId, orgId } = identity;
    const sourceAuthorityKey = this.#deps.resolvePolicySourceAuthorityKey(identity);
    this.#identity = identity;
    this.checkpoints.seedModeAccessPolicy({ accountId, orgId, sourceAuthorityKey }, epoch);
    this.checkpoints.beginOrgPolicyCheckpoint('login');
  }

  #endIdentity(): void {
    this.#identity = undefined;
    this.#selection = undefined;
    this.checkpoints.endIdentity();
    this.client.setContext(undefined);
    this.catalog.publish(emptyCatalog);
  }

  #describe(selection: IndustrySelection | undefined): IndustryEditionSnapshot {
    const { appModeId, defaultModeId } = this.#deps.profile;
    this.#selection = selection;
    const { editions } = this.catalog.current;
    const resolved = resolveIndustryEditionSelection({
      availableEditions: editions,
      workbenches: this.#listWorkbenches(),
      defaultIndustryCode: selection?.code,
      activeMode: { code: appModeId, defaultCode: defaultModeId },
    });
    return {
      industryEditionSelection: { ...resolved, entryVisible: resolved.options.length > 1 },
      availableIndustryEditions: editions,
      defaultIndustryCode: selection?.code ?? null,
    };
  }

  /** Returns the code of the chosen edition, unless that is the ordinary one or an app mode of its own. */
  #beginEditionRequest(): string | undefined {
    const { overrides, profile } = this.#deps;
    if (profile.appModeId !== profile.defaultModeId) return undefined;
    const { snapshot } = overrides.getCurrentPayload();
    const code = snapshot.industryEditionSelection.selectedIndustryCode;
    if (!code || code === profile.defaultModeId) return undefined;
    this.#updateClientContext(snapshot);
    return code;
  }

  #setIndustryEditionState(snapshot: ModeSnapshot): void {
    this.#updateClientContext(snapshot);
    // The policy or the server's choice may have changed. An equal catalogue publishes nothing, so this ends.
    void this.reloadCatalog();
  }

  #updateClientContext(snapshot: ModeSnapshot): void {
    if (!this.#identity) return;
    const { options, selectedIndustryCode } = snapshot.industryEditionSelection;
    const industryCode = selectedIndustryCode ?? '';
    const { selectedIdentityTypeId: identityTypeId } = resolveIndustryEditionIdentity({
      industryCode,
      identities: options.find((each) => each.industryCode === industryCode)?.identities ?? [],
      preferences: readContextPreferences(snapshot.modeContext, snapshot.defaultIndustryCode),
    });
    this.client.setContext({
      identity: this.#identity.orgId ? 'organization' : 'personal',
      identityKey: encodeURIComponent(this.#identity.identityKey),
      client: 'desktop',
      locale: this.#deps.getLanguage(),
      industry: identityTypeId ? { industryCode, identityTypeId } : undefined,
    });
  }

  #listWorkbenches(): WorkbenchEntry[] {
    const { profile, overrides } = this.#deps;
    return profile.runtimeModes.map(({ id, name, description }) => ({
      metadata: {
        industryCode: id,
        name: inEveryScript(name),
        description: description && inEveryScript(description),
      },
      access: { isAllowed: overrides.isSelectableModeId(id) },
    }));
  }
}

function hasServerModes({ edition }: OverrideIdentity): boolean {
  return edition.deployment === 'saas' && edition.tier !== 'enterprisePremium';
}

function inEveryScript(text: LocalizedText): IndustryEdition['name'] {
  const { zhHans = text.default, zhHant = zhHans } = text;
  return { default: text.default, zhHans, zhHant };
}
