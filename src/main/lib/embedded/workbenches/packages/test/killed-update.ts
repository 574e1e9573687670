import { rename } from 'node:fs/promises';
import { silentLogger } from '#shared/logger.ts';
import { stagePackage, swapPackage } from '../install/package-swap.ts';

/** Updates a package, and ends without any cleaning up before or after the given rename. */
const [, , installRoot = '', target = '', packageDir = '', killAt = ''] = process.argv;
const [moment, at] = killAt.split(':');
let renames = 0;

const end = (): void => void process.kill(process.pid, 'SIGKILL');

await swapPackage(
  packageDir,
  stagePackage(installRoot, target),
  async () => {
    if (moment === 'activate') end();
  },
  {
    log: silentLogger,
    refresh: async () => {},
    async rename(from, to) {
      renames += 1;
      if (moment === 'before' && renames === Number(at)) end();
      await rename(from, to);
      if (moment === 'after' && renames === Number(at)) end();
    },
  },
);
