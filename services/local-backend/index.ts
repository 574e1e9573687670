import { once } from 'node:events';
import { createConnection, type Socket } from 'node:net';
import { homedir } from 'node:os';
import path from 'node:path';
import { connect } from 'node:tls';
import { parseArgs } from 'node:util';
import { errorMessage } from '#shared/errors.ts';
import { addressMapFile, readAddressMap, startBackend } from './backend.ts';

const { values } = parseArgs({
  options: { folder: { type: 'string' }, port: { type: 'string' } },
});
if (!values.folder) throw new Error('Name the folder that keeps the state: --folder DIRECTORY');
const folder = path.resolve(values.folder);

const parent = process.ppid;
setInterval(() => {
  if (process.ppid !== parent) process.exit();
}, 500).unref();

let isAnnounced = false;
let other: Socket | undefined;
while ((other = await connectToOther())) {
  announce();
  await once(other, 'close');
}
const backend = await startBackend({
  folder,
  port: values.port ? Number(values.port) : undefined,
  environment: process.env,
  environmentFile: path.join(homedir(), '.zevudazevud', '.env'),
  localName: process.env.USER ?? 'Local user',
  accessTokenSeconds: 60 * 60,
  controlToken: process.env.NUVIKWORK_BACKEND_CONTROL_TOKEN,
}).catch((error: unknown) => {
  console.error(errorMessage(error));
  process.exit(1);
});
announce();
// The port stays open all the same: if this process ended, it would be started again and again.
await backend.services().catch((error: unknown) => console.error(errorMessage(error)));

/** Whoever started this waits for the line, not for the file, which an earlier start may have left. */
function announce(): void {
  if (!isAnnounced) console.log(`Local services are ready: ${addressMapFile(folder)}`);
  isAnnounced = true;
}

/**
 * Reaches the program that serves this folder already: that of an application which is open, or one about
 * to end. We step in for it on the same port when it has gone.
 */
async function connectToOther(): Promise<Socket | undefined> {
  const map = readAddressMap(folder);
  const [host, port] = Object.entries(map?.hosts ?? {})[0] ?? [];
  if (!map || !host || !port) return undefined;
  // Without TLS first: usually nobody listens, and the start is to be quick.
  const socket = createConnection({ host: '127.0.0.1', port });
  // A killed program resets the connection; that it closes is all we want to know.
  socket.on('error', () => {});
  try {
    const signal = AbortSignal.timeout(1000);
    await once(socket, 'connect', { signal });
    const { certificateAuthority: ca, clientIdentity } = map;
    const identity = { ca, cert: clientIdentity, key: clientIdentity };
    const secure = connect({ socket, servername: host, ...identity });
    await once(secure, 'secureConnect', { signal });
    return socket;
  } catch {
    socket.destroy();
    return undefined;
  }
}
