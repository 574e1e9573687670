/** The profile's HTTP hooks, by event name. */
export type HookConfiguration = Readonly<
  Record<string, readonly { hooks: readonly ProfileHook[] }[] | undefined>
>;

interface ProfileHook {
  headers?: Readonly<Record<string, string>>;
  /** In seconds. */
  timeout?: number;
}

type HookEnvironment = Readonly<Record<string, string | undefined>>;

/** Translates the profile's hooks for one engine. */
export interface EngineHookAdapter<Configuration, Options, Registrations> {
  getRequiredHookEvents(configuration: Configuration): readonly string[];
  createInitializationSignature(configuration: Configuration): string;
  createEngineRegistrations(
    configuration: Configuration,
    environment: HookEnvironment,
    options: Options,
  ): Registrations;
}

export interface EngineProfileHookRuntime<Registrations> {
  required: readonly string[];
  registrations: Registrations;
  signature: string;
  /** Turn hooks can be attached to a running session, so a change of only those needs no restart. */
  signatureWithoutTurnHooks: string;
  lifecycle?: { events: string[]; timeoutMs: number };
}

const lifecycleEventNames: Partial<Record<string, string>> = {
  SessionStart: 'session-start',
  SessionEnd: 'session-end',
  PreCompact: 'pre-compact',
  PostCompact: 'post-compact',
};
const turnHookEvents = new Set(['UserPromptSubmit', 'Stop']);
const variableReference = /\$\{([A-Z_][A-Z\d_]*)\}|\$([A-Z_][A-Z\d_]*)/g;
const defaultHookTimeoutSeconds = 600;
const lifecycleMarginMs = 1000;

export function createEngineProfileHookRuntime<
  Configuration extends HookConfiguration,
  Options,
  Registrations,
>(
  hookAdapter: EngineHookAdapter<Configuration, Options, Registrations>,
  configuration: Configuration,
  environment: HookEnvironment | undefined,
  options: Options,
): EngineProfileHookRuntime<Registrations> {
  const required = hookAdapter.getRequiredHookEvents(configuration);
  const hooksByEvent = required.map((event) =>
    (configuration[event] ?? []).flatMap(({ hooks }) => hooks),
  );
  const referenced = pickReferencedVariables(hooksByEvent.flat(), environment ?? process.env);
  const events = required.flatMap((event) => lifecycleEventNames[event] ?? []);
  const timeoutMs = Math.max(0, ...hooksByEvent.map(sumTimeouts)) * 1000 + lifecycleMarginMs;

  const signature = hookAdapter.createInitializationSignature(configuration);
  const entries = Object.entries(configuration);
  const lasting = entries.filter(([event]) => !turnHookEvents.has(event));
  return {
    required,
    registrations: hookAdapter.createEngineRegistrations(configuration, referenced, options),
    signature,
    signatureWithoutTurnHooks:
      lasting.length === entries.length
        ? signature
        : hookAdapter.createInitializationSignature(Object.fromEntries(lasting) as Configuration),
    ...(events.length > 0 && { lifecycle: { events, timeoutMs } }),
  };
}

/** The engine gets only the variables that the headers name, because the others may be secrets. */
function pickReferencedVariables(
  hooks: ProfileHook[],
  environment: HookEnvironment,
): HookEnvironment {
  const names = hooks
    .flatMap(({ headers = {} }) => Object.values(headers))
    .flatMap((value) => [...value.matchAll(variableReference)])
    .map(([, braced, bare = '']) => braced ?? bare);
  return Object.fromEntries(names.map((name) => [name, environment[name]]));
}

function sumTimeouts(hooks: ProfileHook[]): number {
  return hooks.reduce((sum, { timeout = defaultHookTimeoutSeconds }) => sum + timeout, 0);
}
