// Installs and builds what is missing, then runs the application.
import {
  build,
  failIfRunning,
  findProgram,
  howToInstall,
  installPackages,
  installPrograms,
  isUpToDate,
  say,
} from './setup.mjs';

const needsUpdate = !isUpToDate();
if (needsUpdate) {
  await failIfRunning();
  installPackages();
}
// The other systems have a browser, or the user gets one from its maker.
const hasLinuxDesktop = process.env.DISPLAY || process.env.WAYLAND_DISPLAY;
if (hasLinuxDesktop && installPrograms(['chromium']).length > 0) {
  say(`For windows of its own, ${howToInstall(['chromium'])}`);
}
if (needsUpdate && process.platform === 'win32' && !findProgram('git.exe')) {
  say('Install Git from https://git-scm.com as well: the agent needs it for most commands.');
}
if (needsUpdate) build();
await import('./run.mjs');
