import { readdir } from 'node:fs/promises';
import path from 'node:path';

interface PackageFileSystem {
  readdirSync: (directory: string) => string[];
  existsSync: (file: string) => boolean;
}

interface PackageManagerPaths {
  /** Loaded into every runtime process before its program. */
  hookScript: string;
  shellEnvironmentScript: string;
  node: string;
  bash: string;
  npmCli: string;
  npxCli: string;
}

/** Returns the executable of the newest installed version of a native package, if there is one. */
export function scanHarmonyHnpBin(
  fs: PackageFileSystem,
  root: string,
  name: string,
): string | undefined {
  const directory = `${root}/${name}.org`;
  try {
    const newest = findNewestVersion(fs.readdirSync(directory), name);
    const executable = `${directory}/${newest}/bin/${name}`;
    return newest && fs.existsSync(executable) ? executable : undefined;
  } catch {
    return undefined;
  }
}

/** Returns the directory of a native package's newest version. Throws if none is installed. */
export async function resolveNewestHnpPackageRoot(root: string, name: string): Promise<string> {
  const directory = path.join(root, `${name}.org`);
  const entries = await readdir(directory, { withFileTypes: true });
  const versions = entries.filter((entry) => entry.isDirectory()).map((entry) => entry.name);
  const newest = findNewestVersion(versions, name);
  if (!newest) throw new Error(`Harmony HNP package not found: ${name}`);
  return path.join(directory, newest);
}

function findNewestVersion(entries: string[], name: string): string | undefined {
  return entries
    .filter((entry) => entry.startsWith(`${name}_`))
    .sort((a, b) => a.localeCompare(b, 'en', { numeric: true }))
    .at(-1);
}

/** Returns a copy of the environment in which the package manager can run on HarmonyOS. */
export function withHarmonyNpmCompatibilityEnv(
  env: NodeJS.ProcessEnv,
  paths: PackageManagerPaths,
  mode = 'legacy',
): NodeJS.ProcessEnv {
  const hook = `--require=${paths.hookScript}`;
  const options = env.NODE_OPTIONS?.trim() ?? '';
  const hasHook = ` ${options} `.includes(` ${hook} `);
  return {
    ...env,
    NODE_OPTIONS: hasHook ? options : `${hook} ${options}`.trim(),
    BASH_ENV: paths.shellEnvironmentScript,
    DEVIZOVEV_HARMONY_NODE_BIN: paths.node,
    DEVIZOVEV_HARMONY_BASH_BIN: paths.bash,
    DEVIZOVEV_HARMONY_NPM_CLI: paths.npmCli,
    DEVIZOVEV_HARMONY_NPX_CLI: paths.npxCli,
    DEVIZOVEV_HARMONY_NPM_MODE: mode,
    npm_config_script_shell: paths.bash,
    NPM_CONFIG_SCRIPT_SHELL: paths.bash,
    npm_config_bin_links: 'true',
    NPM_CONFIG_BIN_LINKS: 'true',
  };
}
