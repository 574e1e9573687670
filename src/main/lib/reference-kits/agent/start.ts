import { existsSync, realpathSync } from 'node:fs';
import { assertLocalIdentityScope, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { registerAgentExtension } from '#main/lib/agent-engines/profile-runtime/agent-extension.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { getReferenceKitsPath } from '#main/lib/data/paths/path-manager.ts';
import { getSubChatSessionInfo } from '#main/lib/data/session-history/sub-chat-session-info.ts';
import { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import { executionEnvironmentStore } from '#main/lib/host-tools/shell/execution-environment-store.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { REFERENCE_KIT_MENTION_KIND } from '#shared/reference-kits/mentions.ts';
import { isEcommerceTask } from '#main/lib/industry-editions/ecommerce.ts';
import {
  type EditContext,
  isKitEnvironment,
  type KitEnvironment,
  ReferenceKitEditSessions,
} from '../editing/edit-sessions.ts';
import { ReferenceKitEditError } from '../editing/errors.ts';
import { getReferenceKitRepository } from '../repositories.ts';
import { createReferenceKitTool } from './kit-tool.ts';
import { resolveReferenceKitMention } from './mentions.ts';
import { listSelectedPaths } from './selected-paths.ts';

/** Lets the agents of the e-commerce edition read, make and change reference kits, until disposed. */
export function startReferenceKitTools(): Dispose {
  const { sessions } = getChatSessions();
  const edits = new ReferenceKitEditSessions({
    now: Date.now,
    isEcommerceTask,
    resolveContext,
    getRepository: getReferenceKitRepository,
  });
  const disposals = [
    BuiltinToolRegistry.getInstance().registerTool(
      createReferenceKitTool({
        getRepository: getReferenceKitRepository,
        edits,
        isVisible: ({ sourceChatId: chatId, subChatId }) => isEcommerceTask({ chatId, subChatId }),
        getEnvironment: (call) => getTurnEnvironment(call, sessions),
        listSelectedPaths,
      }),
    ),
    registerAgentExtension({
      id: 'reference-kits',
      referenceMentionKinds: [REFERENCE_KIT_MENTION_KIND],
      isScopeActive: (_scope, context) => isEcommerceTask(context),
      canReadFile: (file, context) => isKitFile(file) && isEcommerceTask(context),
      resolveReference: (mention, { subChatId }) => {
        const turn = sessions.getRunningTurn(subChatId);
        const isCurrent = (): boolean =>
          sessions.getRunningTurn(subChatId) === turn && !turn?.signal.aborted;
        return resolveReferenceKitMention(mention, getReferenceKitRepository, isCurrent);
      },
    }),
  ];
  return () => disposeAll(disposals);
}

function isKitFile(file: string): boolean {
  const root = getReferenceKitsPath();
  return existsSync(root) && isPathInside(realpathSync(root), file);
}

/** Returns where the commands of the calling turn run, or undefined once the turn is over. */
export function getTurnEnvironment(
  {
    chatId,
    subChatId,
    turnId,
    signal,
  }: Pick<HostToolCall, 'chatId' | 'signal' | 'subChatId' | 'turnId'>,
  sessions: Pick<ReturnType<typeof getChatSessions>['sessions'], 'getRunningTurn'>,
): KitEnvironment | undefined {
  const turn = sessions.getRunningTurn(subChatId);
  const isCalling = turn?.chatId === chatId && turn.hostTurnId === turnId && !turn.signal.aborted;
  if (!isCalling || signal.aborted) return undefined;
  const environment = executionEnvironmentStore.getForTurn(subChatId, turnId);
  return isKitEnvironment(environment) ? environment : undefined;
}

function resolveContext(
  { subChatId }: { subChatId: string },
  executionEnv: KitEnvironment,
): EditContext {
  const identityScope = requireChatIdentityScope();
  const workspace = getSubChatSessionInfo(subChatId)?.cwd;
  if (!workspace) {
    throw new ReferenceKitEditError('denied', { message: 'The task has no folder for the draft.' });
  }
  const assertActive = (): void => assertLocalIdentityScope(identityScope);
  return { executionEnv, workspace, identityScope, assertActive };
}
