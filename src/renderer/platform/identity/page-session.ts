import type { Dispose } from '#shared/async/disposable.ts';
import type { desktopApiEvents } from '#shared/desktop-api.ts';
import type { DesktopApi } from '../../../page-bridge/desktop-api.ts';
import { CodedError } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import { getDesktopApi } from '../desktop/desktop-api.ts';
import type { RpcClients } from '../rpc/client.ts';
import { createRpcApi, type RpcApi } from '../rpc/rpc-api.ts';
import type { PageIdentityScope } from './page-identity-scope.ts';

type EventMember = keyof typeof desktopApiEvents;
type EventOf<Member extends EventMember> = Parameters<Parameters<DesktopApi[Member]>[0]>[0];

/** The page's services for one signed-in identity. The session ends when the identity changes. */
export interface PageSession {
  readonly scope: LocalIdentityScope;
  /** Its calls fail with "IDENTITY_SCOPE_STALE" once the session has ended. */
  readonly rpc: RpcApi;
  isCurrent(): boolean;
  /** Subscribes to a desktop event. Events for another identity are dropped. */
  onDesktopEvent<Member extends EventMember>(
    member: Member,
    listener: (event: EventOf<Member>) => void,
  ): Dispose;
}

export function createPageSession(
  identity: PageIdentityScope,
  clients: Pick<RpcClients, 'bindIdentityClient'>,
): PageSession {
  const captured = identity.capture();
  const { scope } = captured;
  if (!scope) throw new CodedError('IDENTITY_REQUIRED');
  const isCurrent = (): boolean => identity.isCurrent(captured);
  return {
    scope,
    rpc: createRpcApi(clients.bindIdentityClient(scope, isCurrent), scope.activationId),
    isCurrent,
    onDesktopEvent(member, listener) {
      const hear = (event: { identityScope?: LocalIdentityScope }): void => {
        const { identityScope } = event;
        if (!isCurrent() || (identityScope && !isSameIdentityScope(identityScope, scope))) return;
        listener(event as never);
      };
      return getDesktopApi()[member]?.(hear as never) ?? (() => {});
    },
  };
}
