import type { OrganizationEnvironmentSnapshot } from '#main/auth/account-records/environment-variables.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { Environment } from './variables.ts';

interface VariableIdentity {
  id?: string;
  name?: string;
  orgId?: string | null;
  orgName?: string | null;
}

/** The organisation's variables as the account service last fetched them. */
export interface OrganizationVariablesState {
  status: string;
  orgId?: string | null;
  fetchedAt?: number;
  snapshot?: OrganizationEnvironmentSnapshot | null;
}

interface Deps {
  getOrgId: () => string | null | undefined;
  getUser: () => VariableIdentity | undefined;
  getState: () => OrganizationVariablesState;
  refresh: (reason: 'runtime-env-stale') => Promise<unknown>;
  now: () => number;
  log: CategoryLogger;
}

interface InjectionEntry {
  name: string;
  value: string;
  source: 'system' | 'custom';
}

const staleAfterMs = 10 * 60_000;
const ssoTokenKey = 'NUVIKWORK_SSO_TOKEN';
const clientKeys = new Set(['NUVIKWORK_BASE_URL', 'NUVIKWORK_TOKEN']);
/** Maps each system key to the field of the user that stands in for a missing server value. */
const systemKeys = new Map<string, keyof VariableIdentity | undefined>([
  ['NUVIKWORK_USER_ID', 'id'],
  ['NUVIKWORK_USER_NAME', 'name'],
  ['NUVIKWORK_USER_EMAIL', undefined],
  ['NUVIKWORK_DEPARTMENTS', undefined],
  ['NUVIKWORK_ORG_ID', 'orgId'],
  ['NUVIKWORK_ORG_NAME', 'orgName'],
]);
const validName = /^[A-Za-z_]\w{0,127}$/;

/** These names would let a server run code, read traffic or move configuration on this computer. */
const reservedNames = [
  /^(?:LD|DYLD|NODE|NPM_CONFIG|PYTHON|PERL5?|RUBY|BASH|GIT|XDG|SSL|OPENSSL|BUN)(?:_|$)/i,
  /^(?:PYTHON(?:PATH|HOME|STARTUP)|PERL5(?:OPT|LIB)|RUBY(?:OPT|LIB)|_?(?:JAVA|JDK)\w*_OPTIONS|CLASSPATH|GCONV_PATH)$/i,
  /^(?:PATH|PATHEXT|HOME|USERPROFILE|(?:LOCAL)?APPDATA|SHELL|SHELLOPTS|COMSPEC|SYSTEMROOT|ENV|ZDOTDIR|IFS|PS4|PROMPT_COMMAND|TMPDIR|TE?MP)$/i,
  /^(?:EDITOR|VISUAL|(?:MAN)?PAGER|BROWSER|LESS(?:OPEN|CLOSE)|(?:SSH|SUDO)_ASKPASS|VIMINIT|LUA_INIT\w*)$/i,
  /^(?:MAKEFLAGS|GOFLAGS|RUSTC(?:_WORKSPACE)?(?:_WRAPPER)?|DOTNET_STARTUP_HOOKS|(?:MAVEN|GRADLE|SBT)_OPTS)$/i,
  /_(?:PROXY|CA_BUNDLE|CONFIG_DIR)$|^SSLKEYLOGFILE$/i,
  /^(?:DOVRI|DEVIZOVEV|ROZEDEV|VZX|ENGINE|OPENCODE|CODEX)_/i,
  /^NUVIKWORK_(?:BASE_URL|TOKEN|SSO_TOKEN|TLS_\w+)$/i,
];

