// Runs every test: the main process, the pages, and the whole application in a real browser.
import { spawnSync } from 'node:child_process';
import path from 'node:path';
import {
  build,
  fail,
  findProgram,
  howToInstall,
  installPackages,
  installPrograms,
  installTestPrograms,
  root,
} from './setup.mjs';

installPackages();
installTestPrograms();
const missing = installPrograms(['chromium', 'Xvfb']);
if (missing.length > 0) fail(`To run the tests, ${howToInstall(missing)}`);
// Tests that need one of these say so themselves when it is missing.
const testDesktop = ['dbus-daemon', 'openbox', 'dunst', 'xfce4-panel', 'xdotool', 'wmctrl', 'xev'];
installPrograms(['bwrap', 'socat', 'microsocks', 'soffice', ...testDesktop]);
build();
// `.ci/run` does all this while it checks the sources.
if (process.argv.includes('--prepare')) process.exit(0);
const vitest = path.join(root, 'node_modules/vitest/vitest.mjs');
const result = spawnSync(process.execPath, [vitest, 'run', ...process.argv.slice(2)], {
  cwd: root,
  stdio: 'inherit',
  env: { ...process.env, CHROMIUM: findProgram('chromium') },
});
process.exit(result.status ?? 1);
