import { realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getCaCertDir } from '#main/lib/config/device-environment/certificates.ts';
import {
  getDeviceUserDataDir,
  getDevizovevDir,
  getDevizovevPath,
  getManagedSkillsDir,
  getPersonalSkillsDir,
  getSlidesTemplatesPath,
} from '#main/lib/data/paths/path-manager.ts';
import { readChatDirectories } from '#main/lib/data/workspaces/chat-directories.ts';
import { chatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { listCommittedLocalFileAttachmentPaths } from '#main/lib/files/attachments/local-file-attachments.ts';
import { activeSkillDirectoryStore } from '#main/lib/extensions/skills/active-skill-directories.ts';
import { reviewAccessRequest } from '#main/lib/permissions/auto-review/auto-review.ts';
import {
  ConversationMap,
  forgetConversation,
  noteRequester,
} from '#main/lib/permissions/conversation-map.ts';
import { askOwner, type GuardedTurn } from '#main/lib/permissions/guarded-turn.ts';
import { runtimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import type { SettledInteraction } from '#main/lib/permissions/interactions/interaction-settlement.ts';
import { permissionModeService } from '#main/lib/permissions/permission-mode-service.ts';
import { getTurnMode } from '#main/lib/permissions/turn-mode.ts';
import { redactProtectedSecrets } from '#main/lib/security/vault/vault.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import type { PermissionMode } from '#shared/chat-session/permission-mode.ts';
import { DEFAULT_TURN_POLICY, isForOthers } from '#shared/chat-session/turn-policy.ts';
import { commandDirectory } from '../registry/relay-protocol.ts';
import { resolveVzxSdkSessionTempDirectory } from './access/runtime-paths.ts';
import type { AskUser, SandboxQuestion } from './ask-user.ts';
import type { PolicyInput } from './build-policy.ts';

type Turn = Pick<GuardedTurn, 'chatId' | 'subChatId' | 'identityScope' | 'policy'>;

/** Knows each conversation's owner and folders. A background command needs them after its turn has ended. */
export class SandboxConversations {
  readonly #turns = new Map<string, Turn>();
  readonly #engineSessions = new ConversationMap<string>();
  readonly #storedResults = new ConversationMap<string>();
  readonly #connectorFiles = new ConversationMap<Set<string>>();

  noteTurn(turn: Turn): void {
    const { chatId, subChatId, identityScope, policy } = turn;
    noteRequester(turn);
    this.#turns.set(subChatId, { chatId, subChatId, identityScope, policy });
  }

  noteEngineSession(subChatId: string, sessionId: string): void {
    this.#engineSessions.set(subChatId, sessionId);
  }

  /** Notes where the conversation's engine stores the results that it has shortened. */
  noteStoredResults(subChatId: string, directory: string): void {
    this.#storedResults.set(subChatId, directory);
  }

  /** Notes a file that a connector has written for the conversation, outside its folders. */
  noteConnectorFile(subChatId: string, file: string): void {
    const files = this.#connectorFiles.get(subChatId) ?? new Set();
    this.#connectorFiles.set(subChatId, files.add(file));
  }

  clear(subChatId: string): void {
    this.#turns.delete(subChatId);
    forgetConversation(subChatId);
  }

  /** Returns the folders that the conversation may use without approval, and those that it must not see. */
  readFolders(
    subChatId: string,
    workspace: string,
  ): Omit<PolicyInput, 'platform' | 'strictReadControl' | 'grants'> {
    const turn = this.#turns.get(subChatId);
    const own =
      turn &&
      runWithChatIdentityScope(turn.identityScope, () => ({
        skills: getPersonalSkillsDir(),
        slidesTemplates: getSlidesTemplatesPath(),
        uploads: chatWorkspaces.getChatUploadsDirectoryById(turn.chatId),
        attached: listCommittedLocalFileAttachmentPaths(subChatId, turn.policy.requester).filter(
          isNoLink,
        ),
        ...readChatDirectories(turn.chatId),
      }));
    const sdkSessionId = this.#engineSessions.get(subChatId);
    const toolOutputs =
      sdkSessionId && resolveVzxSdkSessionTempDirectory({ sdkSessionId, cwd: workspace });
    const present = (paths: (string | null | undefined)[]) => paths.flatMap((entry) => entry || []);
    return {
      homeDirectory: homedir(),
      writableRoots: present([
        workspace,
        own?.outputDirectory,
        own?.uploads,
        ...(own?.additionalDirectories ?? []),
      ]),
      readableRoots: present([
        getManagedSkillsDir(),
        getDevizovevPath(...commandDirectory),
        // The office skills run on Node, which a version manager installs in a hidden folder of the home directory.
        path.dirname(process.execPath),
        // The PDF skill renders pages with a native library.
        path.join(applicationDirectory(), 'node_modules'),
        path.join(applicationDirectory(), 'resources/builtin-templates'),
        // Node programs read the organisation's certificates from here.
        getCaCertDir(),
        own?.skills,
        own?.slidesTemplates,
        toolOutputs,
        this.#storedResults.get(subChatId),
        ...(this.#connectorFiles.get(subChatId) ?? []),
        ...activeSkillDirectoryStore.getDirectories(subChatId),
      ]),
      // Mail programs keep the attachments that one opens in hidden or temporary folders.
      attachedFiles: own?.attached ?? [],
      applicationData: [getDevizovevDir(), getDeviceUserDataDir()],
    };
  }

  /** Returns the permission mode of the conversation's latest turn. */
  getMode(subChatId: string): PermissionMode {
    const { policy = DEFAULT_TURN_POLICY } = this.#turns.get(subChatId) ?? {};
    return getTurnMode(policy, permissionModeService.getState().mode);
  }

  hasFullAccess(subChatId: string): boolean {
    return this.getMode(subChatId) === 'full_access';
  }

  isForGuest(subChatId: string): boolean {
    return this.#turns.get(subChatId)?.policy.requester === 'guest';
  }

  /** Returns whether the conversation's latest turn is for somebody else than the owner. */
  isForOthers(subChatId: string): boolean {
    return isForOthers(this.#turns.get(subChatId)?.policy ?? DEFAULT_TURN_POLICY);
  }

  /** Asks whoever answers the approvals of the conversation's latest turn, or the owner if there is a warning. */
  readonly ask: AskUser = (question, signal) =>
    this.#ask(this.#turns.get(question.subChatId), question, signal);

  /**
   * Returns a function that asks like `ask`, but for the turn that is the latest one now. A background command needs it,
   * because somebody else may have written meanwhile.
   */
  readonly captureAsk = (subChatId: string): AskUser => {
    const turn = this.#turns.get(subChatId);
    return async (question, signal) => {
      const settled = await this.#ask(turn, question, signal);
      const isOthersTurn = this.#turns.get(subChatId)?.policy.requester !== turn?.policy.requester;
      // An approval for the task would serve the others, too.
      return isOthersTurn && settled.scope === 'task' ? { ...settled, scope: 'once' } : settled;
    };
  };

  async #ask(
    turn: Turn | undefined,
    asked: SandboxQuestion,
    signal: AbortSignal,
  ): Promise<SettledInteraction> {
    // A running command holds its real secrets, which neither a card nor the reviewer may see.
    const question = redactProtectedSecrets(asked);
    const { subChatId, toolName, input, description } = question;
    if (!turn) return { approved: false, settlementReason: 'undeliverable' };
    const request = {
      kind: 'permission' as const,
      subChatId,
      toolName,
      toolInput: input,
      isDemanded: description.warning !== undefined,
      // A guest may decide about websites, but not about the owner's files or commands outside the sandbox.
      approvals:
        toolName === 'SandboxNetworkAccess' ? turn.policy.approvals : askOwner(turn.policy),
    };
    const askUser = (details: typeof description) =>
      runtimeInteractionCoordinator.ask({ ...request, surfaceDetails: details }, signal);
    // Protected places, websites and the host's shell always stay the user's decision.
    const isReviewable =
      toolName === 'SandboxFileAccess' &&
      description.warning === undefined &&
      getTurnMode(turn.policy, 'auto_review') === 'auto_review';
    return runWithChatIdentityScope(turn.identityScope, () =>
      isReviewable ? reviewAccessRequest(question, askUser, signal) : askUser(description),
    );
  }
}

/** Whoever may change a link could otherwise choose what the sandbox shows. */
function isNoLink(file: string): boolean {
  try {
    return realpathSync.native(file) === file;
  } catch {
    return false;
  }
}

export const sandboxConversations = new SandboxConversations();
