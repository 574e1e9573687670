import { Console } from 'node:console';
import { once } from 'node:events';
import { createWriteStream } from 'node:fs';
import { createConnection, type Socket } from 'node:net';
import { homedir } from 'node:os';
import path from 'node:path';
import { connect } from 'node:tls';
import { parseArgs } from 'node:util';
import { keepTimeoutSignals } from '#shared/async/keep-timeout-signals.ts';
import { errorMessage } from '#shared/errors.ts';
import { addressMapFile, type Backend, readAddressMap, startBackend } from './backend.ts';
import { readSystemUserName } from './sign-in/system-user.ts';

const { values } = parseArgs({
  options: { folder: { type: 'string' }, port: { type: 'string' } },
});
if (!values.folder) throw new Error('Missing the state folder: --folder DIRECTORY');
const folder = path.resolve(values.folder);

keepTimeoutSignals();

let backend: Backend | undefined;
// The parent has ended, perhaps without a chance to stop this process.
process.on('disconnect', () => void finishTasks().finally(() => process.exit()));

let isAnnounced = false;
let other: Socket | undefined;
while ((other = await connectToOther())) {
  announce();
  await once(other, 'close');
}
backend = await startBackend({
  folder,
  port: values.port ? Number(values.port) : undefined,
  agentFolder: path.join(import.meta.dirname, '../nuvik-code'),
  environment: process.env,
  environmentFile: path.join(homedir(), '.zevudazevud', '.env'),
  localName: readSystemUserName(),
  hasTestAccounts: process.env.NUVIKWORK_BACKEND_TEST_ACCOUNTS === '1',
  accessTokenSeconds: 60 * 60,
  controlToken: process.env.NUVIKWORK_BACKEND_CONTROL_TOKEN,
}).catch((error: unknown) => {
  console.error(errorMessage(error));
  process.exit(1);
});
announce();
// The process keeps running after a failure, because its parent would otherwise restart it in a loop.
await backend.services().catch((error: unknown) => console.error(errorMessage(error)));

/** Stays for the tasks that go on while the application is closed. The next start continues after them. */
async function finishTasks(): Promise<void> {
  // The terminal now belongs to others, and the parent's pipe is broken.
  const log = createWriteStream(path.join(folder, 'background.log'), { flags: 'a', mode: 0o600 });
  globalThis.console = new Console(log);
  const services = await backend?.services();
  await services?.whenIdle();
}

/**
 * Prints the line that the parent waits for. The address map is no signal, since an earlier start may have left
 * it.
 */
function announce(): void {
  if (!isAnnounced) console.log(`Local services are ready: ${addressMapFile(folder)}`);
  isAnnounced = true;
}

/**
 * Connects to another instance that already serves this folder, if there is one. This process takes over its
 * port when it exits.
 */
async function connectToOther(): Promise<Socket | undefined> {
  const map = readAddressMap(folder);
  const [host, port] = Object.entries(map?.hosts ?? {})[0] ?? [];
  if (!map || !host || !port) return undefined;
  // A plain connection comes first: usually nobody listens, and this fails fastest.
  const socket = createConnection({ host: '127.0.0.1', port });
  // A killed instance resets the connection; only the close event matters here.
  socket.on('error', () => {});
  try {
    const signal = AbortSignal.timeout(1000);
    await once(socket, 'connect', { signal });
    const { certificateAuthority: ca, clientIdentity } = map;
    const identity = { ca, cert: clientIdentity, key: clientIdentity };
    // From here on, the errors of the connection arrive at this socket.
    const secure = connect({ socket, servername: host, ...identity }).on('error', () => {});
    await once(secure, 'secureConnect', { signal });
    return socket;
  } catch {
    socket.destroy();
    return undefined;
  }
}
