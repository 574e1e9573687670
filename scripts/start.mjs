// Starts the application and, where no other deployment is configured, the services it needs on this machine.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { homedir } from 'node:os';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { build, findBrowser, installPackages, root, say } from './setup.mjs';

installPackages();
const browser = findBrowser();
build();

const environment = { ...process.env, ...(browser && { CHROMIUM: browser }) };
if (!environment.NUVIKWORK_BASE_URL) {
  environment.NUVIKWORK_ADDRESS_MAP = await startLocalServices();
}
const application = spawn(
  process.execPath,
  ['--enable-source-maps', path.join(root, 'dist/main/index.js'), ...process.argv.slice(2)],
  { env: environment, stdio: 'inherit' },
);
// Ctrl+C reaches the application by itself; this process only waits for it to finish.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
  process.on(signal, () => signal !== 'SIGINT' && application.kill(signal));
}
const [exitCode] = await once(application, 'exit');
process.exit(exitCode ?? 1);

/** Answers the file that leads the application to them. They end with this process. */
async function startLocalServices() {
  const folder = path.join(dataHome(), 'nuvikwork-local-services');
  const program = path.join(root, 'dist/local-backend/index.js');
  const services = spawn(process.execPath, [program, '--folder', folder], {
    // Not in our group: Ctrl+C must not take them away while the application still saves.
    detached: true,
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  services.once('exit', (code) => {
    say(`The local services ended (${code ?? 'killed'}). Start the application again.`);
  });
  process.once('exit', () => services.kill());
  for await (const line of createInterface(services.stdout)) {
    const [, file] = /^Local services are ready: (.+)$/.exec(line) ?? [];
    if (file) return file;
  }
  process.exit(1);
}

function dataHome() {
  if (process.platform === 'win32') return process.env.LOCALAPPDATA ?? homedir();
  return process.env.XDG_DATA_HOME ?? path.join(homedir(), '.local', 'share');
}
