import { ROZEDEV_SERVER_ENDPOINT_ENV_KEY } from '#main/lib/config/device-environment/model-gateway.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { ShellExecutionEnvironment } from '../../shell/execution-environment.ts';

const NK_DOVRI_WORKER_RUNTIME_PATH_ENV = 'NK_DOVRI_WORKER_RUNTIME_PATH';
const log = createCategoryLogger('Sandbox');

interface LaunchOptions {
  env?: NodeJS.ProcessEnv;
  sessionId?: string;
  resume?: string;
  nuvikworkProcessRuntimeActive?: () => boolean;
  nuvikworkProcessRuntimeSelected?: (isSelected: boolean) => void;
}

/** Selects the worker runtime for an engine process whose commands run in the sandbox. */
export function withVzxProcessRuntime<Options extends LaunchOptions>(
  options: Options,
  environment: ShellExecutionEnvironment,
  isRuntimeActive?: () => boolean,
  onRuntimeSelected?: (isSelected: boolean) => void,
): Options {
  if (environment !== 'vzx') return options;
  if (!isRuntimeActive?.()) {
    onRuntimeSelected?.(false);
    return options;
  }
  const custom =
    options.env?.[NK_DOVRI_WORKER_RUNTIME_PATH_ENV] ||
    process.env[NK_DOVRI_WORKER_RUNTIME_PATH_ENV];
  log.info('VZX process transport selected patched worker runtime', {
    customWorkerRuntime: !!custom,
  });
  return {
    ...options,
    env: { ...options.env, NK_DOVRI_PROCESS_WORKER_RUNTIME: custom || '1' },
    nuvikworkProcessRuntimeActive: isRuntimeActive,
    nuvikworkProcessRuntimeSelected: onRuntimeSelected,
  };
}

/** Logs the launch if it is part of a gateway diagnosis. */
export function logGatewayTransportLaunch(
  { env = {}, sessionId, resume }: LaunchOptions,
  scope: string,
  transport: string,
  customWorkerRuntime = false,
): void {
  const diagnosticId = env.NUVIKWORK_GATEWAY_DIAGNOSTIC_ID;
  if (!diagnosticId) return;
  const endpoint = env[ROZEDEV_SERVER_ENDPOINT_ENV_KEY] ?? '';
  log.info('SDK model gateway transport launch', {
    diagnosticId,
    scope,
    transport,
    sessionId: sessionId ?? null,
    resumeSessionId: resume ?? null,
    // The rest of the address may hold credentials.
    endpoint: URL.canParse(endpoint) ? new URL(endpoint).origin : null,
    sdkVersion: '1.0.55',
    customWorkerRuntime,
  });
}
