import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useIdentityReading, usePageSession } from '#renderer/platform/identity/page-context.ts';
import { artifactSpaceSessionId } from '#shared/artifact-space/records.ts';
import type { RecoveryOwner } from '../tasks/recovery.ts';

/** The scope of the drafts that are written in the artifact space. */
interface ArtifactSpaceScope {
  accountId: string;
  tenantId: string;
  appModeId: string;
  /** The page scope key. */
  environment: string;
  sessionId: typeof artifactSpaceSessionId;
}

export interface DraftOwner extends RecoveryOwner {
  scope: ArtifactSpaceScope;
}

/** Returns a key that changes with the user, the organisation and each new sign-in. */
export function usePageScopeKey(): string {
  const { accountId, tenantId } = useAccountIds();
  const { identityKey, activationId } = usePageSession().scope;
  return JSON.stringify([accountId, tenantId, identityKey, activationId]);
}

/** Returns the account, app mode and window that own new drafts, or undefined until they are known. */
export function useDraftOwner(): DraftOwner | undefined {
  const session = usePageSession();
  const queryClient = useQueryClient();
  const account = useAccountIds();
  const environment = usePageScopeKey();
  // A change of the app mode resets this query.
  const query = session.rpc.artifactSpace.getDraftOwner.queryOptions();
  const { data } = useQuery({ ...query, gcTime: Infinity });
  if (!data) return undefined;
  const { appModeId, namespace, windowStorageId } = data;
  return {
    scope: { ...account, appModeId, environment, sessionId: artifactSpaceSessionId },
    namespaceKey: `${session.scope.identityKey}:${namespace}`,
    windowStorageId,
    isCurrent: () =>
      session.isCurrent() &&
      (queryClient.getQueryData<typeof data>(query.queryKey) ?? data).namespace === namespace,
  };
}

function useAccountIds() {
  const reading = useIdentityReading();
  const account = reading.kind === 'known' ? reading.account : undefined;
  return { accountId: account?.userId ?? 'anonymous', tenantId: account?.orgId ?? '' };
}
