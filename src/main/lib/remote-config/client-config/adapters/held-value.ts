import { isDeepStrictEqual } from 'node:util';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import { deepFreeze } from '#shared/profile/merge.ts';
import type { ClientConfigAdapter, Prepared } from '../adapter-registry.ts';
import type { ClientConfig } from '../sources/source-strategy.ts';

const log = createCategoryLogger('ClientConfig');

export interface ConfigValue<Value> {
  /** Returns the frozen value in force, so callers may keep it. */
  get: () => Value;
  onChange: Emitter<Value>['on'];
}

/** Holds a value from the configuration and announces each real change. */
export function holdValue<Value>(
  initial: Value,
  listenerFailureMessage = 'Failed to notify a client config listener',
): ConfigValue<Value> & { set: (value: Value) => void } {
  const changed = new Emitter<Value>((error) =>
    log.warn(listenerFailureMessage, { error: errorMessage(error) }),
  );
  let held = deepFreeze(initial);
  return {
    get: () => held,
    onChange: changed.on,
    set(value) {
      if (isDeepStrictEqual(value, held)) return;
      held = deepFreeze(value);
      changed.emit(held);
    },
  };
}

/** Declares the adapter of one module. A document without the module, or of another kind, gives `empty`. */
export function defineModuleAdapter<Value>(definition: {
  moduleKey: string;
  empty: Value;
  prepare: (module: unknown, config: ClientConfig) => Prepared<Value>;
}): ClientConfigAdapter<Value> & ConfigValue<Value> {
  const { moduleKey, empty, prepare } = definition;
  const { set, ...value } = holdValue(empty);
  return {
    ...value,
    prepare: (config, { payloadKind }) =>
      payloadKind === 'module-config' && config[moduleKey] !== undefined
        ? prepare(config[moduleKey], config)
        : { ok: true, value: empty },
    apply(prepared) {
      set(prepared);
      return true;
    },
    reset: () => set(empty),
  };
}
