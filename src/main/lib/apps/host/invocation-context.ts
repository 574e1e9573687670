import path from 'node:path';
import { isInTrash } from '#main/lib/data/chats/chat-records.ts';
import { resolveChatFileContextBySubChatId } from '#main/lib/data/chats/file-context.ts';
import { chatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import type { WorkerIdentity } from '#platform/app-runtime/protocol.ts';
import type { ChatWorkspace } from '#shared/apps/descriptors/host-records.ts';
import type { RuntimeEntityIdentity } from '#shared/apps/descriptors/runtime-entities.ts';
import { AgentCapabilityError, readExactRecord } from '#shared/apps/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import { isDisplayText } from '#shared/apps/structure.ts';
import type { CapabilityContext } from '../runtime/app-runtime.ts';

const maxSessionIdLength = 256;

/** Application code that has called the host. `assertCurrent` throws once it may not do so any more. */
interface Caller {
  readonly assertCurrent: () => void;
}

export type SessionWorkspace = Omit<ChatWorkspace, 'chat'>;

interface SessionAccess {
  /** Runs the work within the session. Throws if the caller may not use it. */
  withSession: <Result>(
    sessionId: string,
    caller: Caller,
    work: (subChatId: string) => Result,
  ) => Promise<Result | null>;
}

/** Returns the folders of a session that application code has asked for. */
export async function readSessionWorkspace(
  input: unknown,
  caller: Caller,
  { withSession }: SessionAccess,
): Promise<SessionWorkspace> {
  const sessionId = readExactRecord(input, ['sessionId'])?.sessionId;
  if (!isDisplayText(sessionId, maxSessionIdLength)) {
    const message = 'Session workspace requires a Session ID';
    throw new AgentCapabilityError('INVALID_REQUEST', message);
  }
  const workspace = await withSession(sessionId, caller, getChatWorkspace);
  if (workspace) return workspace;
  const message = 'Session workspace is not available';
  throw new AgentCapabilityError('NO_ACTIVE_APP_CONTEXT', message);
}

/** Returns the folders of a conversation, or null if it was deleted or has no working folder. */
export function getChatWorkspace(subChatId: string): SessionWorkspace | null {
  const context = resolveChatFileContextBySubChatId(subChatId);
  if (!context?.worktreePath || isInTrash(subChatId)) return null;
  const uploadsDirectory = chatWorkspaces.getChatUploadsDirectoryById(context.chatId);
  return {
    workingDirectory: context.worktreePath,
    managedDirectory: path.dirname(uploadsDirectory),
    uploadsDirectory,
    outputDirectory: context.outputDirectory,
    additionalDirectories: context.additionalDirectories,
  };
}

/** Says which code has registered an agent. */
export interface AgentRegistrationOrigin {
  readonly worker: WorkerIdentity;
  readonly runtimeOrigin: AppScope & {
    readonly packageOperationId: string;
    readonly runtimeEntity: RuntimeEntityIdentity;
  };
}

export function createAgentRegistrationOrigin(
  {
    environment,
    identity,
    runtimeEntity,
    assertCurrent,
  }: Caller &
    Pick<CapabilityContext, 'identity' | 'runtimeEntity'> & {
      readonly environment: 'main' | 'service' | 'ui';
    },
  packageOperationId: string,
): AgentRegistrationOrigin {
  assertCurrent();
  const role = environment === 'main' ? 'app' : environment;
  if (runtimeEntity?.kind !== environment || identity.role !== role) {
    throw new Error('Agent registration requires a matching Main or Service runtime entity');
  }
  const { appId, installationId } = identity;
  return Object.freeze({
    worker: Object.freeze({ ...identity }),
    runtimeOrigin: Object.freeze({ appId, installationId, packageOperationId, runtimeEntity }),
  });
}
