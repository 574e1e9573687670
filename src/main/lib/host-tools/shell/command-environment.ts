type Environment = Record<string, string>;

const MODEL_SAFETY_ENV_KEY = 'DOVRI_MODEL_SAFETY_TAG';
const SHELL_RESERVED_ENV_NAME = '__nk_variable';

/** Command hooks observe an execution through these. */
const executionHookKeys = ['NUVIKWORK_EXECUTION_HOOK_URL', 'NUVIKWORK_EXECUTION_HOOK_TOKEN'];
/** These tell command-line tools for which model and conversation they run, so only the host may set them. */
export const attributionVariables = ['DOVRI_MODEL', 'DOVRI_SESSION_ID', MODEL_SAFETY_ENV_KEY];
const reservedKeys = new Set(
  ['DOVRI_PAT', 'NUVIKWORK_RUN_AS_SCRIPT', ...attributionVariables].map((key) => key.toLowerCase()),
);

/** Lists the variables with which the host talks to its own helpers. Neither commands nor engines inherit them. */
export const HOST_PRIVATE_VARIABLES = {
  reservedEnvPrefixes: ['NK_OHOS_TOOLS_', 'NK_DISCOVERED_TOOL_'],
  reservedEnvKeys: [
    'NUVIKWORK_PRIVATE_ACP_CAPABILITY',
    'NUVIKWORK_INVOCATION_MCP_TARGETS',
    'NUVIKWORK_MODEL_PROXY_TARGET',
    'NUVIKWORK_CLI_SHELL_CONFIG_DIR',
    'NUVIKWORK_CLI_SHELL_COMMAND',
  ],
};

interface HostRuntimeContext {
  reservedEnvKeys: readonly string[];
  reservedEnvPrefixes: readonly string[];
  protectedEnv: Readonly<Environment>;
  /** Throws if the runtime that made this context has ended. */
  assertCurrent: () => void;
}

/** Returns a command's environment. Overrides that a caller may not make are dropped. */
export function prepareCommandExecutionEnvironment(
  base: Readonly<Environment>,
  overrides: Readonly<Environment> = {},
): Environment {
  const { reservedEnvKeys, reservedEnvPrefixes } = HOST_PRIVATE_VARIABLES;
  const isOfHost = matchesNames([...executionHookKeys, ...reservedEnvKeys], reservedEnvPrefixes);
  const prepared = without(
    { ...base, ...overrides },
    (name) =>
      isOfHost(name) || name.startsWith('BASH_FUNC_') || reservedKeys.has(name.toLowerCase()),
  );
  for (const key of attributionVariables) {
    const value = base[key];
    if (value && (key !== MODEL_SAFETY_ENV_KEY || value === 'enterprise-safety'))
      prepared[key] = value;
  }
  for (const key of executionHookKeys) {
    if (base[key] !== undefined) prepared[key] = base[key];
  }
  // The HarmonyOS tool bridge has put its own start-up script in place of the user's.
  if (base.NK_OHOS_TOOLS_PROTOCOL_VERSION !== undefined) {
    const original = base.NK_OHOS_TOOLS_ORIGINAL_BASH_ENV;
    if (original) prepared.BASH_ENV = original;
    else delete prepared.BASH_ENV;
  }
  return prepared;
}

/** Returns a line for bash and zsh that unsets the variables in any letter case. Throws for an invalid name. */
export function buildCaseInsensitiveShellUnset(names: readonly string[]): string {
  if (names.length === 0) return ':';
  if (!names.every((name) => /^[A-Za-z_]\w*$/.test(name))) throw new Error('Invalid variable name');
  const variable = SHELL_RESERVED_ENV_NAME;
  const patterns = names.map((name) =>
    name.replaceAll(/[a-z]/gi, (letter) => `[${letter.toUpperCase()}${letter.toLowerCase()}]`),
  );
  const loopOver = (list: string): string =>
    `for ${variable} in ${list}; do case "$${variable}" in ${patterns.join('|')}) unset "$${variable}";; esac; done`;
  return [
    `unset ${names.join(' ')}`,
    'if builtin compgen -A builtin compgen >/dev/null 2>&1',
    `then ${loopOver('$(builtin compgen -e)')}`,
    // Bash must never parse this expansion of zsh.
    `else builtin eval '${loopOver('${(k)parameters}')}'`,
    'fi',
    `unset ${variable}`,
  ].join('; ');
}

/** Returns the environment to launch an engine with. Throws if the context is stale. */
export function applyHostRuntimeContext(
  environment: Environment,
  context?: HostRuntimeContext,
): Environment {
  if (!context) return environment;
  const { reservedEnvKeys, reservedEnvPrefixes, protectedEnv, assertCurrent } = context;
  assertCurrent();
  const isOfHost = matchesNames(
    [...reservedEnvKeys, ...Object.keys(protectedEnv)],
    reservedEnvPrefixes,
  );
  return { ...without(environment, isOfHost), ...protectedEnv };
}

function matchesNames(names: readonly string[], prefixes: readonly string[]) {
  return (name: string): boolean =>
    names.some((known) => known.toUpperCase() === name.toUpperCase()) ||
    prefixes.some((prefix) => name.toUpperCase().startsWith(prefix.toUpperCase()));
}

function without(environment: Environment, matches: (name: string) => boolean): Environment {
  return Object.fromEntries(Object.entries(environment).filter(([name]) => !matches(name)));
}
