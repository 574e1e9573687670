// Uses the local services of another of the user's computers, so that both show the same tasks.
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { fail, say, servicesFolder } from './setup.mjs';

/** Where `setup.mjs` has the services store it, in the words of the other computer's shell. */
const readAddresses =
  'cat "${XDG_DATA_HOME:-$HOME/.local/share}/nuvikwork-local-services/address-map.json"';
const retryMs = 3000;

/**
 * Leads the ports of the other computer's services to this one through ssh, for as long as this process runs. Returns the
 * address map, and a promise that resolves when the services answer.
 */
export function connectToServicesOf(computer) {
  const reading = spawnSync('ssh', ['--', computer, readAddresses], {
    stdio: ['inherit', 'pipe', 'inherit'],
    encoding: 'utf8',
  });
  const ports = reading.status === 0 ? readPorts(reading.stdout) : [];
  if (ports.length === 0) {
    fail(
      `The services of ${computer} were not found. Start the application there, and see that this works here:\n\nssh ${computer}\n`,
    );
  }
  mkdirSync(servicesFolder, { recursive: true, mode: 0o700 });
  const addressMapFile = path.join(servicesFolder, 'other-computer.json');
  // Whoever has this file can call the services.
  writeFileSync(addressMapFile, reading.stdout, { mode: 0o600 });
  void keepTunnel(computer, ports);
  return { addressMapFile, services: whenOpen(ports[0]) };
}

function readPorts(text) {
  try {
    return [...new Set(Object.values(JSON.parse(text).hosts))].filter(Number.isInteger);
  } catch {
    return [];
  }
}

/** Connects again whenever the connection ends, for example because a laptop was asleep. */
async function keepTunnel(computer, ports) {
  const options = ['ExitOnForwardFailure=yes', 'ServerAliveInterval=15', 'ServerAliveCountMax=2'];
  const forwards = ports.flatMap((port) => ['-L', `127.0.0.1:${port}:127.0.0.1:${port}`]);
  const settings = options.flatMap((option) => ['-o', option]);
  for (let isFirst = true; ; isFirst = false) {
    // The command ends with its input, and so with this process, however that ends.
    const tunnel = spawn('ssh', [...settings, ...forwards, '--', computer, 'cat'], {
      stdio: ['pipe', 'ignore', isFirst ? 'inherit' : 'ignore'],
      // A separate process group keeps Ctrl+C from cutting the connection while the application is still saving.
      detached: true,
    });
    await once(tunnel, 'exit');
    if (isFirst) say(`The connection to ${computer} has ended. It is tried again until it works.`);
    await delay(retryMs);
  }
}

/** Resolves when somebody listens on the port. */
async function whenOpen(port) {
  for (;;) {
    const socket = connect(port, '127.0.0.1');
    const isOpen = await once(socket, 'connect').then(
      () => true,
      () => false,
    );
    socket.destroy();
    if (isOpen) return true;
    await delay(100);
  }
}
