import { ConversationMap } from '#main/lib/permissions/conversation-map.ts';
import { readInteractionDenial } from '#main/lib/permissions/interactions/tool-denial.ts';
import type { PermissionModeState } from '#shared/chat-session/permission-mode.ts';
import type { Translator } from '#shared/locale/translate.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AskUser } from '../ask-user.ts';
import type { SandboxPolicy } from '../../shell/sandbox-policy.ts';
import { type AccessJudgement, judgeAccess, judgePath } from './access-judgement.ts';
import {
  type AccessDecision,
  type AccessRequest,
  allowDecision,
  type AuthorizationSource,
  denyDecision,
  isReading,
  requestedPath,
} from './access-request.ts';
import { describeAccess } from './describe-access.ts';
import { type AccessGrant, SessionGrantStore } from './grant-store.ts';
import { cancelledReason, PendingReadApprovals } from './pending-read-approvals.ts';

interface Deps {
  ask: AskUser;
  clearHostShellGrants: (subChatId: string) => void;
  t: Translator;
  log: CategoryLogger;
}

export interface AccessArguments {
  subChatId: string;
  request: AccessRequest;
  policy: SandboxPolicy;
  permissionModeState: Pick<PermissionModeState, 'mode'>;
  signal: AbortSignal;
  /** The running command that has met the path. */
  command?: string;
  /** The agent's own words on why it needs the path. */
  justification?: string;
  /** Set if a failed command will be run again. An allowed write is then handed to the next execution. */
  retry?: { isValid?: () => boolean };
}

type RetryWrite = AccessGrant & { isValid?: () => boolean };

