import type { Dispose } from '#shared/async/disposable.ts';
import type { GuardedToolCall } from './tool-permissions.ts';

/** Describes a call that would send a protected secret to a place for which the user has not released it. */
export interface SecretRelease {
  warning: string;
  /** Called when the user has approved the call. */
  grant: () => void;
}

/** Returns undefined if the call sends no secret, or only to where the user has released it. */
export type FindSecretRelease = (
  call: Pick<GuardedToolCall, 'turn' | 'toolName' | 'input' | 'connectorTool' | 'getsSecrets'>,
) => SecretRelease | undefined;

let registered: FindSecretRelease | undefined;

export function registerSecretReleases(find: FindSecretRelease): Dispose {
  registered = find;
  return () => {
    if (registered === find) registered = undefined;
  };
}

/** Asks the security centre, if it has been started. */
export const findSecretRelease: FindSecretRelease = (call) => registered?.(call);