/** Reads the variables that an administrator has set for the members' programs. It never waits or throws. */
export class OrganizationVariables {
  readonly #deps: Deps;
  readonly #warned = new Set<string>();
  /** Few organisations have variables, so missing ones are not requested with every command. */
  #lastRequestForMissing = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  readOrganizationEnvironmentVariables(enabled: boolean): {
    env: Environment;
    ssoTokenEnabled: boolean;
    rejectedKeys: string[];
  } {
    const snapshot = enabled ? this.#readSnapshot() : undefined;
    if (!snapshot) return { env: {}, ssoTokenEnabled: false, rejectedKeys: [] };
    const { enabledSystemKeys, systemVariableValues, customVariables } = snapshot;
    const system = resolveSystemVariableValues(
      enabledSystemKeys,
      systemVariableValues,
      this.#deps.getUser(),
    );
    const { accepted, rejectedKeys } = buildInjectionEntries(system.values, customVariables);
    this.#warnOnce('Organization variables have no value', system.unresolvedKeys);
    this.#warnOnce('Organization variables are unknown', system.unknownKeys);
    this.#warnOnce('Organization variables were rejected', rejectedKeys);
    const env = Object.fromEntries(accepted.map(({ name, value }) => [name, value]));
    return { env, ssoTokenEnabled: system.ssoTokenEnabled, rejectedKeys };
  }

  #readSnapshot(): OrganizationEnvironmentSnapshot | undefined {
    const { getOrgId, getState, refresh, now } = this.#deps;
    const orgId = getOrgId();
    if (!orgId) return undefined;
    const { status, orgId: owner, fetchedAt = 0, snapshot } = getState();
    const isAvailable = status !== 'unavailable' && owner === orgId;
    const lastRead = isAvailable ? fetchedAt : this.#lastRequestForMissing;
    // After the clock was set back, the last fetch seems to lie in the future.
    if (Math.abs(now() - lastRead) > staleAfterMs) {
      if (!isAvailable) this.#lastRequestForMissing = now();
      // The next call tries again if this refresh fails.
      refresh('runtime-env-stale').catch(() => {});
    }
    return (isAvailable && snapshot) || undefined;
  }

  #warnOnce(message: string, keys: string[]): void {
    if (keys.length === 0 || this.#warned.has(message)) return;
    this.#warned.add(message);
    this.#deps.log.warn(message, { keys });
  }
}

function resolveSystemVariableValues(
  enabledKeys: readonly string[],
  serverValues: ReadonlyMap<string, string>,
  identity: VariableIdentity = {},
) {
  const values = new Map<string, string>();
  const unresolvedKeys: string[] = [];
  const unknownKeys: string[] = [];
  for (const key of enabledKeys) {
    if (clientKeys.has(key) || key === ssoTokenKey) continue;
    const field = systemKeys.get(key);
    const value = serverValues.get(key) || (field && identity[field]);
    if (!systemKeys.has(key)) unknownKeys.push(key);
    else if (value) values.set(key, value);
    else unresolvedKeys.push(key);
  }
  return {
    values,
    ssoTokenEnabled: enabledKeys.includes(ssoTokenKey),
    unresolvedKeys,
    unknownKeys,
  };
}

/** The first of two names that differ only in case wins, because Windows cannot tell them apart. */
function buildInjectionEntries(
  systemValues: ReadonlyMap<string, string>,
  customVariables: readonly { key: string; value: string }[],
): { accepted: InjectionEntry[]; rejectedKeys: string[]; dedupedKeys: string[] } {
  const candidates = [
    ...[...systemValues].map(([name, value]) => ({ name, value, source: 'system' as const })),
    ...customVariables.map(({ key: name, value }) => ({ name, value, source: 'custom' as const })),
  ];
  const accepted = new Map<string, InjectionEntry>();
  const rejectedKeys: string[] = [];
  const dedupedKeys: string[] = [];
  for (const entry of candidates) {
    const { name, value, source } = entry;
    const isUnusable = !validName.test(name) || value.includes('\0');
    if (source === 'system' && clientKeys.has(name)) dedupedKeys.push(name);
    else if (isUnusable || reservedNames.some((pattern) => pattern.test(name)))
      rejectedKeys.push(name);
    else if (accepted.has(name.toUpperCase())) dedupedKeys.push(name);
    else accepted.set(name.toUpperCase(), entry);
  }
  return { accepted: [...accepted.values()], rejectedKeys, dedupedKeys };
}
