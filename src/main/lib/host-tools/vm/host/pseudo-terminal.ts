import { existsSync } from 'node:fs';
import { chmod, stat } from 'node:fs/promises';
import { createRequire } from 'node:module';
import path from 'node:path';

export interface TerminalChild {
  onData(listener: (text: string) => void): unknown;
  onExit(listener: () => void): unknown;
  kill(): void;
}

export type SpawnInTerminal = (file: string, args: string[], cwd: string) => Promise<TerminalChild>;

interface TerminalLibrary {
  spawn(file: string, args: string[], options: { cwd: string }): TerminalChild;
}

interface HelperOptions {
  platform: NodeJS.Platform;
  arch: string;
  packageDir: string;
  repair?: boolean;
}

/** Starts a program under a pseudo-terminal. The native library is optional, because only macOS needs it. */
export const spawnInTerminal: SpawnInTerminal = async (file, args, cwd) => {
  const load = createRequire(import.meta.url);
  const packageDir = path.dirname(load.resolve('node-pty/package.json'));
  const { platform, arch } = process;
  await ensurePtySpawnHelpersExecutable({ platform, arch, packageDir });
  return (load(packageDir) as TerminalLibrary).spawn(file, args, { cwd });
};

/** Restores the execute bits of the library's helper program, which packaging can lose. */
export async function ensurePtySpawnHelpersExecutable(
  options: HelperOptions,
): Promise<{ path: string; mode: number; repaired: boolean }[]> {
  const { platform, arch, packageDir, repair = true } = options;
  if (platform !== 'darwin') return [];
  const candidates = [`prebuilds/darwin-${arch}`, 'build/Release'].map((directory) =>
    path.join(packageDir, directory, 'spawn-helper'),
  );
  const helpers = candidates.filter((file) => existsSync(file));
  if (helpers.length === 0) {
    throw new Error(`No spawn-helper for ${arch}. Checked: ${candidates.join(', ')}`);
  }
  return Promise.all(
    helpers.map(async (file) => {
      const mode = (await stat(file)).mode & 0o777;
      if (mode & 0o111) return { path: file, mode, repaired: false };
      if (!repair) {
        const message = `${file} is not executable (mode ${mode.toString(8)})`;
        throw Object.assign(new Error(message), { code: 'EACCES' });
      }
      await chmod(file, 0o755);
      return { path: file, mode: 0o755, repaired: true };
    }),
  );
}
