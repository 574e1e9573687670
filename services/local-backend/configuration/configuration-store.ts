import { createHash } from 'node:crypto';
import { unwatchFile, watchFile } from 'node:fs';
import path from 'node:path';
import * as z from 'zod';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { canonicalJson } from '#shared/json.ts';
import { StateFile } from '../core/state-file.ts';
import type { Identity } from '../sign-in/identities.ts';
import { defaultValues } from './default-values.ts';

/** Maps a namespace and a key to a value. The state file has the same shape and can be edited by hand. */
const valuesSchema = z.record(z.string(), z.record(z.string(), z.unknown()));

export type ConfiguredValues = z.infer<typeof valuesSchema>;

const versionSchema = z.object({ digest: z.string(), version: z.number() });

/** Names what changed. It is empty if the state file was edited. */
type Change = { namespace?: string; key?: string };

/**
 * Holds every configured value. The namespace "name@id" applies only to the user or organisation with that id,
 * and wins over "name", which wins over the defaults.
 */
export class ConfigurationStore {
  readonly #file: string;
  readonly #values: StateFile<z.infer<typeof valuesSchema>>;
  readonly #version: StateFile<z.infer<typeof versionSchema>>;
  readonly #changed = new Emitter<Change>();
  readonly #defaults: ConfiguredValues;

  /** `values` of another service are laid over the defaults. */
  constructor(folder: string, values: ConfiguredValues = {}) {
    this.#defaults = { ...defaultValues };
    for (const [namespace, added] of Object.entries(values)) {
      this.#defaults[namespace] = { ...defaultValues[namespace], ...added };
    }
    this.#file = path.join(folder, 'configuration.json');
    this.#values = new StateFile({ file: this.#file, schema: valuesSchema, initial: () => ({}) });
    this.#version = new StateFile({
      file: path.join(folder, 'configuration-version.json'),
      schema: versionSchema,
      initial: () => ({ digest: '', version: 0 }),
    });
  }

  /** Returns the values that apply to an identity. A key that is set to null is left out. */
  read(namespace: string, identity?: Identity): Record<string, unknown> {
    const stored = this.#values.read();
    const owners = [identity?.organization?.id, identity?.userId].filter(Boolean);
    const layers = [namespace, ...owners.map((id) => `${namespace}@${id}`)];
    const entries = [this.#defaults[namespace], ...layers.map((name) => stored[name])].flatMap(
      (layer) => Object.entries(layer ?? {}),
    );
    return Object.fromEntries([...new Map(entries)].filter(([, value]) => value !== null));
  }

  /** Sets a value. Omitting the value restores the default. */
  set(namespace: string, key: string, value?: unknown): void {
    this.#values.update((values) => ({
      ...values,
      [namespace]: { ...values[namespace], [key]: value },
    }));
    this.#changed.emit({ namespace, key });
  }

  restoreDefaults(): void {
    this.#values.update(() => ({}));
    this.#changed.emit({});
  }

  /** Returns a number that increases with every change, whether by `set`, by hand or by new defaults. */
  get version(): number {
    const content = canonicalJson([this.#defaults, this.#values.read()]);
    const digest = createHash('sha256').update(content).digest('hex');
    const known = this.#version.read();
    if (known.digest === digest) return known.version;
    // Clients reject a lower version, so it must keep growing even if the state folder was deleted.
    const version = Math.max(known.version + 1, Date.now());
    return this.#version.update(() => ({ digest, version })).version;
  }

  onChange(listener: (change: Change) => void): Dispose {
    const onEdit = (): void => listener({});
    watchFile(this.#file, { interval: 5000, persistent: false }, onEdit);
    const unsubscribe = this.#changed.on(listener);
    return () => {
      unsubscribe();
      unwatchFile(this.#file, onEdit);
    };
  }
}
