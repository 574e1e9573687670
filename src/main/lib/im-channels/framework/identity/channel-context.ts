import { AsyncLocalStorage } from 'node:async_hooks';
import { randomUUID } from 'node:crypto';
import {
  assertLocalIdentityScope,
  captureLocalIdentityScope,
  getChatIdentityScope,
  runWithChatIdentityScope,
  waitForChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

/** The identity, the start of the channel and the settings that an operation of a channel belongs to. */
export interface IdentityChannelContext {
  scope: LocalIdentityScope;
  channelId: string;
  configRevision: number;
  /** Unique for each context. */
  key: string;
  isCurrent(): boolean;
  /** Runs work as the identity. Throws if the identity, the channel's start or its settings have changed. */
  run<Result>(work: () => Result): Result;
}

const currentContext = new AsyncLocalStorage<IdentityChannelContext>();

/** Returns the scope of the running operation, or else that of the signed-in identity. Throws if it has ended. */
export function requireChannelScope(): LocalIdentityScope {
  const scope = getChatIdentityScope();
  if (!scope) return captureLocalIdentityScope();
  assertLocalIdentityScope(scope);
  return scope;
}

/** Waits while the identity of the running operation is paused. Throws if it has ended. */
export async function whenChannelScopeActive(): Promise<void> {
  const scope = getChatIdentityScope();
  if (scope) await waitForChatIdentityScope(scope);
}

export function captureIdentityChannelContext(
  channelId: string,
  isGenerationCurrent: () => boolean,
  configs: { getRevision: (identityKey: string, channelId: string) => number },
): IdentityChannelContext {
  const scope = requireChannelScope();
  const { identityKey, activationId } = scope;
  const configRevision = configs.getRevision(identityKey, channelId);
  const assertCurrent = (): void => {
    assertLocalIdentityScope(scope);
    if (!isGenerationCurrent()) throw new CodedError('IDENTITY_CHANNEL_GENERATION_STALE');
    if (configs.getRevision(identityKey, channelId) !== configRevision) {
      throw new CodedError('IDENTITY_CHANNEL_CONFIG_STALE');
    }
  };
  const context: IdentityChannelContext = {
    scope,
    channelId,
    configRevision,
    key: JSON.stringify([identityKey, activationId, channelId, configRevision, randomUUID()]),
    isCurrent() {
      try {
        assertCurrent();
        return true;
      } catch {
        return false;
      }
    },
    run(work) {
      assertCurrent();
      return runWithChatIdentityScope(scope, () => currentContext.run(context, work));
    },
  };
  return context;
}

/** Returns the context in which the current operation of the channel runs. */
export function requireIdentityChannelContext(channelId: string): IdentityChannelContext {
  const context = currentContext.getStore();
  if (context?.channelId === channelId) return context;
  throw new CodedError('IDENTITY_CHANNEL_CONTEXT_REQUIRED');
}
