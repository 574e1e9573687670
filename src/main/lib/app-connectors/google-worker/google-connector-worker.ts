import { StdioServerTransport } from '@modelcontextprotocol/server/stdio';
import { followTimeZone } from '#main/lib/system/time-zone.ts';
import { keepTimeoutSignals } from '#shared/async/keep-timeout-signals.ts';
import { createStderrLogger } from '../worker-kit/stderr-logger.ts';
import { googleOriginVariable, resolveGoogleEndpoints } from './endpoints.ts';
import { createGoogleWorker } from './google-worker.ts';

/** Serves the connector's tools until the host closes the connection or asks the process to end. */
async function startGoogleConnectorWorker(): Promise<void> {
  const log = createStderrLogger('google-connector');
  log.info('Starting Google connector worker');
  followTimeZone();
  keepTimeoutSignals();
  const endpoints = resolveGoogleEndpoints(process.env[googleOriginVariable]);
  const worker = createGoogleWorker({ endpoints, log });
  const stop = (): void => {
    process.off('SIGINT', stop).off('SIGTERM', stop);
    log.info('Google connector worker shutting down');
    void worker.close().finally(() => process.exit(0));
  };
  process.on('SIGINT', stop).on('SIGTERM', stop);
  worker.server.onclose = () => process.exit(0);
  await worker.connect(new StdioServerTransport());
  log.info('Google connector worker connected via stdio');
}

await startGoogleConnectorWorker();
