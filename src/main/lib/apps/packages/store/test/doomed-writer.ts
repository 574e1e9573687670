// Changes a package store, and kills itself at the given point of the change.
import { silentLogger } from '#shared/logger.ts';
import { AppPackageManager } from '../package-manager.ts';

const [, , rootDir = '', dataRoot = '', point = '', archive = '', appId = ''] = process.argv;

const manager = new AppPackageManager({
  rootDir,
  dataRoot,
  logger: silentLogger,
  injectFault: (reached) => {
    if (reached === point) process.kill(process.pid, 'SIGKILL');
  },
});
if (point.startsWith('install')) await manager.install(archive);
else if (point.startsWith('collect')) await manager.collectGarbage();
else await manager.uninstall(appId, { removeData: true });
