// Every test: main process, pages and the whole application in a real browser.
import { spawnSync } from 'node:child_process';
import path from 'node:path';
import { build, findBrowser, installPackages, root } from './setup.mjs';

installPackages();
const browser = findBrowser();
if (!browser) process.exit(1);
build();
const vitest = path.join(root, 'node_modules/vitest/vitest.mjs');
const result = spawnSync(process.execPath, [vitest, 'run', ...process.argv.slice(2)], {
  cwd: root,
  stdio: 'inherit',
  env: { ...process.env, CHROMIUM: browser },
});
process.exit(result.status ?? 1);
