import { Emitter } from '../async/emitter.ts';
import type { Dispose } from '../async/disposable.ts';
import { canonicalJson, isRecord } from '../json.ts';
import { deepFreeze, mergeRuntime } from './merge.ts';
import { DEFAULT_SESSION_NAMESPACE } from './mode-entry.ts';
import { type ProfileDefinition, SHARED_DEFAULT_RUNTIME } from './profile-definition.ts';
import {
  DEFAULT_MODE_ID,
  normalizeRuntimeModes,
  type RuntimeMode,
  type RuntimeModeDirectory,
  selectRuntimeMode,
} from './runtime-modes.ts';
import { type ProfileRuntime, runtimeOverrideSchema } from './runtime-schema.ts';

const noModes: readonly RuntimeMode[] = Object.freeze([]);

/** A change of mode that is worked out but not yet made, so that the choice can be stored in between. */
export interface PreparedRuntimeMode {
  readonly modeId: string;
  readonly sessionNamespace: string;
  readonly runtime: ProfileRuntime;
  /** Makes the change; a second call does nothing. */
  readonly commit: () => void;
}

/** What the main process hands to a page that takes over its whole runtime. */
export interface RuntimeSnapshot {
  readonly appModeId: string;
  readonly runtime: ProfileRuntime;
}

/**
 * The settings in force in this process: the packaged ones of the active mode with the account's remote
 * override on top. The result is frozen and only ever replaced as a whole, so readers may keep what they got.
 */
export class ProfileState {
  #definition: ProfileDefinition | undefined;
  #directory: RuntimeModeDirectory | undefined;
  #modeId: string | undefined;
  #override: ProfileRuntime | undefined;
  #runtime: ProfileRuntime | undefined;
  #generation = 0;
  readonly #changed = new Emitter<number>();

  /** Comes first in every process. Only the first call counts. */
  bootstrap(definition: ProfileDefinition, storedModeId: string | null = null): void {
    if (this.#definition) return;
    const directory = normalizeRuntimeModes(definition.runtime, SHARED_DEFAULT_RUNTIME);
    const mode = selectRuntimeMode(directory, storedModeId);
    this.#definition = definition;
    this.#directory = directory;
    this.#modeId = mode.id;
    this.#runtime = mode.runtime;
  }

  get isReady(): boolean {
    return this.#definition !== undefined;
  }

  /** The package as it is; undefined before bootstrap. */
  get packaged(): ProfileDefinition | undefined {
    return this.#definition;
  }

  /** The settings in force; undefined before bootstrap, when every reader answers its default. */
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

  /** The mode that a session belongs to, which need not be the active one. */
  resolveModeByNamespace(namespace: string): RuntimeMode | undefined {
    return this.runtimeModes.find((mode) => mode.sessionNamespace === namespace);
  }

  currentRuntime(): ProfileRuntime {
    return this.#runtime ?? notReady();
  }

  /** Grows with every change. Work that must not mix two configurations compares it before it commits. */
  get runtimeGeneration(): number {
    return this.#generation;
  }

  readonly onRuntimeChange = (listener: (generation: number) => void): Dispose =>
    this.#changed.on(listener);

  /** Works out the runtime of a mode without entering it. `null` leaves out the account's override. */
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

  /** Takes what a server sent for the account: all of it, or none and the validation error is thrown. */
  applyRemoteOverride(raw: unknown): void {
    const override = runtimeOverrideSchema.parse(raw);
    const baseline = this.baseline ?? notReady();
    this.#override = withoutLockedValues(baseline, override);
    this.#replaceIfDifferent(deepFreeze(mergeRuntime(baseline, this.#override)));
  }

  /** Back to the packaged settings, when the account goes. */
  resetRuntimeOverride(): void {
    if (!this.baseline) return;
    this.#override = undefined;
    this.#replaceIfDifferent(this.baseline);
  }

  /** For pages: takes over what the main process has worked out. */
  applyRuntimeSnapshot({ appModeId, runtime }: RuntimeSnapshot): void {
    if (!this.#definition) return;
    this.#modeId = appModeId;
    this.#replace(deepFreeze(runtime));
  }

  /** The value at a dotted path. For extension points, whose settings are strategy ids; others use the accessors. */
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

  /** Equal as long as nothing but the given paths has changed. */
  runtimeFingerprintExcluding(paths: readonly string[]): string {
    const isAncestor = (path: string): boolean =>
      paths.some((other) => other.startsWith(`${path}.`));
    const project = (value: unknown, path: string): unknown => {
      if (paths.includes(path)) return undefined;
      const below = (key: string | number): string => (path ? `${path}.${key}` : `${key}`);
      if (Array.isArray(value)) return value.map((item, index) => project(item, below(index)));
      if (!isRecord(value)) return value;
      const entries = Object.entries(value)
        .map(([key, item]) => [key, project(item, below(key))] as const)
        .filter(([, item]) => item !== undefined);
      // A record that held nothing else was not there before the excluded value came.
      return entries.length === 0 && isAncestor(path) ? undefined : Object.fromEntries(entries);
    };
    return canonicalJson(project(this.currentRuntime(), ''));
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

export function notReady(): never {
  throw new Error('AppProfile 未 bootstrap');
}

/** What the package has locked stays as packaged, the locks themselves included. */
function withoutLockedValues(
  baseline: ProfileRuntime,
  override: ProfileRuntime | undefined,
): ProfileRuntime | undefined {
  let { homepage, agent } = override ?? {};
  if (homepage && baseline.homepage?.policy?.welcomeTextLocked === true) {
    const { text: _text, policy, ...rest } = homepage;
    homepage = { ...rest, policy: without(policy, 'welcomeTextLocked') };
  }
  // A server may hide the details of errors that the package shows, but not show what it hides.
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
