import type { ProfileState } from './profile-state.ts';

interface ExtensionPointSpec<Strategy> {
  /** The area and name, such as "memory.promptStrategy". */
  key: string;
  /** The dotted path of the strategy id in the runtime section. */
  configPath: string;
  strategies: Readonly<Record<string, Strategy>>;
  /** Applies when the profile names no strategy, or one that this version does not know. */
  defaultId: string;
  /** Reads an id that is stored outside the runtime section. */
  readConfigValue?: (profile: ProfileState) => string | undefined;
}

function assertSpec({ key, configPath, strategies, defaultId }: ExtensionPointSpec<unknown>): void {
  if (!key) throw new Error('Extension point key must not be empty');
  const name = `Extension point "${key}"`;
  if (!configPath) throw new Error(`${name} configPath must not be empty`);
  if (Object.keys(strategies).length === 0) throw new Error(`${name} strategies must not be empty`);
  if (!Object.hasOwn(strategies, defaultId)) {
    throw new Error(`${name} defaultId "${defaultId}" is not a registered strategy`);
  }
}

/** Lets the profile choose one of several strategies by id. */
export class ExtensionPoint<Strategy> {
  readonly key: string;
  readonly configPath: string;
  readonly defaultId: string;
  readonly #strategies: ReadonlyMap<string, Strategy>;
  readonly #read: () => unknown;

  constructor(spec: ExtensionPointSpec<Strategy>, profile: ProfileState) {
    assertSpec(spec);
    const { key, configPath, strategies, defaultId, readConfigValue } = spec;
    this.#strategies = new Map(Object.entries(strategies));
    this.key = key;
    this.configPath = configPath;
    this.defaultId = defaultId;
    this.#read = () =>
      readConfigValue ? readConfigValue(profile) : profile.runtimeValueAt(configPath);
  }

  get ids(): string[] {
    return [...this.#strategies.keys()];
  }

  /** Checks that an id is registered, for callers that must not fall back to the default. */
  validateConfigValue(id: unknown): { ok: boolean } {
    return { ok: this.#strategies.has(id as string) };
  }

  resolveValue(id: unknown): Strategy {
    return this.#strategies.get(id as string) ?? this.#strategies.get(this.defaultId)!;
  }

  /** Returns the configured strategy. Call it at each use, because the profile can change. */
  resolve(): Strategy {
    return this.resolveValue(this.#read());
  }
}

export function createExtensionPoint<Strategy>(
  spec: ExtensionPointSpec<Strategy>,
  profile: ProfileState,
): ExtensionPoint<Strategy> {
  return new ExtensionPoint(spec, profile);
}
