import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { captureLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { InteractionResponse, PendingInteraction } from '#shared/chat-session/interactions.ts';
import type { PermissionMode } from '#shared/chat-session/permission-mode.ts';
import { DEFAULT_TURN_POLICY } from '#shared/chat-session/turn-policy.ts';
import { silentLogger } from '#shared/logger.ts';
import type { ProfileHttpHooks } from '#shared/profile/schema/hooks.ts';
import { SECURITY_POLICY_MODE_DOCUMENTS } from '#shared/profile/security-policy.ts';
import { eventually } from '#test/eventually.ts';
import type { AutoReviewer } from '../auto-review/auto-reviewer.ts';
import type { GuardedTurn } from '../guarded-turn.ts';
import { ClientApprovals } from '../hooks/client-approvals.ts';
import { ProfileHooks } from '../hooks/profile-hooks.ts';
import { DefaultRuntimeInteractionCoordinator } from '../interactions/interaction-coordinator.ts';
import { PendingApprovals } from '../interactions/pending-approvals.ts';
import { ToolConfirmationRegistry } from '../interactions/tool-confirmation-registry.ts';
import type { ToolSandbox } from '../permission-sandbox.ts';
import { SecurityPolicy } from '../policy/security-policy.ts';
import { findSecretRelease } from '../secret-release.ts';
import { SessionAutoAllow } from '../session-auto-allow.ts';
import { ToolPermissions } from '../tool-permissions.ts';

type Approval = Extract<InteractionResponse, { kind: 'approval' }>;

/** Creates a turn of the signed-in test identity. */
export function createTestTurn(overrides: Partial<GuardedTurn> = {}) {
  const abort = new AbortController();
  const turn: GuardedTurn = {
    chatId: 'chat',
    subChatId: 'sub-chat',
    identityScope: captureLocalIdentityScope(),
    mode: 'agent',
    policy: DEFAULT_TURN_POLICY,
    signal: abort.signal,
    stop: (reason) => abort.abort(reason),
    ...overrides,
  };
  return { ...turn, hostTurnId: randomUUID() };
}

/** Wires up the real permission classes, with a mode and profile hooks that the test controls. */
export function createTestPermissions(
  initialMode: PermissionMode = 'request_approval',
  reviewer?: AutoReviewer,
  sandbox?: ToolSandbox,
) {
  const log = silentLogger;
  let mode = initialMode;
  let hooks: ProfileHttpHooks = {};
  const modes = { getState: () => ({ mode, source: 'user' as const, unavailableModes: [] }) };
  const interactions = new DefaultRuntimeInteractionCoordinator({
    windows: { broadcastToAllWindows: () => {} },
    isRecommendedAutoSelectEnabled: () => true,
    log,
  });
  const confirmations = new ToolConfirmationRegistry();
  const approvals = new PendingApprovals({ interactions, confirmations, log });
  const autoAllow = new SessionAutoAllow();
  const policy = new SecurityPolicy({ documents: () => SECURITY_POLICY_MODE_DOCUMENTS, log });
  const services = { interactions, approvals, confirmations, autoAllow, modes };
  const hookDeps = { hooks: () => hooks, fetch, environment: {}, log };
  const asUser = <Result>(work: () => Result): Result =>
    runWithChatIdentityScope(captureLocalIdentityScope(), work);
  const pending = (): PendingInteraction[] => asUser(() => interactions.snapshot());
  return {
    ...services,
    permissions: new ToolPermissions({
      ...services,
      findSecretRelease,
      policy,
      reviewer,
      sandbox,
      language: () => 'en',
    }),
    profileHooks: new ProfileHooks(hookDeps),
    clientApprovals: new ClientApprovals({
      ...hookDeps,
      isEnabled: () => true,
      getProfileGeneration: () => 1,
    }),
    setMode: (next: PermissionMode): void => void (mode = next),
    setHooks: (next: ProfileHttpHooks): void => void (hooks = next),
    pending,
    /** Waits for a pending interaction, answers the oldest one and returns it. */
    answer: async (answer?: Partial<Approval>): Promise<PendingInteraction> => {
      await eventually(pending).not.toEqual([]);
      const [oldest] = pending();
      const toolUseId = oldest!.interactionKey;
      const response = { kind: 'approval' as const, toolUseId, approved: true, ...answer };
      expect(asUser(() => approvals.respond(response))).toBe(true);
      expect(asUser(() => approvals.respond(response))).toBe(false);
      return oldest!;
    },
  };
}
