import { createHmac, randomUUID } from 'node:crypto';
import {
  type AppAuthorization,
  appAuthorizationSchema,
  type AuthorizationAction,
  type AuthorizationChange,
  launchGrantSchema,
  openPlatformPaths,
} from '#shared/apps/open-platform.ts';
import type { OpenPlatformHttpClient } from './http-client.ts';

/** Reads and changes what the user has allowed applications of the open platform to do. */
export class OpenPlatformAuthorizationClient {
  readonly #http: Pick<OpenPlatformHttpClient, 'call'>;
  readonly #readKey: () => Buffer | undefined;

  /** `readKey` returns a secret of the current sign-in. */
  constructor(http: Pick<OpenPlatformHttpClient, 'call'>, readKey: () => Buffer | undefined) {
    this.#http = http;
    this.#readKey = readKey;
  }

  read(appId: string, signal?: AbortSignal): Promise<AppAuthorization> {
    const path = openPlatformPaths.authorization(appId);
    const request = { method: 'GET', path, stage: 'authorization-query', signal } as const;
    return this.#http.call(request, appAuthorizationSchema);
  }

  /**
   * Prepares the user's decision about the authorization that they have seen. Within one sign-in, the same decision has
   * the same request id, so that the platform carries it out once, however often it is sent.
   */
  prepare(
    appId: string,
    action: AuthorizationAction,
    { revision }: AppAuthorization,
  ): AuthorizationChange {
    const key = this.#readKey();
    const decision = JSON.stringify([appId, action, revision]);
    const id = key ? createHmac('sha256', key).update(decision).digest('hex') : randomUUID();
    return { revision, request_id: id };
  }

  write(
    appId: string,
    action: AuthorizationAction,
    change: AuthorizationChange,
    signal?: AbortSignal,
  ): Promise<AppAuthorization> {
    const path = openPlatformPaths[action](appId);
    const request = { method: 'POST', path, json: change, stage: action, signal } as const;
    return this.#http.call(request, appAuthorizationSchema);
  }

  /** Asks for the permission to launch the application. The platform refuses it without a complete authorization. */
  requestLaunchGrant(appId: string, signal?: AbortSignal) {
    const path = openPlatformPaths.launchGrant(appId);
    const request = { method: 'POST', path, stage: 'launch-grant', signal } as const;
    return this.#http.call(request, launchGrantSchema);
  }
}
