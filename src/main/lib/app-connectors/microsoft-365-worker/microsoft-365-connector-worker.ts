import { StdioServerTransport } from '@modelcontextprotocol/server/stdio';
import { followTimeZone } from '#main/lib/system/time-zone.ts';
import { keepTimeoutSignals } from '#shared/async/keep-timeout-signals.ts';
import { createStderrLogger } from '../worker-kit/stderr-logger.ts';
import { createAddressMap, microsoftOriginVariable } from './cloud.ts';
import { createMicrosoft365Worker } from './microsoft-365-worker.ts';

/** Serves the connector's tools until the host closes the connection or asks the process to end. */
async function startMicrosoft365Worker(): Promise<void> {
  const log = createStderrLogger('microsoft-365-connector');
  log.info('Starting Microsoft 365 worker');
  followTimeZone();
  keepTimeoutSignals();
  const mapAddress = createAddressMap(process.env[microsoftOriginVariable]);
  const { server, close } = createMicrosoft365Worker({ mapAddress, log });
  const stop = (): void => {
    process.off('SIGINT', stop).off('SIGTERM', stop);
    log.info('Microsoft 365 worker shutting down');
    void close().finally(() => process.exit(0));
  };
  process.on('SIGINT', stop).on('SIGTERM', stop);
  server.server.onclose = () => process.exit(0);
  await server.connect(new StdioServerTransport());
  log.info('Microsoft 365 worker connected via stdio');
}

await startMicrosoft365Worker();
