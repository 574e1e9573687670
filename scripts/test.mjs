// Runs every test: the main process, the pages, and the whole application in a real browser.
import { spawnSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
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

// `.ci/run` installs the programs while it unpacks the packages.
const needsOnlyPrograms = process.argv.includes('--programs');
if (!needsOnlyPrograms) installPackages();
installTestPrograms();
const missing = installPrograms(['chromium', 'Xvfb']);
if (missing.length > 0) fail(`To run the tests, ${howToInstall(missing)}`);
// Tests that need one of these say so themselves when it is missing.
const testDesktop = ['dbus-daemon', 'openbox', 'dunst', 'xfce4-panel', 'xdotool', 'wmctrl', 'xev'];
const testSpeech = ['flite', 'sox', 'pocketsphinx_continuous'];
const testServices = ['bwrap', 'socat', 'microsocks', 'soffice', 'zstd', 'wine'];
installPrograms([...testServices, ...testDesktop, ...testSpeech]);
if (needsOnlyPrograms) process.exit(0);
build();
const vitest = path.join(root, 'node_modules/vitest/vitest.mjs');
const runTests = (selection) =>
  spawnSync(process.execPath, [vitest, 'run', ...selection], {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, CHROMIUM: findProgram('chromium') },
  }).status ?? 1;

const isCi = process.argv.includes('--ci');
const status = runTests(process.argv.slice(2).filter((option) => option !== '--ci'));
if (status === 0 || !isCi) process.exit(status);

// A file runs again as a whole, because its journeys build on each other. Many failures aren't chance.
const failedFiles = JSON.parse(readFileSync(path.join(root, 'dist/failed-files.json'), 'utf8'));
if (failedFiles.length === 0 || failedFiles.length > 5) process.exit(status);
const secondStatus = runTests(failedFiles);
if (secondStatus === 0) {
  console.log(
    `\nFlaky: these files failed, and passed when they ran again: ${failedFiles.join(', ')}`,
  );
}
process.exit(secondStatus);
