import path from 'node:path';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';

type Environment = Record<string, string>;

interface Options {
  /** Adds what the managed package manager needs. */
  prepareNpmShell?: (request: { command: string; env: Environment }) => Promise<Environment>;
  /** True on the older versions of HarmonyOS, where the programs' shims have a folder of their own. */
  isHarmonyLegacyShimLayout?: () => boolean;
}

const systemPrograms = '/data/app/bin';

/** Returns the environment of a shell on HarmonyOS, with the application's own programs first on `PATH`. */
export async function prepareOhosShellExecutionEnvironment(
  cwd: string,
  environment: Readonly<Environment>,
  { prepareNpmShell, isHarmonyLegacyShimLayout = () => false }: Options = {},
): Promise<Environment> {
  const copy = { ...environment };
  const env = (await prepareNpmShell?.({ command: '', env: copy })) ?? copy;
  const own = getDevizovevPath('bin');
  const shims = isHarmonyLegacyShimLayout() ? [path.posix.join(own, 'ext')] : [];
  const PATH = [own, ...shims, systemPrograms, env.PATH].filter(Boolean).join(':');
  return { ...env, PATH, TMPDIR: getDevizovevPath('tmp'), PWD: cwd };
}
