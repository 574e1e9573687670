import path from 'node:path';
import { getDeviceDataPath } from '#main/lib/data/paths/path-manager.ts';
import { findNpm } from '#main/lib/host-tools/runtimes/find-npm.ts';
import { getHostRuntimes } from '#main/lib/host-tools/runtimes/host-runtimes.ts';
import { withHostRuntimePaths } from '#main/lib/host-tools/runtimes/runtime-path.ts';
import { buildShellEnvironment } from '#main/lib/host-tools/shell/shell-environment.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { withProxyEnvironment } from '#main/lib/network/proxy/proxy-environment.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { WhatsAppAddOn } from './whatsapp-add-on.ts';

let addOn: WhatsAppAddOn | undefined;

/** Returns the add-on of this computer. All its users share the program, and none of their data is in it. */
export function getWhatsAppAddOn(): WhatsAppAddOn {
  addOn ??= new WhatsAppAddOn({
    manifestDirectory: path.join(applicationDirectory(), 'resources/add-ons/whatsapp'),
    directory: getDeviceDataPath('add-ons', 'whatsapp'),
    async prepareEnvironment() {
      const environment = buildShellEnvironment();
      const runtimes = await getHostRuntimes().prepareHostRuntimes(environment.PATH ?? '');
      return withProxyEnvironment(withHostRuntimePaths(environment, runtimes));
    },
    findNpm: (environment) => findNpm({ environment }),
    runProgram,
    log: createCategoryLogger('Channel:whatsapp'),
  });
  return addOn;
}
