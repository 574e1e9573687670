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
  call: Pick<GuardedToolCall, 'turn' | 'toolName' | 'input' | 'connectorTool' | 'needsSecrets'>,
) => SecretRelease | undefined;

/** Returns whether a tool of the gateway gets the real values of protected secrets, and not only their placeholders. */
export function getsSecrets({
  connectorTool,
  needsSecrets = false,
}: Pick<GuardedToolCall, 'connectorTool' | 'needsSecrets'>): boolean {
  return connectorTool !== undefined || needsSecrets;
}

let registered: FindSecretRelease | undefined;

export function registerSecretReleases(find: FindSecretRelease): Dispose {
  registered = find;
  return () => {
    if (registered === find) registered = undefined;
  };
}

/** Asks the security centre, if it has been started. */
export const findSecretRelease: FindSecretRelease = (call) => registered?.(call);
