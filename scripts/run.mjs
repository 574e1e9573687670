// Runs the built application together with the local services that it needs.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { writeSync } from 'node:fs';
import path from 'node:path';
import { createInterface } from 'node:readline';
import {
  addressMapFile,
  dropArgumentsOfLink,
  fail,
  mainProcessVariables,
  nodeOptions,
  root,
  say,
  servicesFolder,
} from './setup.mjs';

const given = dropArgumentsOfLink(process.argv.slice(2));
/** Names another computer whose services this one uses. */
const shareOption = '--share-with=';
const isShareOption = (argument) => argument.startsWith(shareOption);
const computer = given.find(isShareOption)?.slice(shareOption.length);
const other = computer && (await import('./other-computer.mjs')).connectToServicesOf(computer);
const hasLauncher = 'NUVIKWORK_LAUNCHER' in process.env;
// Programs that the application starts are no part of the packaged copy.
delete process.env.NUVIKWORK_LAUNCHER;
const environment = {
  ...process.env,
  ...mainProcessVariables,
  NUVIKWORK_ADDRESS_MAP: other ? other.addressMapFile : addressMapFile,
};
let application;
let interruptedAt = 0;
// Both start at the same time. The application's requests wait until the services listen.
const services = other ? other.services : startLocalServices(servicesFolder);
const ended = runApplication(given.filter((each) => !isShareOption(each)));
passSignalsOn();
const hasServices = await Promise.race([services, ended.then(() => true)]);
if (!hasServices) {
  application.kill();
  await ended;
  fail(
    `The local services could not start. See that this folder can be written and its disk has space:\n\n${servicesFolder}\n`,
  );
}
const exitCode = await ended;
if (exitCode === null && !interruptedAt)
  say('The application has ended unexpectedly. Your tasks are kept. Start it again.');
process.exit(exitCode ?? 1);

/** Runs the application, again if it asks to be relaunched, and returns its last exit code. */
async function runApplication(args) {
  application = spawn(
    process.execPath,
    [...nodeOptions, path.join(root, 'dist/main/index.js'), ...args],
    {
      env: environment,
      // A separate process group makes sure that it receives Ctrl+C only once, forwarded by this script.
      detached: true,
      // Windows would give it a console window of its own.
      windowsHide: true,
      // The IPC channel lets the application notice when this script is killed.
      stdio: ['inherit', 'inherit', 'inherit', 'ipc'],
    },
  );
  // The callback takes the error of an application that has already ended.
  void services.then((isReady) => isReady && application.send('services-ready', () => {}));
  let relaunch;
  application.on('message', (message) => (relaunch ??= message.relaunch));
  // Unlike "exit", this event comes only after the last message has been delivered.
  const [code] = await once(application, 'close');
  if (!relaunch || interruptedAt) return code;
  if (hasLauncher) restartLauncher(relaunch.args);
  return runApplication(relaunch.args);
}

/** Ends this process. The launcher of a packaged copy then starts the current version, which may be a new one. */
function restartLauncher(args) {
  const quoted = args.map((argument) => `'${argument.replaceAll("'", "'\\''")}'`);
  writeSync(3, quoted.join(' '));
  process.exit(75);
}

/** Forwards signals. The application quits cleanly on the first one and immediately on the second. */
function passSignalsOn() {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
    process.on(signal, () => {
      // One press of Ctrl+C can arrive twice, from the terminal and from npm.
      if (Date.now() - interruptedAt > 500) interrupt(signal);
      interruptedAt = Date.now();
    });
  }
  // Killing npm should end the application too, but npm's shell does not forward the signal.
  const parent = process.ppid;
  const watch = setInterval(() => {
    if (process.ppid === parent) return;
    clearInterval(watch);
    // A terminal that closes ends npm too, and a second signal would interrupt the application while it saves.
    if (!interruptedAt) interrupt('SIGTERM');
  }, 500);
}

/** Asks the application to quit. On Windows a signal would end it at once, but it also quits when it loses this script. */
function interrupt(signal) {
  if (process.platform === 'win32' && application.connected) {
    application.disconnect();
    // Node leaves this event out for a process that it has disconnected.
    application.once('exit', (code) => application.emit('close', code));
  } else {
    application.kill(signal);
  }
}

/**
 * Starts the local services. Returns true once they listen, or false if they fail to start. They exit after this
 * process, once no task or schedule needs them in the background; if they crash, they are restarted and update their
 * address map.
 */
async function startLocalServices(folder) {
  const program = path.join(root, 'dist/local-backend/index.js');
  const child = spawn(process.execPath, [...nodeOptions, program, '--folder', folder], {
    // A separate process group keeps Ctrl+C from stopping the services while the application is still saving.
    detached: true,
    windowsHide: true,
    // The IPC channel lets the services notice when this script is killed.
    stdio: ['ignore', 'pipe', 'inherit', 'ipc'],
  });
  for await (const line of createInterface(child.stdout)) {
    if (!line.startsWith('Local services are ready')) continue;
    child.once('exit', async () => {
      const isBack = await startLocalServices(folder);
      if (!isBack) say('The local services have ended. Start the application again.');
    });
    return true;
  }
  return false;
}