/** Answers requests for paths outside a sandbox's policy, from earlier approvals, the mode or the user. */
export class VzxAccessBroker {
  readonly #deps: Deps;
  readonly #grantStore = new SessionGrantStore({ coversContents: true });
  // One sensitive folder may hold another, which needs an approval of its own.
  readonly #sensitiveReadGrants = new SessionGrantStore({ coversContents: false });
  readonly #sensitiveWriteGrants = new SessionGrantStore({ coversContents: false });
  readonly #pendingReadApprovals = new PendingReadApprovals();
  readonly #autoApprovedRetryWrites = new ConversationMap<RetryWrite[]>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async requestAccess(args: AccessArguments): Promise<AccessDecision> {
    const { request, policy, signal, permissionModeState } = args;
    if (signal.aborted) return denyDecision(request, cancelledReason, 'cancelled');
    if (request.operation === 'rename') return this.#decide(args, judgeRename(request, policy));
    const judgement = judgeAccess(request, policy);
    const isPlainRead =
      request.operation === 'read' &&
      request.objectType === 'file' &&
      judgement.decision !== 'prompt' &&
      judgement.decision !== 'forbidden';
    if (permissionModeState.mode !== 'restricted_access' || !isPlainRead) {
      return this.#decide(args, judgement);
    }
    return this.#pendingReadApprovals.request(args, (shared) =>
      this.#decide({ ...args, signal: shared }, judgement),
    );
  }

  /** Returns an allow decision if an approval for the whole conversation covers the request. */
  reuseSessionApproval(subChatId: string, request: AccessRequest): AccessDecision | null {
    const { operation, executionId } = request;
    const path = requestedPath(request);
    if (!path || !isReusable(request)) return null;
    if (!this.#storeFor(request).canReuse(subChatId, path, operation)) return null;
    const fields = { subChat: subChatId.slice(-8), executionId, operation, path };
    this.#deps.log.info('Reused session runtime file access approval', fields);
    return allowDecision(request, 'session');
  }

  /** Records an ordinary path that the user has approved for the conversation on another card. */
  addSessionGrant(subChatId: string, grant: AccessGrant): void {
    this.#grantStore.add(subChatId, grant);
  }

  listSessionGrants(subChatId: string): AccessGrant[] {
    return this.#stores.flatMap((store) => store.list(subChatId));
  }

  /** Returns the writable paths of the next execution. Those approved for a retry are returned only once. */
  getApprovedWriteCapabilities(subChatId: string): AccessGrant[] {
    const retries = this.#autoApprovedRetryWrites.get(subChatId) ?? [];
    this.#autoApprovedRetryWrites.delete(subChatId);
    const capabilities = [
      ...this.#grantStore.getWritableCapabilities(subChatId),
      ...this.#sensitiveWriteGrants.getWritableCapabilities(subChatId),
      ...retries.filter(({ isValid }) => isValid?.() ?? true),
    ];
    return [...new Map(capabilities.map((capability) => [capability.path, capability])).values()];
  }

  clearSessionApprovals(subChatId: string): void {
    this.#deps.clearHostShellGrants(subChatId);
    this.#pendingReadApprovals.clear(subChatId);
    for (const store of this.#stores) store.clear(subChatId);
    this.#autoApprovedRetryWrites.delete(subChatId);
    const fields = { subChat: subChatId.slice(-8) };
    this.#deps.log.info('Cleared session runtime file access approvals', fields);
  }

  async #decide(args: AccessArguments, judgement: AccessJudgement): Promise<AccessDecision> {
    const { subChatId, request, permissionModeState, retry } = args;
    if (judgement.decision === 'forbidden')
      return denyDecision(request, judgement.reason, 'policy');
    if (judgement.decision === 'allow') return allowDecision(request, 'policy');
    const isOrdinary =
      judgement.decision === 'default' && !request.sensitiveRead && !request.sensitiveWrite;
    const decision =
      this.reuseSessionApproval(subChatId, request) ??
      (isOrdinary && permissionModeState.mode === 'full_access'
        ? allowDecision(request, 'permission-mode')
        : await this.#ask(args, isOrdinary));
    if (retry && decision.decision === 'allow' && !isReading(request.operation)) {
      const known = this.#autoApprovedRetryWrites.get(subChatId) ?? [];
      this.#autoApprovedRetryWrites.set(subChatId, [...known, { ...toGrant(request), ...retry }]);
    }
    return decision;
  }

  async #ask(args: AccessArguments, isOrdinary: boolean): Promise<AccessDecision> {
    const { subChatId, request, command, justification, signal } = args;
    const details = { justification, isOrdinary, isReusable: isReusable(request) };
    const resolution = await this.#deps.ask(
      {
        subChatId,
        toolName: 'SandboxFileAccess',
        input: { path: requestedPath(request), operation: request.operation, command },
        description: describeAccess(request, details, this.#deps.t),
      },
      signal,
    );
    const denial = readInteractionDenial(resolution);
    if (denial) {
      const source = denialSources[resolution.settlementReason] ?? 'policy';
      return denyDecision(request, denial.message, source, denial.reasonCode);
    }
    if (resolution.scope === 'task' && details.isReusable) {
      this.#storeFor(request).add(subChatId, toGrant(request));
    }
    return allowDecision(request, 'user');
  }

  #storeFor({ sensitiveRead, sensitiveWrite }: AccessRequest): SessionGrantStore {
    if (sensitiveWrite) return this.#sensitiveWriteGrants;
    return sensitiveRead ? this.#sensitiveReadGrants : this.#grantStore;
  }

  get #stores(): SessionGrantStore[] {
    return [this.#grantStore, this.#sensitiveReadGrants, this.#sensitiveWriteGrants];
  }
}

const denialSources: Partial<Record<string, AuthorizationSource>> = {
  resolved: 'user',
  'timed-out': 'timeout',
  cancelled: 'cancelled',
};

function isReusable({ operation }: AccessRequest): boolean {
  return operation !== 'delete' && operation !== 'rename';
}

function toGrant(request: AccessRequest): AccessGrant {
  const access = isReading(request.operation) ? 'readonly' : 'readwrite';
  return { path: requestedPath(request), access };
}

/** A rename changes two paths, so the stricter of their judgements applies. */
function judgeRename(request: AccessRequest, policy: SandboxPolicy): AccessJudgement {
  const judgements = [requestedPath(request), request.targetPath]
    .flatMap((path) => path ?? [])
    .map((path) => judgePath(policy, path, false));
  const order = ['forbidden', 'prompt', 'default', 'allow'];
  return judgements.toSorted((a, b) => order.indexOf(a.decision) - order.indexOf(b.decision))[0]!;
}
