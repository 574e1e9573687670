import { agentAccessors } from './accessors/agent.ts';
import { connectorAccessors } from './accessors/connectors.ts';
import { policyAccessors } from './accessors/policy.ts';
import { screenAccessors } from './accessors/screens.ts';
import { serviceAccessors } from './accessors/services.ts';
import {
  NKAPP_RUNTIME_CONFIG,
  type NkappSigningKeys,
  normalizeNkappSigningKeysUrl,
} from './manifest/nkapp-runtime.ts';
import { resolveLocaleString } from './product.ts';
import { isOfficialProfileDistribution } from './profile-distribution.ts';
import { ProfileState } from './profile-state.ts';
import type { PluginKinds, ProfileDefinition, StaticProfile } from './profile-types.ts';
import type { LocalInferenceSettings } from './schema/services.ts';

const noSettings: LocalInferenceSettings = Object.freeze({});

/**
 * Gives typed access to the product's settings. Accessors return the stored value or a shared default rather
 * than a copy, unless they combine values, so pages can compare results by identity. Before bootstrap they
 * return defaults, except where noted.
 */
export class AppProfileFacade extends ProfileState {
  readonly #screens = screenAccessors(this);
  readonly text = this.#screens.text;
  readonly bizSource = this.#screens.bizSource;
  readonly ui = this.#screens.ui;
  readonly sidebar = this.#screens.sidebar;
  readonly homepage = this.#screens.homepage;
  readonly pages = this.#screens.pages;
  readonly chatInput = this.#screens.chatInput;
  readonly userMenu = this.#screens.userMenu;
  readonly feedback = this.#screens.feedback;
  readonly dataImport = this.#screens.dataImport;
  readonly selectiveMigration = this.#screens.selectiveMigration;
  readonly content = this.#screens.content;
  readonly creditUsage = this.#screens.creditUsage;
  readonly creditShortage = this.#screens.creditShortage;
  readonly imageInput = this.#screens.imageInput;

  readonly #services = serviceAccessors(this);
  readonly auth = this.#services.auth;
  readonly network = this.#services.network;
  readonly memory = this.#services.memory;
  readonly cloudTasks = this.#services.cloudTasks;
  readonly desktopPromotion = this.#services.desktopPromotion;

  readonly agent = agentAccessors(this);
  readonly connectors = connectorAccessors(this);
  readonly policy = policyAccessors(this);

  // These read the static section and throw before bootstrap.

  get id(): string {
    return this.#definition.id;
  }

  get schemaVersion(): number {
    return this.#definition.schemaVersion;
  }

  get identity(): StaticProfile['identity'] {
    return this.#definition.static.identity;
  }

  /** Returns the agent's name for itself in the first of the locales. */
  resolveAssistantProductName(locales: readonly string[]): string {
    return resolveLocaleString(this.identity.assistantName, locales[0]);
  }

  get packaging(): StaticProfile['packaging'] {
    return this.#definition.static.packaging;
  }

  get theme(): StaticProfile['theme'] {
    return this.#definition.static.theme;
  }

  get endpoints(): StaticProfile['endpoints'] {
    return this.#definition.static.endpoints;
  }

  readonly plugins = {
    of: <Kind extends keyof PluginKinds>(kind: Kind): readonly PluginKinds[Kind][] =>
      this.#definition.plugins[kind] ?? [],
    get: <Kind extends keyof PluginKinds>(kind: Kind, id: string): PluginKinds[Kind] | undefined =>
      this.plugins.of(kind).find((plugin) => plugin.id === id),
  };

  // These read the static section too, but return a default before bootstrap.

  /** True if the profile was made for one customer. */
  get isCustomerProfile(): boolean {
    return this.isReady && !isOfficialProfileDistribution(this.#definition);
  }

  /** The package's deployment form, which is independent of the account. */
  get deployment(): 'saas' | 'dedicated' {
    return this.packaged?.static.packaging.deployment ?? 'saas';
  }

  get localOverrideFile(): string {
    return this.packaged?.static.localOverrideFile || 'env-local.json';
  }

  get updateDecisionSourceId(): string {
    return this.packaged?.static.packaging.updateDecisionSourceId ?? 'clientupgrade';
  }

  get updateReleaseLine(): string {
    return this.packaged?.static.packaging.updateReleaseLine?.trim() || 'zevudazevud-public';
  }

  get updateEndpointPolicy(): string {
    return this.packaged?.static.packaging.updateEndpointPolicy ?? 'productDefault';
  }

  get packagedUpdateOrigin(): string | undefined {
    return this.packaged?.static.packaging.packagedUpdateOrigin?.trim() || undefined;
  }

  /** The Python and Node releases to install. Without them, the system's own are used. */
  get hostRuntimeReleases(): StaticProfile['packaging']['hostRuntimeReleases'] {
    return this.packaged?.static.packaging.hostRuntimeReleases;
  }

  get npmToolRelease(): StaticProfile['packaging']['npmToolRelease'] {
    return this.packaged?.static.packaging.npmToolRelease;
  }

  /** Returns a compliance switch, or undefined where the product's default applies. */
  compliance(key: string): boolean | undefined {
    return this.packaged?.static.compliance[key];
  }

  /** The local model service reads this once, so a change takes effect after a restart. */
  get localInferenceStartup(): LocalInferenceSettings {
    return this.effective?.models?.policy?.localInference ?? noSettings;
  }

  // A remote override can disable the application platform, but cannot enable it if the package does not.

  isNkappAllowedByProfile(): boolean {
    const isPackagedOn = this.baseline?.nkapps?.enabled ?? NKAPP_RUNTIME_CONFIG.defaultEnabled;
    return isPackagedOn && this.effective?.nkapps?.enabled !== false;
  }

  get nkappSigningSourceStrategy(): 'fixed' | 'open-platform' | undefined {
    return this.baseline?.nkapps?.policy?.signingKeySource;
  }

  get nkappSigningSource(): { url: string | undefined; bundled: NkappSigningKeys | undefined } {
    const url = this.baseline?.nkapps?.sources?.signingKeysUrl;
    return { url, bundled: this.getBundledNkappSigningKeys(url) };
  }

  /** Returns the packaged key set for a URL, so that signatures can be verified offline. */
  getBundledNkappSigningKeys(url: string | undefined): NkappSigningKeys | undefined {
    const href = normalizeNkappSigningKeysUrl(url);
    return this.packaged?.static.nkappSigningKeys?.find(({ sourceUrl }) => sourceUrl === href);
  }

  get #definition(): ProfileDefinition {
    if (this.packaged) return this.packaged;
    throw new Error(
      'AppProfile 未 bootstrap：请在进程入口最早处调用 AppProfile.bootstrap(profileDefinition)',
    );
  }
}

/** The process's profile. It is empty until `bootstrap` is called. */
export const AppProfile = new AppProfileFacade();
