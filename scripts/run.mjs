// Runs the built application together with the services that it needs on this machine.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { homedir } from 'node:os';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { fail, findProgram, root, say } from './setup.mjs';

const folder = path.join(dataHome(), 'nuvikwork-local-services');
const addressMap = await startLocalServices(folder);
if (!addressMap) {
  fail(
    `The local services could not start. See that this folder can be written and its disk has space:\n\n${folder}\n`,
  );
}
const environment = { ...process.env, NUVIKWORK_ADDRESS_MAP: addressMap };
const browser = findProgram('chromium');
if (browser) environment.CHROMIUM = browser;
const application = spawn(
  process.execPath,
  ['--enable-source-maps', path.join(root, 'dist/main/index.js'), ...process.argv.slice(2)],
  {
    env: environment,
    // In a group of its own: it hears of an interrupt once, from us.
    detached: true,
    // By the last one it notices when we are killed.
    stdio: ['inherit', 'inherit', 'inherit', 'ipc'],
  },
);
let interruptedAt = 0;
passSignalsOn();
const [exitCode] = await once(application, 'exit');
if (exitCode === null && !interruptedAt)
  say('The application has ended unexpectedly. Your tasks are kept. Start it again.');
process.exit(exitCode ?? 1);

/** The application quits in order after the first signal, and at once after a second. */
function passSignalsOn() {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
    process.on(signal, () => {
      // One press of Ctrl+C may come from the terminal and from npm.
      if (Date.now() - interruptedAt > 500) application.kill(signal);
      interruptedAt = Date.now();
    });
  }
  // Whoever ends npm means the application too, but npm's shell keeps the signal to itself.
  const parent = process.ppid;
  const watch = setInterval(() => {
    if (process.ppid === parent) return;
    clearInterval(watch);
    application.kill();
  }, 500);
}

/**
 * Answers the file that leads the application to them, or nothing when they do not start. They end with this
 * process; when they end before it, they come back, and the file says where.
 */
async function startLocalServices(folder) {
  const program = path.join(root, 'dist/local-backend/index.js');
  const services = spawn(process.execPath, [program, '--folder', folder], {
    // Not in our group: Ctrl+C must not take them away while the application still saves.
    detached: true,
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const end = () => services.kill();
  process.once('exit', end);
  for await (const line of createInterface(services.stdout)) {
    const [, file] = /^Local services are ready: (.+)$/.exec(line) ?? [];
    if (!file) continue;
    services.once('exit', async () => {
      process.off('exit', end);
      const isBack = await startLocalServices(folder);
      if (!isBack) say('The local services have ended. Start the application again.');
    });
    return file;
  }
  return undefined;
}

function dataHome() {
  if (process.platform === 'win32') return process.env.LOCALAPPDATA ?? homedir();
  return process.env.XDG_DATA_HOME ?? path.join(homedir(), '.local', 'share');
}
