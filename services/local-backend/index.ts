import { Console } from 'node:console';
import { once } from 'node:events';
import { createWriteStream, statSync } from 'node:fs';
import { type IncomingMessage, request } from 'node:http';
import { createConnection } from 'node:net';
import { homedir } from 'node:os';
import path from 'node:path';
import { connect } from 'node:tls';
import { parseArgs } from 'node:util';
import { delay } from '#shared/async/abort.ts';
import { keepTimeoutSignals } from '#shared/async/keep-timeout-signals.ts';
import { errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { addressMapFile, type Backend, readAddressMap, startBackend } from './backend.ts';
import { handOverAnswerSchema, handOverPath, InstanceLifetime } from './core/instance-lifetime.ts';
import { readSystemUserName } from './sign-in/system-user.ts';

const { values } = parseArgs({
  options: { folder: { type: 'string' }, port: { type: 'string' } },
});
if (!values.folder) throw new Error('Missing the state folder: --folder DIRECTORY');
const folder = path.resolve(values.folder);
const program = import.meta.filename;
const build = `${program} ${statSync(program).mtimeMs}`;
const maxLogBytes = 1024 * 1024;
/** An instance that does not answer or end within these times is not waited for. */
const answerTimeoutMs = 5000;
const endTimeoutMs = 15_000;

keepTimeoutSignals();

const lifetime = new InstanceLifetime(build);
let backend: Backend | undefined;
// The parent has ended, perhaps without a chance to stop this process.
process.on('disconnect', () => void finishWork().finally(() => process.exit()));
// It may have ended while this program was loading. The value is undefined for a program without such a parent.
if (process.connected === false) process.exit();

let isAnnounced = false;
let other: OtherInstance | undefined;
while ((other = await askForPort())) {
  announce();
  await other.ended;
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
  lifetime,
}).catch((error: unknown) => {
  console.error(errorMessage(error));
  process.exit(1);
});
announce();
// The process keeps running after a failure, because its parent would otherwise restart it in a loop.
await backend.services().catch((error: unknown) => console.error(errorMessage(error)));

/** Stays for the tasks, schedules and phones that go on while the application is closed. The next start continues after them. */
async function finishWork(): Promise<void> {
  if (!backend) return;
  // The terminal now belongs to others, and the parent's pipe is broken.
  const file = path.join(folder, 'background.log');
  const isLong = (statSync(file, { throwIfNoEntry: false })?.size ?? 0) > maxLogBytes;
  const log = createWriteStream(file, { flags: isLong ? 'w' : 'a', mode: 0o600 });
  // A full disk must not end the tasks.
  const streams: NodeJS.WritableStream[] = [log, process.stdout, process.stderr];
  for (const stream of streams) stream.on('error', () => {});
  globalThis.console = new Console(log);
  process.on('uncaughtExceptionMonitor', (error) => console.error(error));
  const { listTurns, schedules, phones } = await backend.services();
  const isOnStandby = () => schedules.hasActiveSchedules() || phones.hasPhones();
  await lifetime.finish({ listTurns, isOnStandby });
  await backend.close();
}

/**
 * Prints the line that the parent waits for. The address map is no signal, since an earlier start may have left
 * it.
 */
function announce(): void {
  if (!isAnnounced) console.log(`Local services are ready: ${addressMapFile(folder)}`);
  isAnnounced = true;
}

interface OtherInstance {
  /** May resolve early, so ask again. */
  ended: Promise<unknown>;
}

/** Asks another instance that already serves this folder for its port. Returns the instance if it stays. */
async function askForPort(): Promise<OtherInstance | undefined> {
  const map = readAddressMap(folder);
  const [host, port] = Object.entries(map?.hosts ?? {})[0] ?? [];
  if (!map || !host || !port) return undefined;
  // A plain connection comes first: usually nobody listens, and this fails fastest.
  const socket = createConnection({ host: '127.0.0.1', port });
  // A killed instance resets the connection; only the close event matters here.
  socket.on('error', () => {});
  try {
    const signal = AbortSignal.timeout(answerTimeoutMs);
    await once(socket, 'connect', { signal });
    const { certificateAuthority: ca, clientIdentity } = map;
    const identity = { ca, cert: clientIdentity, key: clientIdentity };
    // From here on, the errors of the connection arrive at this socket.
    const secure = connect({ socket, servername: host, ...identity }).on('error', () => {});
    await once(secure, 'secureConnect', { signal });
    const asking = request({
      createConnection: () => secure,
      method: 'POST',
      path: handOverPath,
      headers: { host },
    });
    asking.on('error', () => {}).end(JSON.stringify({ build }));
    const [answer] = (await once(asking, 'response', { signal })) as [IncomingMessage];
    answer.on('error', () => {});
    const [text] = (await once(answer, 'data', { signal })) as [Buffer];
    const { data } = handOverAnswerSchema.safeParse(parseJson(text.toString()));
    // Instances of early versions do not know the question, and are asked until they end.
    if (!data) return { ended: delay(1000) };
    // A killed instance resets the connection, which is an error.
    if (!data.leaves) return { ended: once(answer.resume(), 'close').catch(() => {}) };
    await once(socket, 'close', { signal: AbortSignal.timeout(endTimeoutMs) });
  } catch {
    socket.destroy();
  }
  return undefined;
}
