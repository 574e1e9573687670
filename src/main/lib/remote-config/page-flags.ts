import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { defaultFeatureFlags, type FeatureFlag, type FeatureFlags } from '#shared/feature-flags.ts';

/** A value that can change, such as a gate. `onChange` may also fire when the value is the same. */
export interface FlagSource<Value> {
  get: () => Value;
  onChange: (listener: () => void) => Dispose;
}

const readers = new Map<string, () => unknown>();
const changes = new Emitter<Partial<FeatureFlags>>();

/** Calls the listener with each flag that changes. */
export const onFeatureFlagsChanged = changes.on;

/** Makes a flag of the pages follow `source` until disposed. */
export function exposeFeatureFlag<Name extends keyof FeatureFlags>(
  flag: Name,
  source: FlagSource<FeatureFlags[Name]>,
): Dispose;
export function exposeFeatureFlag<Value>(
  flag: FeatureFlag<Value>,
  source: FlagSource<Value>,
): Dispose;
export function exposeFeatureFlag(
  flag: keyof FeatureFlags | FeatureFlag<unknown>,
  source: FlagSource<unknown>,
): Dispose {
  const { name, defaultValue } =
    typeof flag === 'string' ? { name: flag, defaultValue: defaultFeatureFlags[flag] } : flag;
  let published: unknown = defaultValue;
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
