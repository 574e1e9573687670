import { isDeepStrictEqual } from 'node:util';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { FeatureScope } from './feature-scope.ts';
import { addGateFeature, type GateRegistration, registerFeatureGate } from './gate-registry.ts';
import type { ValueRule } from './value-rules.ts';

const log = createCategoryLogger('FeatureGates');

interface GateDefinition<State> extends Partial<
  Pick<
    GateRegistration,
    'namespace' | 'dispatchDeletedAsNull' | 'requireConfirmedInitialResponse' | 'remoteOnly'
  >
> {
  key: string;
  /** The state until the service has answered, while it holds no value, and after signing out. */
  defaultValue: State;
  /** Replaces `defaultValue` once the service has confirmed that it holds no value. */
  whenAbsent?: State;
  rule: ValueRule<State>;
  /** Falls back to the default while the service is unreachable, instead of keeping the last value. */
  resetOnFetchError?: boolean;
  /** Also ties the state to the confirmed identity that the scope had at registration. */
  requireTrustedIdentity?: boolean;
  /** Logged with each change. */
  changeMessage?: string;
  /** Logged if a listener throws. */
  listenerFailureMessage?: string;
}

/** Holds the state of one remote switch for the signed-in identity. */
export class Gate<State> {
  readonly #definition: GateDefinition<State>;
  readonly #changes: Emitter<State>;
  #state: State;
  #registration: { isCurrent: () => boolean } | undefined;

  constructor(definition: GateDefinition<State>) {
    const { key, listenerFailureMessage = 'Failed to notify a gate listener' } = definition;
    this.#definition = definition;
    this.#state = definition.defaultValue;
    this.#changes = new Emitter((error) => log.warn(listenerFailureMessage, { key, error }));
  }

  /** Returns the current state. The value of an identity that has ended is never returned. */
  readonly get = (): State =>
    this.#registration?.isCurrent() ? this.#state : this.#definition.defaultValue;

  readonly onChange = (listener: (state: State) => void) => this.#changes.on(listener);

  /** Binds the gate to `scope`. Values meant for an earlier registration are ignored from now on. */
  readonly register = (scope: FeatureScope | undefined): void => {
    const { key, namespace, remoteOnly, defaultValue, rule, ...options } = this.#definition;
    const registration = { isCurrent: this.#createCurrencyTest(scope) };
    this.#registration = registration;
    this.#set(defaultValue);

    const apply = (state: State | undefined): void => {
      const isLive = this.#registration === registration && registration.isCurrent();
      if (isLive && state !== undefined) this.#set(state);
    };
    const { whenAbsent = defaultValue } = options;
    const accept = (value: unknown): void => apply(value === null ? whenAbsent : rule(value));
    registerFeatureGate({
      key,
      namespace,
      remoteOnly,
      dispatchDeletedAsNull: options.dispatchDeletedAsNull ?? true,
      requireConfirmedInitialResponse: options.requireConfirmedInitialResponse ?? true,
      onChange: accept,
      onFetchRecovered: accept,
      onFetchError: options.resetOnFetchError ? () => apply(defaultValue) : undefined,
      onReset: () => {
        if (this.#registration !== registration) return;
        this.#registration = undefined;
        this.#set(defaultValue);
      },
    });
  };

  #createCurrencyTest(scope: FeatureScope | undefined): () => boolean {
    if (!scope) return () => false;
    if (!this.#definition.requireTrustedIdentity) return scope.isCurrent;
    const trusted = scope.captureTrustedIdentity?.();
    return () => scope.isCurrent() && trusted?.isCurrent() === true;
  }

  #set(state: State): void {
    if (isDeepStrictEqual(state, this.#state)) return;
    this.#state = state;
    const { changeMessage } = this.#definition;
    if (changeMessage) {
      log.info(changeMessage, typeof state === 'boolean' ? { enabled: state } : state);
    }
    this.#changes.emit(state);
  }
}

/** Declares a gate. It follows the signed-in identity from then on, without further wiring. */
export function defineGate<State>(definition: GateDefinition<State>): Gate<State> {
  const gate = new Gate(definition);
  addGateFeature(gate.register);
  return gate;
}
