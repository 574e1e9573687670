import path from 'node:path';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import {
  assertLocalIdentityScope,
  captureLocalIdentityScope,
  getChatIdentityScope,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { getCurrentSessionNamespace } from '#main/lib/data/chats/core/session-namespace.ts';
import { identityHash } from '#main/lib/data/paths/path-layout.ts';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { ArtifactApiError } from '../artifact-api-error.ts';
import { captureArtifactScope } from '../cloud/artifact-scope.ts';

/** Binds index work to an identity and the session namespace of an app mode. */
export interface LocalArtifactHostContext {
  scopeKey: string;
  namespace: string;
  operationKey: string;
  assertCurrent: () => void;
  run: <Result>(callback: () => Result) => Result;
}

export function captureLocalArtifactHostContext(
  namespace = getCurrentSessionNamespace(),
  readStamp = readAccountStamp,
): LocalArtifactHostContext {
  const scope = captureLocalIdentityScope(getChatIdentityScope());
  const stamp = readStamp();
  const scopeKey = JSON.stringify([scope.identityKey, namespace]);
  const assertCurrent = (): void => {
    assertLocalIdentityScope(scope);
    if (readStamp() !== stamp) throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
  };
  return {
    scopeKey,
    namespace,
    operationKey: JSON.stringify([scopeKey, scope.activationId, stamp]),
    assertCurrent,
    run(callback) {
      assertCurrent();
      return runWithChatIdentityScope(scope, callback);
    },
  };
}

/** Captures what an operation needs that combines local files with the cloud. */
export function captureLocalArtifactOperation() {
  const cloud = captureArtifactScope();
  const scope = getChatIdentityScope();
  const identityKey = scope?.identityKey ?? cloud.identityKey;
  if (!identityKey) throw new ArtifactApiError(401, 'LOCAL_ARTIFACT_IDENTITY_REQUIRED');
  return {
    ...cloud,
    identityKey,
    scopeKey: cloud.key,
    directory: path.join(
      getDevizovevPath('identities', identityHash(identityKey), 'artifacts'),
      encodeURIComponent(cloud.appModeId),
    ),
    assertCurrent: (): void => {
      cloud.assertCurrent();
      if (scope) assertLocalIdentityScope(scope);
    },
  };
}

function readAccountStamp(): string {
  const accounts = getAuthManagerV2();
  const { userId, target, orgId, teamId } = accounts.getActiveIdentity() ?? {};
  return JSON.stringify([
    accounts.getAuthSessionGeneration(),
    accounts.getIdentityVersion(),
    userId,
    target === 'biz',
    orgId,
    teamId,
  ]);
}

export function isCurrent(context: { assertCurrent: () => void }): boolean {
  try {
    context.assertCurrent();
    return true;
  } catch {
    return false;
  }
}
