import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { defaultFeatureFlags, type FeatureFlags } from '#shared/feature-flags.ts';

/** A value that can change, such as a gate. `onChange` may also fire when the value is the same. */
export interface FlagSource<Value> {
  get: () => Value;
  onChange: (listener: () => void) => Dispose;
}

const readers = new Map<keyof FeatureFlags, () => unknown>();
const changes = new Emitter<Partial<FeatureFlags>>();

/** Calls the listener with each flag that changes. */
export const onFeatureFlagsChanged = changes.on;

/** Makes a flag of the pages follow `source` until disposed. */
export function exposeFeatureFlag<Name extends keyof FeatureFlags>(
  name: Name,
  source: FlagSource<FeatureFlags[Name]>,
): Dispose {
  let published = defaultFeatureFlags[name];
  const publish = (): void => {
    const value = source.get();
    if (value === published) return;
    published = value;
    changes.emit({ [name]: value });
  };
  readers.set(name, source.get);
  const unsubscribe = source.onChange(publish);
  publish();
  return () => {
    unsubscribe();
    readers.delete(name);
  };
}

export function getFeatureFlags(): FeatureFlags {
  const current = Array.from(readers, ([name, read]) => [name, read()]);
  return { ...defaultFeatureFlags, ...Object.fromEntries(current) };
}
