import path from 'node:path';
import * as z from 'zod';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import {
  EMBEDDED_APP_ALL_PERMISSIONS,
  type NativeActivation,
  type NativePermission,
} from '#platform/app-runtime/embedded-app/protocol.ts';
import {
  findConfinementObstacle,
  startConfinedWorker,
} from '#platform/confined-worker/confined-worker.ts';
import { disposeAll } from '#shared/async/disposable.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { BridgeHandler, MountLease } from '../types.ts';
import type { AppStore } from './app-storage.ts';
import { buildGuardedFetch } from './guarded-fetch.ts';

/** Bounds everything that the module does until `activate` returns. */
export const SANDBOX_TIMEOUT_MS = 10_000;

const keySchema = z.string().max(1024);
const changeSchema = z.discriminatedUnion('operation', [
  z.object({ operation: z.literal('set'), key: keySchema, value: z.unknown().optional() }),
  z.object({ operation: z.literal('remove'), key: keySchema }),
  z.object({ operation: z.literal('clear') }),
]);
const eventSchema = z.object({ event: z.string().max(200), payload: z.unknown().optional() });

export interface NativeBundleOptions {
  embeddedAppId: string;
  /** The unpacked bundle, with `index.js` at its root. */
  directory: string;
  permissions: readonly string[];
  isTrusted: boolean;
  lease: MountLease;
  registerBridgeHandler: (method: string, handler: BridgeHandler) => void;
  sendHostEvent: (event: string, payload: unknown) => void;
  openExternal: (url: string) => Promise<unknown>;
  storage: AppStore<unknown>;
  secrets?: AppStore<string>;
  fetchImpl?: NetworkFetch;
  timeoutMs?: number;
  /** The folder with the program that runs inside the worker. */
  programs?: string;
  log: Pick<CategoryLogger, 'info' | 'warn'>;
}

export interface NativeBundle {
  /** Settles when the process has ended, for whatever reason. */
  exited: Promise<unknown>;
  stop: () => void;
}

/**
 * Starts the native part of an application in a confined process of its own and calls its `activate`. Throws if that
 * fails. A call that arrives after the lease has ended is refused, and so is its result.
 */
export async function activateNativeBundle(options: NativeBundleOptions): Promise<NativeBundle> {
  const { embeddedAppId, directory, isTrusted, lease, log } = options;
  const obstacle = await findConfinementObstacle();
  if (obstacle) throw new CodedError('CONFINEMENT_UNAVAILABLE', { message: obstacle });
  const activation = createActivation(options);
  const worker = await startConfinedWorker({
    folder: directory,
    program: {
      folder: options.programs ?? path.join(applicationDirectory(), 'dist/embedded-app'),
      file: 'native-part.mjs',
    },
    answer: serveNativeBundle(options, activation, (...call) => worker.peer.call(...call)),
    onOutput: (text) => log.info('Output of an embedded application', { embeddedAppId, text }),
  });
  const stores = [
    ['storage', activation.storage && options.storage],
    ['secrets', activation.secrets && options.secrets],
  ] as const;
  // The application's pages write to the same stores.
  const disposals = stores.map(([name, store]) =>
    store?.onChangedElsewhere((change) => worker.peer.notify(name, change)),
  );
  void worker.exited.then(() => disposeAll(disposals.filter((dispose) => dispose !== undefined)));
  lease.onRevoke(worker.stop);
  try {
    await worker.peer.call(
      'activate',
      createActivation(options),
      options.timeoutMs ?? SANDBOX_TIMEOUT_MS,
    );
    return worker;
  } catch (error) {
    worker.stop();
    const name = isTrusted ? 'trusted native' : 'native';
    const about = { embeddedAppId, error: errorMessage(error) };
    log.warn(`Embedded app ${name} activation failed`, about);
    throw new CodedError('BUNDLE_NATIVE_FAILED', { message: about.error, cause: error });
  }
}

function createActivation(options: NativeBundleOptions): NativeActivation {
  const { embeddedAppId, isTrusted, storage, secrets } = options;
  const permissions: readonly NativePermission[] = isTrusted
    ? EMBEDDED_APP_ALL_PERMISSIONS
    : EMBEDDED_APP_ALL_PERMISSIONS.filter((name) => options.permissions.includes(name));
  return {
    embeddedAppId,
    isTrusted,
    permissions,
    ...(permissions.includes('storage') && { storage: storage.entries() }),
    ...(permissions.includes('secrets') && secrets && { secrets: secrets.entries() }),
  };
}

/** Returns what answers the worker. It checks each permission again, because the code inside can send anything. */
function serveNativeBundle(
  options: NativeBundleOptions,
  { permissions, secrets: hasSecrets }: NativeActivation,
  call: (method: string, params: unknown) => Promise<unknown>,
): (method: string, params: unknown) => unknown {
  const { embeddedAppId, lease, storage, secrets, log } = options;
  const fetch = buildGuardedFetch(
    options.fetchImpl ?? ((input, init) => getNetworkRuntime().getFetch()(input, init)),
  );
  const apply = <Value>(store: AppStore<Value>, params: unknown): void => {
    const change = changeSchema.parse(params);
    if (change.operation === 'set') store.set(change.key, change.value as Value);
    else if (change.operation === 'remove') store.remove(change.key);
    else store.clear();
  };
  const services: Record<string, (params: unknown) => unknown> = {
    register(name) {
      const method = z.string().min(1).max(200).parse(name);
      options.registerBridgeHandler(method, (params) => call('call', { name: method, params }));
    },
    event(params) {
      const { event, payload } = eventSchema.parse(params);
      options.sendHostEvent(event, payload);
    },
    ...(permissions.includes('storage') && { storage: (change) => apply(storage, change) }),
    ...(hasSecrets && secrets && { secrets: (change) => apply(secrets, change) }),
    ...(permissions.includes('shell.openExternal') && {
      openExternal: (url) => options.openExternal(String(url)),
    }),
    ...(permissions.includes('http.fetch') && { fetch }),
  };
  return async (method, params) => {
    const serve = Object.hasOwn(services, method) ? services[method] : undefined;
    if (!serve) throw new CodedError('METHOD_NOT_FOUND', { message: `Not permitted: ${method}` });
    try {
      return await lease.invoke(() => serve(params));
    } catch (error) {
      const about = { embeddedAppId, method, error: errorMessage(error) };
      log.warn('Failed to serve the native part of an embedded application', about);
      throw error;
    }
  };
}
