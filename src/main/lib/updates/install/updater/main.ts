// Runs as a program of its own, so that an installation goes on when the application quits. It also measures processes.
import { EnvHttpProxyAgent, setGlobalDispatcher } from 'undici';
import { buildValues } from '#shared/build-values.ts';
import { errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { updaterConfigurationSchema, type UpdaterReport } from '#shared/updates/updater-program.ts';
import { processSnapshotRequestSchema, takeProcessSnapshot } from './process-snapshot.ts';
import { Updater } from './updater.ts';

const write = (level: string, message: string, data: unknown): void => {
  const details = data instanceof Error ? errorMessage(data) : JSON.stringify(data);
  console.error([new Date().toISOString(), level, message, details].join(' '));
};
const log: CategoryLogger = {
  debug() {},
  info: (message, data) => write('info', message, data),
  warn: (message, data) => write('warn', message, data),
  error: (message, data) => write('error', message, data),
};
// The application may quit before this program ends, and then nobody reads the reports.
process.stdout.on('error', () => {});
process.stderr.on('error', () => {});
const request = parseJson(process.argv[2] ?? '');
const { data: snapshotRequest } = processSnapshotRequestSchema.safeParse(request);
if (snapshotRequest) {
  console.log(JSON.stringify(await takeProcessSnapshot(snapshotRequest)));
} else {
  setGlobalDispatcher(new EnvHttpProxyAgent());
  const updater = new Updater(updaterConfigurationSchema.parse(request), {
    publicKey: buildValues.updatePublicKey,
    report: (report: UpdaterReport) => console.log(JSON.stringify(report)),
    log,
  });
  process.exitCode = (await updater.run()) ? 0 : 1;
}
