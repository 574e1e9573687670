import { Emitter } from '../async/emitter.ts';
import type { Dispose } from '../async/disposable.ts';
import { canonicalJson, isRecord } from '../json.ts';
import { PROFILE_MODE_DEFAULTS, resolveRuntimeModeDefaults } from './default-runtime.ts';
import { deepFreeze, mergeRuntime } from './merge.ts';
import { DEFAULT_SESSION_NAMESPACE } from './mode-entry.ts';
import type { ProfileDefinition } from './profile-types.ts';
import {
  DEFAULT_MODE_ID,
  normalizeRuntimeModes,
  type RuntimeMode,
  type RuntimeModeDirectory,
  selectRuntimeMode,
} from './runtime-modes.ts';
import { type ProfileRuntime, runtimeOverrideSchema } from './runtime-schema.ts';

const noModes: readonly RuntimeMode[] = Object.freeze([]);

/** A mode switch that is computed but not applied, so that the caller can store the choice first. */
export interface PreparedRuntimeMode {
  readonly modeId: string;
  readonly sessionNamespace: string;
  readonly runtime: ProfileRuntime;
  /** Applies the switch. A second call does nothing. */
  readonly commit: () => void;
}

/** The effective runtime as the main process sends it to a page. */
export interface RuntimeSnapshot {
  readonly appModeId: string;
  readonly runtime: ProfileRuntime;
}

/**
 * Holds the effective settings: those of the active mode with the account's remote override merged over them.
 * The result is frozen and only ever replaced as a whole, so readers may keep it.
 */
export class ProfileState {
  #definition: ProfileDefinition | undefined;
  #directory: RuntimeModeDirectory | undefined;
  #modeId: string | undefined;
  #override: ProfileRuntime | undefined;
  #runtime: ProfileRuntime | undefined;
  #generation = 0;
  readonly #changed = new Emitter<number>();

