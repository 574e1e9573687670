import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { featureGateNamespace } from '#shared/feature-gate.ts';
import { canonicalJson } from '#shared/json.ts';
import type { FeatureScope } from './feature-scope.ts';

const log = createCategoryLogger('FeatureGates');

export type GateResetReason = 'client-restart' | 'auth-transition';

interface GateChangeContext {
  /** Returns whether the scope that the value was fetched for is still the live one. */
  isCurrent: () => boolean;
  orgId?: string;
  /** True if the value comes from this device and not from the service. */
  localOverride: boolean;
}

export interface GateRegistration {
  namespace: string;
  key: string;
  /** Delivered while the service holds no value. */
  defaults?: unknown;
  /** Delivers null for a key that disappears. Without it, the gate receives `defaults`. */
  dispatchDeletedAsNull?: boolean;
  /** Withholds cached and default values until the service has answered for this scope. */
  requireConfirmedInitialResponse?: boolean;
  /** Ignores overrides on this device. */
  remoteOnly?: boolean;
  onChange: (value: unknown, context: GateChangeContext) => unknown;
  onFetchError?: () => void;
  onFetchRecovered?: (value: unknown) => void;
  onReset?: (reason: GateResetReason) => void;
}

/** Registers a feature's gates for a scope, or for none while nobody is signed in. */
type GateFeature = (scope: FeatureScope | undefined) => void;

/** Supplies the values of one scope. */
interface GateValueSource {
  /** Returns whether the service itself has answered, as opposed to the cache. */
  isConfirmed: (namespace: string) => boolean;
  getValue: (namespace: string, key: string) => unknown;
  /** Makes sure that a namespace is fetched. */
  watch: (namespace: string) => void;
}

/** Returns the value that this device sets in place of the service's, or undefined. */
type LocalOverrideSource = (namespace: string, key: string) => unknown;

interface Entry {
  registration: GateRegistration;
  /** The canonical text of the last delivery. */
  delivered?: string;
  hadValue: boolean;
}

/** Feeds the values of the remote configuration service to the gates that registered for them. */
export class GateRegistry {
  readonly #features = new Set<GateFeature>();
  #entries: Entry[] = [];
  #opened: { scope: FeatureScope | undefined } | undefined;
  #source: GateValueSource | undefined;
  #readLocalOverride: LocalOverrideSource | undefined;

  /** Installs the overrides of this device. Call `dispatch` after they change. */
  setLocalOverrideSource(source: LocalOverrideSource | undefined): void {
    this.#readLocalOverride = source;
    this.dispatch();
  }

  /** Returns the value that this device sets in place of the service's, or undefined. */
  readLocalOverride(namespace: string, key: string): unknown {
    return this.#readLocalOverride?.(namespace, key);
  }

  /** Adds a feature. One that loads after the client has started catches up immediately. */
  addFeature(feature: GateFeature): Dispose {
    this.#features.add(feature);
    const opened = this.#opened;
    if (opened) this.#guard('register', () => feature(opened.scope));
    return () => void this.#features.delete(feature);
  }

  register(registration: GateRegistration): void {
    const entry = { registration, hadValue: false };
    this.#entries.push(entry);
    this.#source?.watch(registration.namespace);
    this.#deliver(entry);
  }

  /** Lets every feature register for `scope`, and returns the namespaces to fetch. */
  open(scope: FeatureScope | undefined): string[] {
    this.#opened = { scope };
    for (const feature of Array.from(this.#features)) this.#guard('register', () => feature(scope));
    return [...new Set(this.#entries.map(({ registration }) => registration.namespace))];
  }

  /** Binds the registrations to a client and delivers what is known already. */
  seal(source: GateValueSource): void {
    this.#source = source;
    this.dispatch();
  }

  /** Forgets the client and its registrations. */
  unsealRegistry(): void {
    this.#entries = [];
    this.#opened = undefined;
    this.#source = undefined;
  }

  /** Delivers every value that differs from the last delivery. */
  dispatch(): void {
    for (const entry of Array.from(this.#entries)) this.#deliver(entry);
  }

  reportFetchError(): void {
    for (const { registration } of this.#entries) {
      this.#guard(registration.key, () => registration.onFetchError?.());
    }
  }

  reportFetchRecovered(): void {
    for (const entry of this.#entries) {
      const { key, onFetchRecovered } = entry.registration;
      const current = this.#read(entry);
      // A local override has no part in a recovery: its handler could not tell it from a remote value.
      if (current && !current.localOverride) {
        this.#guard(key, () => onFetchRecovered?.(current.value));
      }
    }
  }

  resetFeatureGateStates(reason: GateResetReason): void {
    for (const { registration } of this.#entries) {
      this.#guard(registration.key, () => registration.onReset?.(reason));
    }
  }

  #deliver(entry: Entry): void {
    const scope = this.#opened?.scope;
    const current = this.#read(entry);
    if (!scope || !current) return;
    const text = canonicalJson(current);
    if (text === entry.delivered) return;
    entry.delivered = text;
    const { key, onChange } = entry.registration;
    const { localOverride, value } = current;
    this.#guard(key, () =>
      onChange(value, { isCurrent: scope.isCurrent, orgId: scope.orgId, localOverride }),
    );
  }

  #read(entry: Entry): { value: unknown; localOverride: boolean } | undefined {
    const source = this.#source;
    if (!source || !this.#opened?.scope?.isCurrent()) return undefined;
    const { namespace, key, defaults = null, ...options } = entry.registration;
    const local = options.remoteOnly ? undefined : this.#readLocalOverride?.(namespace, key);
    if (local !== undefined) return { value: local, localOverride: true };
    if (options.requireConfirmedInitialResponse && !source.isConfirmed(namespace)) return undefined;
    const value = source.getValue(namespace, key);
    entry.hadValue ||= value !== undefined;
    if (value !== undefined) return { value, localOverride: false };
    // Only the service can say that a key without a default does not exist.
    if (entry.registration.defaults === undefined && !source.isConfirmed(namespace))
      return undefined;
    const isDeleted = entry.hadValue && options.dispatchDeletedAsNull;
    return { value: isDeleted ? null : defaults, localOverride: false };
  }

  /** Keeps the failure of one gate from affecting the others. */
  #guard(key: string, callback: () => unknown): void {
    const report = (error: unknown): void => log.warn('Failed to update a gate', { key, error });
    try {
      Promise.resolve(callback()).catch(report);
    } catch (error) {
      report(error);
    }
  }
}

let registry: GateRegistry | undefined;

export function getGateRegistry(): GateRegistry {
  return (registry ??= new GateRegistry());
}

/** Calls `feature` for the current scope and for each later one. */
export function addGateFeature(feature: GateFeature): Dispose {
  return getGateRegistry().addFeature(feature);
}

export function setLocalGateOverrideSource(source: LocalOverrideSource): Dispose {
  getGateRegistry().setLocalOverrideSource(source);
  return () => getGateRegistry().setLocalOverrideSource(undefined);
}

export function registerConfigNamespace(registration: GateRegistration): void {
  getGateRegistry().register(registration);
}

export function registerFeatureGate(
  registration: Omit<GateRegistration, 'namespace'> & { namespace?: string },
): void {
  const { namespace = featureGateNamespace } = registration;
  registerConfigNamespace({ ...registration, namespace });
}
