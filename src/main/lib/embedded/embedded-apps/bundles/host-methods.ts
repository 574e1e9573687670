import * as z from 'zod';
import type { EmbeddedAppConfig } from '../guests/app-activations.ts';
import type { BridgeHandlers } from '../types.ts';
import {
  type AppStore,
  createEmbeddedAppSecrets,
  createIdentityBridgeStorage,
} from './app-storage.ts';
import {
  buildBridgeEnvironment,
  buildClientInfo,
  getProfileRegistration,
} from './host-environment.ts';

const keySchema = z.object({ key: z.string().min(1).max(1024) });
/** Larger values belong into the page's own storage. */
const maxValueLength = 256 * 1024;

/** Returns the methods through which an application's pages learn about the host and keep values in it. */
export function createHostMethods({
  route,
  envVars,
  permissions,
}: Pick<EmbeddedAppConfig, 'route' | 'envVars' | 'permissions'>): BridgeHandlers {
  const storage = createIdentityBridgeStorage(route);
  return {
    'app.getEnv': () => ({ ...envVars }),
    'app.getEnvironment': buildBridgeEnvironment,
    'app.getProfileRegistration': (params) =>
      getProfileRegistration((params as { key?: unknown } | undefined)?.key),
    // It identifies the computer, so the organisation has to grant it.
    ...(permissions.includes('client-info') && { 'app.getClientInfo': buildClientInfo }),
    ...(permissions.includes('storage') && createStoreMethods('storage', storage, z.json())),
    ...(permissions.includes('secrets') &&
      createStoreMethods('secrets', createEmbeddedAppSecrets(route), z.string())),
  };
}

function createStoreMethods<Value>(
  name: string,
  store: AppStore<Value>,
  valueSchema: z.ZodType<Value>,
): BridgeHandlers {
  const changeSchema = keySchema.extend({
    value: valueSchema.refine((value) => JSON.stringify(value).length <= maxValueLength),
  });
  return {
    [`${name}.get`]: (params) => store.get(keySchema.parse(params).key),
    [`${name}.set`](params) {
      const { key, value } = changeSchema.parse(params);
      store.set(key, value as Value);
    },
    [`${name}.remove`]: (params) => store.remove(keySchema.parse(params).key),
    [`${name}.clear`]: () => store.clear(),
  };
}
