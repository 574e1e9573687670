import { agentAccessors } from './accessors/agent.ts';
import { connectorAccessors } from './accessors/connectors.ts';
import { policyAccessors } from './accessors/policy.ts';
import { screenAccessors } from './accessors/screens.ts';
import { serviceAccessors } from './accessors/services.ts';
import type { NkappSigningKeys, ProfileDefinition, StaticProfile } from './profile-definition.ts';
import { resolveLocaleString } from './product.ts';
import { ProfileState } from './profile-state.ts';
import type { LocalInferenceSettings } from './schema/services.ts';
import { isPlainAddress } from './urls.ts';

const noSettings: LocalInferenceSettings = Object.freeze({});

/**
 * The one reader of the product's settings. Readers return the stored value or a shared default, never a
 * copy unless they put it together, so pages may use the results as keys. Unless one says that it throws,
 * it answers before bootstrap as if nothing were configured.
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

  // What the package says and nothing else changes. Without it these throw.

  get id(): string {
    return this.#definition.id;
  }

  get schemaVersion(): number {
    return this.#definition.schemaVersion;
  }

  get identity(): StaticProfile['identity'] {
    return this.#definition.static.identity;
  }

  /** What the agent calls itself in the first of these languages. */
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
    of: (kind: string): readonly { readonly id: string }[] => this.#definition.plugins[kind] ?? [],
    get: (kind: string, id: string): { readonly id: string } | undefined =>
      this.plugins.of(kind).find((plugin) => plugin.id === id),
  };

  // The same with an answer for the time before bootstrap.

  /** Made for one customer, not by the makers for everybody. */
  get isCustomerProfile(): boolean {
    return this.isReady && this.#definition.distribution !== 'official';
  }

  /** The form of the deployment; it says nothing about the account. */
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

  /** Python and Node to install; none where the system's own are used. */
  get hostRuntimeReleases(): StaticProfile['packaging']['hostRuntimeReleases'] {
    return this.packaged?.static.packaging.hostRuntimeReleases;
  }

  get npmToolRelease(): StaticProfile['packaging']['npmToolRelease'] {
    return this.packaged?.static.packaging.npmToolRelease;
  }

  /** A switch that differs from the product's own default; undefined where it does not. */
  compliance(key: string): boolean | undefined {
    return this.packaged?.static.compliance[key];
  }

  /** Read once, when the local model service is made; a change takes effect after a restart. */
  get localInferenceStartup(): LocalInferenceSettings {
    return this.effective?.models?.policy?.localInference ?? noSettings;
  }

  // Applications inside this one: what the package does not allow, no override can.

  isNkappAllowedByProfile(): boolean {
    return this.baseline?.nkapps?.enabled === true && this.effective?.nkapps?.enabled === true;
  }

  get nkappSigningSourceStrategy(): 'fixed' | 'open-platform' | undefined {
    return this.baseline?.nkapps?.policy?.signingKeySource;
  }

  get nkappSigningSource(): { url: string | undefined; bundled: NkappSigningKeys | undefined } {
    const url = this.baseline?.nkapps?.sources?.signingKeysUrl;
    return { url, bundled: this.getBundledNkappSigningKeys(url) };
  }

  /** The keys that ship for an address, so that signatures can be checked offline. */
  getBundledNkappSigningKeys(url: string | undefined): NkappSigningKeys | undefined {
    const isCanonicalizable =
      url === url?.trim() &&
      !url?.includes('#') &&
      isPlainAddress(url ?? '', { path: true, query: true });
    if (!url || !isCanonicalizable) return undefined;
    const { href } = new URL(url);
    return this.packaged?.static.nkappSigningKeys?.find(({ sourceUrl }) => sourceUrl === href);
  }

  get #definition(): ProfileDefinition {
    if (this.packaged) return this.packaged;
    throw new Error(
      'AppProfile 未 bootstrap：请在进程入口最早处调用 AppProfile.bootstrap(profileDefinition)',
    );
  }
}

/** Filled by `bootstrap`, the first thing that every process does. */
export const AppProfile = new AppProfileFacade();
