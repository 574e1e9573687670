import { spawnSync } from 'node:child_process';
import { cpus, totalmem } from 'node:os';
import path from 'node:path';
import { findBrowser } from '#platform/shell/browser/find.ts';
import { build } from '../scripts/setup.mjs';
import { reportHeader } from './figures.ts';

// Prints all figures in the format of README.md. Each benchmark runs in its own process and can be run alone:
// `node --import tsx bench/store.ts`

const parts = [
  'start',
  'desktop',
  'answers',
  'pages',
  'long-task',
  'streaming-text',
  'voice',
  'model-proxy',
  'engines',
  'engine-turns',
  'prompt-cache',
  'store',
  'sidebar',
  'metadata-sync',
  'viewers',
  'pictures',
  'guests',
  'artifact-space',
  'dashboards',
  'schedules',
  'imports',
  'reference-kits',
  'background-tasks',
  'channels',
  'skills',
  'connectors',
  'command-line-tools',
  'apps',
  'app-views',
  'workbenches',
  'sandbox',
  'secrets',
  'diagnostic-archive',
  'tracing',
  'memory',
  'memory-turns',
];

build();
const browser = spawnSync(findBrowser(process.env) ?? '', ['--version'], { encoding: 'utf8' });
const machine = [
  `${cpus().length} × ${cpus()[0]?.model}`,
  `${Math.round(totalmem() / 2 ** 30)} GB`,
  `Node ${process.version}`,
  browser.stdout.trim().split(' ').slice(0, 2).join(' '),
  new Date().toISOString().slice(0, 10),
];
console.log(`${machine.join(', ')}\n`);
reportHeader();
for (const part of parts) {
  const program = path.join(import.meta.dirname, `${part}.ts`);
  const { status } = spawnSync(process.execPath, ['--import', 'tsx', program], {
    stdio: 'inherit',
  });
  if (status !== 0) process.exit(1);
}
