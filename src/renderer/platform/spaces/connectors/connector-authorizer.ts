import type { PageSession } from '#renderer/platform/identity/page-session.ts';
import { SpaceApiError } from '#shared/spaces/errors.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';

interface SignInOptions {
  /** Lets the sign-in register the application as a client by itself. */
  automaticRegistration: boolean;
  signal: AbortSignal;
}

/** Shows the sign-in pages of connectors. */
export interface AuthorizationWindows {
  /** Shows the page of a session, and resolves to the id of the new connection. */
  authorize: (createSession: () => unknown, options: SignInOptions) => Promise<unknown>;
}

interface AuthorizerOptions {
  scope: SpaceScope;
  /** The sign-in under which the calls are made. */
  activation: { rpc: { collaborationSpace: Pick<SpaceRpc, 'saveMarketConnectorPersonalKey'> } };
  windows: AuthorizationWindows;
  /** Returns false once the caller no longer wants a result. */
  isCurrent: () => boolean;
}

type SpaceRpc = PageSession['rpc']['collaborationSpace'];

/** Creates the operations with which a member gives a space's connector access to their account. */
export function createSpaceConnectorAuthorizer(options: AuthorizerOptions) {
  const { scope, activation, windows, isCurrent } = options;
  const guard = (signal: AbortSignal): void => {
    signal.throwIfAborted();
    if (!isCurrent()) throw new DOMException('Authorization cancelled', 'AbortError');
  };
  return {
    /** Has the user sign in, and returns the id of the connection. */
    async authorizeOAuth(session: unknown, signIn: SignInOptions): Promise<string> {
      guard(signIn.signal);
      const connectionId = await windows.authorize(() => session, signIn);
      guard(signIn.signal);
      if (typeof connectionId !== 'string' || !connectionId)
        throw new Error('connector-authorization-result-missing');
      return connectionId;
    },

    /** Saves the key of a connector. Fails unless the connector can be used with it. */
    async savePersonalKey(
      connectorId: string,
      origin: string,
      credentials: Record<string, string>,
      signal: AbortSignal,
    ): Promise<void> {
      guard(signal);
      if (origin !== 'org' && origin !== 'public')
        throw new Error('invalid-connector-credential-target');
      const request = { scope, connectorId, origin, credentials } as const;
      const { saveMarketConnectorPersonalKey: save } = activation.rpc.collaborationSpace;
      const { status, configured } = await save.mutate(request, { signal });
      guard(signal);
      if (status >= 400) throw new SpaceApiError(status, 'connector-credentials-save-failed');
      if (!configured) throw new Error('connector-credentials-incomplete');
    },
  };
}
