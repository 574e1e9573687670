import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { expect } from 'vitest';
import { captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { QueryRuntime } from '#main/lib/agent-engines/main-session/query-runtime.ts';
import { createTestEngines, type TestEngines } from '#main/lib/agent-engines/test/engines.ts';
import type { InteractionResponse, PendingInteraction } from '#shared/chat-session/interactions.ts';
import type { PermissionMode } from '#shared/chat-session/permission-mode.ts';
import { silentLogger } from '#shared/logger.ts';
import { SECURITY_POLICY_MODE_DOCUMENTS } from '#shared/profile/security-policy.ts';
import { eventually } from '#test/eventually.ts';
import { DefaultRuntimeInteractionCoordinator } from '../interactions/interaction-coordinator.ts';
import { PendingApprovals } from '../interactions/pending-approvals.ts';
import { ToolConfirmationRegistry } from '../interactions/tool-confirmation-registry.ts';
import { RunningTurn } from '#main/lib/chat-sessions/turns/running-turn.ts';
import { createAgentGuards } from '../agent-guards.ts';
import { SecurityPolicy } from '../policy/security-policy.ts';
import { SessionAutoAllow } from '../session-auto-allow.ts';
import { ToolPermissions } from '../tool-permissions.ts';

type ModelAnswers = Parameters<TestEngines['account']['backend']['models']['arrange']>[0];
type Approval = Extract<InteractionResponse, { kind: 'approval' }>;

export interface GuardedAgent extends TestEngines {
  work: string;
  interactions: DefaultRuntimeInteractionCoordinator;
  approvals: PendingApprovals;
  autoAllow: SessionAutoAllow;
  permissions: ToolPermissions;
  setMode: (mode: PermissionMode) => void;
  /** Has the agent make these calls, one after another, and answers what came of each. */
  call: (
    toolCalls: { name: string; input: Record<string, unknown> }[],
    more?: { mode?: 'agent' | 'plan'; helper?: ModelAnswers },
  ) => { turn: RunningTurn; results: Promise<string[]> };
  /** What waits for the user, as a page reads it that has just been loaded. */
  pending: () => PendingInteraction[];
  /** Answers the oldest question as soon as there is one. */
  answer: (answer?: Partial<Approval>) => Promise<PendingInteraction>;
}

/** The agent of a signed-in user, which has to ask before it does anything. */
export async function createGuardedAgent(): Promise<GuardedAgent> {
  const engines = await createTestEngines();
  const { account, asUser, directory, routes, runtimes } = engines;
  const work = path.join(directory, 'work');
  let mode: PermissionMode = 'request_approval';
  const modes = { getState: () => ({ mode, source: 'user' as const, unavailableModes: [] }) };
  const interactions = new DefaultRuntimeInteractionCoordinator({
    windows: { broadcastToAllWindows: () => {} },
    isRecommendedAutoSelectEnabled: () => true,
    log: silentLogger,
  });
  const approvals = new PendingApprovals({
    interactions,
    confirmations: new ToolConfirmationRegistry(),
    log: silentLogger,
  });
  const autoAllow = new SessionAutoAllow(silentLogger);
  const permissions = new ToolPermissions({
    interactions,
    approvals,
    autoAllow,
    modes,
    policy: new SecurityPolicy({
      documents: () => SECURITY_POLICY_MODE_DOCUMENTS,
      log: silentLogger,
    }),
    isHarmlessTool: async () => false,
    findConnectorTool: (name) =>
      name === 'server__list_0a1b2c3d' ? { serverName: '日程', tool: { name: 'list' } } : undefined,
    language: () => 'en',
  });
  let turn: RunningTurn | undefined;
  const runtime = await asUser(async () =>
    runtimes.startMainSessionQueryRuntime({
      subChatId: 'sub-chat',
      sessionId: 'session-1',
      resume: false,
      cwd: work,
      additionalDirectories: [],
      model: await routes.resolveSessionRoute('sub-chat'),
      agent: createAgentGuards(
        {
          cwd: work,
          getRunningTurn: () => turn,
          // Helpers have gone somewhere else.
          getShellDirectory: async (parent) => (parent === null ? work : directory),
        },
        { permissions, modes, profileHooks: { forAgent: () => ({}) } },
      ),
    }),
  );
  const pending = () => asUser(() => interactions.snapshot('sub-chat'));
  return {
    ...engines,
    work,
    interactions,
    approvals,
    autoAllow,
    permissions,
    setMode: (next) => (mode = next),
    call(toolCalls, { mode: turnMode, helper = [] } = {}) {
      account.backend.models.arrange([{ toolCalls }, ...helper, { text: 'Done.' }]);
      turn = new RunningTurn({
        chatId: 'chat',
        subChatId: 'sub-chat',
        identityScope: captureLocalIdentityScope(),
        mode: turnMode,
      });
      turn.signal.addEventListener('abort', () => {
        void asUser(() => runtimes.terminateMainSessionTurn('sub-chat'));
      });
      return { turn, results: asUser(() => runTurn(runtime)) };
    },
    pending,
    async answer(answer) {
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

async function runTurn(runtime: QueryRuntime): Promise<string[]> {
  const results: string[] = [];
  const uuid = randomUUID();
  const message = { role: 'user' as const, content: 'Go' };
  const turn = runtime.submitTurn({
    hostTurnId: uuid,
    message: { type: 'user', uuid, parent_tool_use_id: null, message },
  });
  for await (const output of turn.output) {
    if (output.type !== 'user' || typeof output.message.content === 'string') continue;
    for (const block of output.message.content) {
      if (block.type === 'tool_result') results.push(JSON.stringify(block.content));
    }
  }
  runtime.completeTurn(turn);
  return results;
}
