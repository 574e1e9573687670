import type { Dispose } from '#shared/async/disposable.ts';
import {
  FLICKO_HOST_IPC,
  HOST_CONTRACT_ID,
  HOST_CONTRACT_VERSION,
} from '#shared/embedded-apps/bridge-channels.ts';
import { isRecord } from '#shared/json.ts';
import type { BridgeShell } from '../bridge.ts';

/** Creates `flickoHost`, through which the partner's canvas reaches its host library. */
export function createFlickoHostBridge(shell: BridgeShell) {
  return Object.freeze({
    contract: HOST_CONTRACT_ID,
    versions: Object.freeze([HOST_CONTRACT_VERSION]),
    connect: async (request: unknown) =>
      unwrap(await shell.invoke(FLICKO_HOST_IPC.connect, request)),
    call: async (method: string, params?: unknown) =>
      unwrap(await shell.invoke(FLICKO_HOST_IPC.call, method, params)),
    emit: (event: unknown): void => shell.send(FLICKO_HOST_IPC.emit, event),
    subscribe: (listener: (command: unknown) => void): Dispose =>
      shell.on(FLICKO_HOST_IPC.command, (command) => listener(command)),
  });
}

function unwrap(reply: unknown): unknown {
  const { ok, value, error } = isRecord(reply) ? reply : {};
  if (ok === true) return value;
  throw new Error(typeof error === 'string' ? error : 'host-error');
}
