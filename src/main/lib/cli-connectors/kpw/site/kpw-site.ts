import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { createTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';

export type KpwSite = 'cn' | 'sg' | 'sg-pre';

interface KpwEndpoints {
  loginOrigin: string;
  mcpOrigin: string;
  terminalOrigin: string;
}

/** How the tool works with the site of the service that this product uses. */
export interface KpwSiteStrategy {
  readonly site: KpwSite;
  /** The application signs the user in to the service itself, and tells the tool the service's addresses. */
  readonly hostOAuth: boolean;
  /** The tool may use a credential of the organisation. */
  readonly managedAuthAllowed: boolean;
  dispatch: <Result>(domestic: () => Result, international: () => Result) => Result;
  /** Throws `KPW_ENDPOINTS_INCOMPLETE` if the product's profile does not name them all. */
  endpoints: () => KpwEndpoints;
}

type Source = 'LoginOrigin' | 'McpOrigin' | 'TerminalOrigin';

function readOrigin(prefix: 'kpw' | 'kpwPre', source: Source): string {
  const origin = AppProfile.bizSource('connectors', `${prefix}${source}`)?.trim() ?? '';
  if (!origin) throw new Error('KPW_ENDPOINTS_INCOMPLETE');
  return origin.replace(/\/$/, '');
}

function international(
  site: Exclude<KpwSite, 'cn'>,
  prefix: 'kpw' | 'kpwPre',
  managedAuthAllowed: boolean,
): KpwSiteStrategy {
  return {
    site,
    hostOAuth: true,
    managedAuthAllowed,
    dispatch: (_domestic, runInternational) => runInternational(),
    endpoints: () => ({
      loginOrigin: readOrigin(prefix, 'LoginOrigin'),
      mcpOrigin: readOrigin(prefix, 'McpOrigin'),
      terminalOrigin: readOrigin(prefix, 'TerminalOrigin'),
    }),
  };
}

const strategies: Readonly<Record<KpwSite, KpwSiteStrategy>> = {
  cn: {
    site: 'cn',
    hostOAuth: false,
    managedAuthAllowed: true,
    dispatch: (domestic) => domestic(),
    endpoints: () => {
      throw new Error('KPW_ENDPOINTS_INCOMPLETE');
    },
  },
  sg: international('sg', 'kpw', true),
  'sg-pre': international('sg-pre', 'kpwPre', false),
};

export const kpwSiteStrategy = {
  /** Returns the strategy of the current site. The organisation's profile may change it at any time. */
  resolve: (): KpwSiteStrategy => strategies[AppProfile.policy.kpwSite()],
};

/** These would lead the tool to another account. */
const accountVariables = new Set([
  'KPW_CONFIG_DIR',
  'KPW_KEYCHAIN_DIR',
  'KPW_TOKEN',
  'KPW_ACCESS_TOKEN',
  'KPW_PROFILE',
  'KPW_CLIENT_ID',
  'KPW_CLIENT_SECRET',
]);

/** Returns the variables that lead the tool to its data. */
export function toKpwDirectoryVariables(directory: string): Record<string, string> {
  return { KPW_CONFIG_DIR: directory, KPW_KEYCHAIN_DIR: path.join(directory, 'keychain') };
}

/**
 * Returns the environment to run the tool with. On an international site, the tool reads the service's addresses from
 * its configuration directory, and gets no account from the environment.
 */
export async function prepareKpwSiteEnvironment(
  env: Readonly<Record<string, string>>,
): Promise<Record<string, string>> {
  const strategy = kpwSiteStrategy.resolve();
  if (!strategy.hostOAuth) return { ...env };
  const directory = env.KPW_CONFIG_DIR;
  if (!directory) throw new Error('KPW site requires an isolated configuration directory');
  const { mcpOrigin, terminalOrigin } = strategy.endpoints();
  await mkdir(directory, { recursive: true, mode: 0o700 });
  await writeIfChanged(path.join(directory, 'mcp_url'), mcpOrigin);
  await writeIfChanged(path.join(directory, 'terminal_url'), terminalOrigin);
  const others = Object.entries(env).filter(([name]) => !accountVariables.has(name.toUpperCase()));
  return { ...Object.fromEntries(others), ...toKpwDirectoryVariables(directory) };
}

async function writeIfChanged(file: string, content: string): Promise<void> {
  const current = await readFile(file, 'utf8').catch(() => undefined);
  if (current !== content) await writeFileAtomic(file, content);
}

/** Prepares an empty configuration for one run on an international site. The caller disposes of it after the run. */
export async function createInternationalKpwExecutionEnvironment(
  env: Readonly<Record<string, string>>,
): Promise<{ env: Record<string, string>; dispose: () => Promise<void> }> {
  const directory = await createTemporaryDirectory('nuvikwork-kpw-auth-');
  const dispose = () => rm(directory, { recursive: true, force: true, maxRetries: 3 });
  try {
    const profiles = JSON.stringify({ version: 2, profiles: [] });
    await writeFile(path.join(directory, 'profiles.json'), profiles, { mode: 0o600, flag: 'wx' });
    const variables = { ...env, ...toKpwDirectoryVariables(directory) };
    return { env: await prepareKpwSiteEnvironment(variables), dispose };
  } catch (error) {
    await dispose();
    throw error;
  }
}