  /** Loads the profile. Call it before any other method; later calls are ignored. */
  bootstrap(definition: ProfileDefinition, storedModeId: string | null = null): void {
    if (this.#definition) return;
    const directory = normalizeRuntimeModes(
      definition.runtime,
      resolveRuntimeModeDefaults(definition),
      PROFILE_MODE_DEFAULTS[definition.id],
    );
    const mode = selectRuntimeMode(directory, storedModeId);
    this.#definition = definition;
    this.#directory = directory;
    this.#modeId = mode.id;
    this.#runtime = mode.runtime;
  }

  get isReady(): boolean {
    return this.#definition !== undefined;
  }

  /** The packaged definition, or undefined before bootstrap. */
  get packaged(): ProfileDefinition | undefined {
    return this.#definition;
  }

  /** The effective settings, or undefined before bootstrap. */
  get effective(): ProfileRuntime | undefined {
    return this.#runtime;
  }

  /** The packaged settings of the active mode, which a remote override may narrow but never widen. */
  get baseline(): ProfileRuntime | undefined {
    return this.#activeMode?.runtime;
  }

  get runtimeModes(): readonly RuntimeMode[] {
    return this.#directory?.modes ?? noModes;
  }

  get appModeId(): string {
    return this.#modeId ?? DEFAULT_MODE_ID;
  }

  get defaultModeId(): string {
    return this.#directory?.defaultModeId ?? DEFAULT_MODE_ID;
  }

  get sessionNamespace(): string {
    return this.#activeMode?.sessionNamespace ?? DEFAULT_SESSION_NAMESPACE;
  }

  /** Returns the mode that owns a session namespace. It need not be the active mode. */
  resolveModeByNamespace(namespace: string): RuntimeMode | undefined {
    return this.runtimeModes.find((mode) => mode.sessionNamespace === namespace);
  }

  currentRuntime(): ProfileRuntime {
    return this.#runtime ?? notReady();
  }

  /** Increases with every change. Work that must not mix two configurations compares it before it commits. */
  get runtimeGeneration(): number {
    return this.#generation;
  }

  readonly onRuntimeChange = (listener: (generation: number) => void): Dispose =>
    this.#changed.on(listener);

  /** Computes a mode's runtime without switching to it. Pass `null` to leave out the account's override. */
  prepareRuntimeMode(
    targetId: string,
    override: ProfileRuntime | null | undefined = this.#override,
  ): PreparedRuntimeMode | undefined {
    const target = this.runtimeModes.find(({ id }) => id === targetId);
    if (!target) return undefined;
    const filtered = withoutLockedValues(target.runtime, override ?? undefined);
    const runtime = deepFreeze(mergeRuntime(target.runtime, filtered));
    let committed = false;
    const commit = (): void => {
      if (committed) return;
      committed = true;
      this.#modeId = target.id;
      this.#override = filtered;
      this.#replace(runtime);
    };
    return { modeId: target.id, sessionNamespace: target.sessionNamespace, runtime, commit };
  }

  selectRuntimeMode(targetId: string): boolean {
    const prepared = this.prepareRuntimeMode(targetId);
    prepared?.commit();
    return prepared !== undefined;
  }

  /** Applies the account's remote override. Throws and changes nothing if any part of it is invalid. */
  applyRemoteOverride(raw: unknown): void {
    const override = runtimeOverrideSchema.parse(raw);
    const baseline = this.baseline ?? notReady();
    this.#override = withoutLockedValues(baseline, override);
    this.#replaceIfDifferent(deepFreeze(mergeRuntime(baseline, this.#override)));
  }

  /** Restores the packaged settings, for example after a sign-out. */
  resetRuntimeOverride(): void {
    if (!this.baseline) return;
    this.#override = undefined;
    this.#replaceIfDifferent(this.baseline);
  }

  /** Adopts the main process's effective runtime in a page. */
  applyRuntimeSnapshot({ appModeId, runtime }: RuntimeSnapshot): void {
    if (!this.#definition) return;
    this.#modeId = appModeId;
    this.#replace(deepFreeze(runtime));
  }

  /** Returns the value at a dotted path. It is meant for extension points; other code uses the accessors. */
  runtimeValueAt(path: string): unknown {
    return path
      .split('.')
      .reduce<unknown>(
        (value, key) =>
          isRecord(value) || Array.isArray(value)
            ? (value as Record<string, unknown>)[key]
            : undefined,
        this.#runtime,
      );
  }

  get #activeMode(): RuntimeMode | undefined {
    return this.#directory && selectRuntimeMode(this.#directory, this.#modeId ?? null);
  }

  #replaceIfDifferent(runtime: ProfileRuntime): void {
    if (canonicalJson(this.#runtime) !== canonicalJson(runtime)) this.#replace(runtime);
  }

  #replace(runtime: ProfileRuntime): void {
    this.#runtime = runtime;
    this.#generation += 1;
    this.#changed.emit(this.#generation);
  }
}

function notReady(): never {
  throw new Error('AppProfile 未 bootstrap');
}

/** Removes from an override the values that the package locks, and the locks themselves. */
function withoutLockedValues(
  baseline: ProfileRuntime,
  override: ProfileRuntime | undefined,
): ProfileRuntime | undefined {
  let { homepage, agent } = override ?? {};
  if (homepage && baseline.homepage?.policy?.welcomeTextLocked === true) {
    const { text: _text, policy, ...rest } = homepage;
    homepage = { ...rest, policy: without(policy, 'welcomeTextLocked') };
  }
  // A server may hide error details that the package shows, but may not show those that it hides.
  if (agent && baseline.agent?.policy?.apiErrorDetailsEnabled === false) {
    agent = { ...agent, policy: without(agent.policy, 'apiErrorDetailsEnabled') };
  }
  return override && { ...override, homepage, agent };
}

function without<Policy extends object>(
  policy: Policy | undefined,
  key: keyof Policy,
): Policy | undefined {
  return policy && { ...policy, [key]: undefined };
}
