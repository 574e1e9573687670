import { findChatIdOfSubChat } from '#main/lib/data/workspaces/chat-directories.ts';
import type { PendingApprovals } from '#main/lib/permissions/interactions/pending-approvals.ts';
import { CodedError } from '#shared/errors.ts';
import {
  cloudConfirmationDataSchema,
  cloudConfirmationMemberQuerySchema,
  type ConfirmationReference,
  listAllowedModes,
  pagesConfirmationPresentation,
} from '#shared/pages/access.ts';
import type { PageAccount } from './page-account.ts';
import type { PagesClient } from './pages-client.ts';

interface Deps {
  client: PagesClient;
  account: Pick<PageAccount, 'getAccessRights' | 'searchMembers'>;
  approvals: Pick<PendingApprovals, 'getPendingApprovalForDecision' | 'getPendingApprovalSignal'>;
  getCurrentTurnId: (subChatId: string) => string | undefined;
}

/** Answers the requests of the card that asks who may open a page, for as long as that card is pending. */
export class PublishConfirmation {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns a check to call after every wait. It does not say which of its conditions has failed. */
  captureConfirmation({ toolCallId, subChatId, sessionId, turnId }: ConfirmationReference) {
    const { client, approvals, getCurrentTurnId } = this.#deps;
    const assertCurrent = client.capturePagesOperation();
    const signal = approvals.getPendingApprovalSignal(toolCallId);
    const isPending = (): boolean => {
      const approval = approvals.getPendingApprovalForDecision(toolCallId);
      return (
        signal?.aborted === false &&
        signal === approvals.getPendingApprovalSignal(toolCallId) &&
        approval?.subChatId === subChatId &&
        approval.kind === 'confirmation' &&
        approval.payload?.presentation === pagesConfirmationPresentation &&
        findChatIdOfSubChat(subChatId) === sessionId &&
        getCurrentTurnId(subChatId) === turnId
      );
    };
    const check = (): void => {
      try {
        assertCurrent();
      } catch {
        refuse();
      }
      if (!isPending()) refuse();
    };
    check();
    return check;
  }

  async loadPagesConfirmationContext(check: () => void) {
    const rights = await this.#deps.account.getAccessRights().finally(check);
    const { user } = this.#deps.client;
    if (!user?.id.trim()) refuse();
    const owner = {
      userId: user.id,
      userName: user.name || user.email || user.id,
      avatar: user.avatarUrl,
    };
    return { ...rights, owner, organizationName: user.orgName ?? undefined };
  }

  async readPagesConfirmationMembers(request: ConfirmationReference & { query: unknown }) {
    const check = this.captureConfirmation(request);
    const query = cloudConfirmationMemberQuerySchema.safeParse(request.query).data ?? refuse();
    const { canAccessControl } = await this.loadPagesConfirmationContext(check);
    if (!canAccessControl) refuse();
    return this.#deps.account.searchMembers(query).finally(check);
  }

  async validatePagesConfirmationSelection(request: ConfirmationReference, data: unknown) {
    const check = this.captureConfirmation(request);
    const selection = cloudConfirmationDataSchema.safeParse(data).data ?? refuse();
    const context = await this.loadPagesConfirmationContext(check);
    const { access_mode: mode, access_members: members } = selection;
    // The owner always has access, so a list of members names others, each once.
    const others = new Set(members.filter((id) => id !== context.owner.userId));
    const areMembersValid =
      others.size === members.length && others.size > 0 === (mode === 'members');
    if (!listAllowedModes(context).includes(mode) || !areMembersValid) refuse();
    return selection;
  }
}

function refuse(): never {
  throw new CodedError('page-confirmation-invalid');
}
