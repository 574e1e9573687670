import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { QueryRuntime } from '#main/lib/agent-engines/main-session/query-runtime.ts';
import { createTestEngines, type TestEngines } from '#main/lib/agent-engines/test/engines.ts';
import { RunningTurn, type RunningTurnInput } from '#main/lib/chat-sessions/turns/running-turn.ts';
import { createAgentGuards } from '../agent-guards.ts';
import { createTestPermissions } from './test-permissions.ts';

type ModelAnswers = Parameters<TestEngines['account']['backend']['models']['arrange']>[0];

export interface GuardedAgent extends TestEngines, ReturnType<typeof createTestPermissions> {
  work: string;
  /** Makes the agent issue these calls in order, and returns their results. */
  call: (
    toolCalls: { name: string; input: Record<string, unknown> }[],
    more?: Pick<RunningTurnInput, 'mode' | 'source' | 'policy'> & { subAgent?: ModelAnswers },
  ) => { turn: RunningTurn; results: Promise<string[]> };
}

/** Starts a real agent for a signed-in user in approval mode. */
export async function createGuardedAgent(): Promise<GuardedAgent> {
  const engines = await createTestEngines();
  const { account, asUser, directory, routes, runtimes } = engines;
  const work = path.join(directory, 'work');
  const guards = createTestPermissions();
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
          // The sub-agents' shell is in a different folder.
          getShellDirectory: async (parent) => (parent === null ? work : directory),
        },
        guards,
      ),
    }),
  );
  return {
    ...engines,
    work,
    ...guards,
    call(toolCalls, { subAgent = [], ...facts } = {}) {
      account.backend.models.arrange([{ toolCalls }, ...subAgent, { text: 'Done.' }]);
      turn = new RunningTurn({
        chatId: 'chat',
        subChatId: 'sub-chat',
        identityScope: captureLocalIdentityScope(),
        ...facts,
      });
      turn.signal.addEventListener('abort', () => {
        void asUser(() => runtimes.terminateMainSessionTurn('sub-chat'));
      });
      return { turn, results: asUser(() => runTurn(runtime)) };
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
