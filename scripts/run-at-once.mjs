// Runs the named scripts of package.json at once, and fails if any of them does.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { npm } from './setup.mjs';

const names = process.argv.slice(2);
const [program, ...first] = npm;
const run = (name) =>
  once(spawn(program, [...first, 'run', '--silent', name], { stdio: 'inherit' }), 'exit');
const results = await Promise.all(names.map(run));
const failed = names.filter((_, index) => results[index][0] !== 0);
if (failed.length > 0) console.error(`Failed: ${failed.join(', ')}`);
process.exitCode = failed.length > 0 ? 1 : 0;
