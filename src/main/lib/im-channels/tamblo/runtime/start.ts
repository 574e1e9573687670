import { CodedError } from '#shared/errors.ts';
import type {
  ChannelConfig,
  ChannelRuntimeContext,
} from '../../framework/plugins/channel-plugin.ts';
import { defaultTambloEndpoints, endpointsAt, readStandInOrigin } from '../api/endpoints.ts';
import { fetchTambloWithIpv4Fallback } from '../api/ipv4-fallback.ts';
import { honourRateLimit } from '../api/rate-limit.ts';
import { createTambloApiRequest, type TambloRequest } from '../api/requests.ts';
import { readTambloConfig, type TambloChannelConfig } from '../channel-config.ts';
import { openTambloConnection } from '../connection/open-connection.ts';
import { createStreamConnection } from '../connection/stream-connection.ts';
import { TambloEventHandler } from '../inbound/event-handler.ts';
import { downloadMessageFile } from '../media/message-files.ts';
import { corpTambloRuntimeOptions } from '../variants/corp-start-guard.ts';
import { resolveTambloGlobalEnvironment } from '../variants/global-environment.ts';
import { TambloChannelRuntime } from './channel-runtime.ts';
import { explainFailure } from './start-failure.ts';

interface StartedRuntime {
  /** Absent if the channel cannot run. The reason was reported. */
  runtime?: TambloChannelRuntime;
  stop: () => Promise<void>;
}

const requestTimeoutMs = 30_000;
const uploadTimeoutMs = 5 * 60_000;

/** Connects a channel of the Tamblo family. `readConfig` returns the settings as they are now. */
export async function createTambloChannelRuntime(
  context: ChannelRuntimeContext,
  readConfig: () => ChannelConfig | undefined = () => context.config,
): Promise<StartedRuntime> {
  const { channelId, log, mediaDirectory: directory, signal } = context;
  const reportFailure = (error: unknown): void => {
    const { reason, needsUser } = explainFailure(error);
    context.report('failed', reason, { needsUser });
  };
  let config: TambloChannelConfig;
  let request: TambloRequest;
  try {
    config = resolveConfig(channelId, context.config);
    request = createRequest(config, context);
    if (channelId === 'corp-tamblo') await assertOwnRobot(config, request, context);
  } catch (error) {
    reportFailure(error);
    return { stop: async () => {} };
  }

  const runtime = new TambloChannelRuntime({
    channelId,
    readConfig() {
      const current = readConfig();
      return current && resolveConfig(channelId, current);
    },
    request,
    log,
  });
  const events = new TambloEventHandler(context, {
    download: (downloadCode, fileName) =>
      downloadMessageFile(downloadCode, fileName, { config, directory, signal, log, request }),
    settleCard: (outTrackId, action) => runtime.updatePermissionCard({ outTrackId }, action),
  });
  const gateway = config.endpoints?.streamGatewayUrl ?? defaultTambloEndpoints.streamGatewayUrl;
  const connection = createStreamConnection({
    openConnection: () => openTambloConnection(config, gateway, request),
    onEvent: (topic, data) => context.whenActive(() => events.handle(topic, data)),
    onStatus: (status) => context.report(status),
    onFailed: reportFailure,
    log,
  });
  connection.start();
  return {
    runtime,
    async stop() {
      connection.stop();
      await runtime.stop();
    },
  };
}

function resolveConfig(channelId: string, stored: ChannelConfig): TambloChannelConfig {
  const config = readTambloConfig(stored);
  if (config.endpoints) return config;
  const standIn = readStandInOrigin();
  if (standIn) return { ...config, endpoints: endpointsAt(standIn) };
  if (channelId !== 'tamblo-global') return config;
  return { ...config, endpoints: resolveTambloGlobalEnvironment().endpoints };
}

function createRequest(
  { endpoints }: TambloChannelConfig,
  { log, signal }: ChannelRuntimeContext,
): TambloRequest {
  const send: TambloRequest = (address, options) => {
    const isUpload = options?.body instanceof FormData;
    const timeout = AbortSignal.timeout(isUpload ? uploadTimeoutMs : requestTimeoutMs);
    return fetchTambloWithIpv4Fallback(address, { signal: timeout, ...options }, log);
  };
  return createTambloApiRequest(endpoints, honourRateLimit(send, { log, signal }));
}

async function assertOwnRobot(
  config: TambloChannelConfig,
  request: TambloRequest,
  { log }: ChannelRuntimeContext,
): Promise<void> {
  const { getAuthManagerV2 } = await import('#main/auth/accounts.ts');
  const organizationId = getAuthManagerV2().getUser()?.orgId;
  const ctx = { organizationId, request, log };
  const problem = await corpTambloRuntimeOptions.onBeforeStart({ config, ctx });
  if (problem) throw new CodedError(problem);
}
