import path from 'node:path';
import { t } from '#main/lib/desktop/language.ts';
import type { PendingApprovals } from '#main/lib/permissions/interactions/pending-approvals.ts';
import type { ToolConfirmationHandler } from '#main/lib/permissions/interactions/tool-confirmation-registry.ts';
import {
  accessModeOf,
  type AccessSelection,
  type ConfirmationReference,
  pagesConfirmationPresentation,
} from '#shared/pages/access.ts';
import type { TurnRequester } from '#shared/chat-session/turn-policy.ts';
import type { PageRecord } from '#shared/pages/records.ts';
import { PageServiceError } from './errors.ts';
import type { PageAccount } from './page-account.ts';
import type { ContentSettings, PageContent } from './page-content.ts';
import type { PageDirectory } from './page-directory.ts';
import { managedPagesDirectory } from './page-files.ts';
import type { PageService, PublishRequest } from './page-service.ts';
import type { PublishConfirmation } from './publish-confirmation.ts';
import type { PagesAutoPublishPreferenceService } from './publishing-policy.ts';

interface Deps {
  service: PageService;
  directory: PageDirectory;
  account: PageAccount;
  confirmation: PublishConfirmation;
  autoPublish: PagesAutoPublishPreferenceService;
  approvals: Pick<PendingApprovals, 'respond'>;
  getCurrentTurnId: (subChatId: string) => string | undefined;
}

export const pagePolicyActions = ['status', 'decline', 'allow'] as const;

interface PolicyRequest {
  action: (typeof pagePolicyActions)[number];
  requester: TurnRequester;
  chatId: string;
  subChatId: string;
  cwd: string;
  inputRef?: string;
  userInstruction?: string;
  signal: AbortSignal;
}

type Admission = Pick<PublishRequest, 'access' | 'expectedAction' | 'content'>;

/** Decides whether a conversation may publish now, and who may open the page. */
export class PublishAdmission {
  readonly #deps: Deps;
  /** The gateway runs one publish call per conversation at a time, so the conversation identifies it. */
  readonly #admitted = new Map<string, Admission & { turnId: string }>();
  readonly #selections = new Map<string, AccessSelection>();
  /** The conversations whose user has said not to publish, with what they said. */
  readonly #declined = new Map<string, Pick<PolicyRequest, 'inputRef' | 'userInstruction'>>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Applies an action of the agent and returns how the conversation can publish. */
  async apply({ action, requester, chatId, subChatId, cwd, signal, ...said }: PolicyRequest) {
    const { account, directory, autoPublish } = this.#deps;
    if (action !== 'status' && !said.userInstruction?.trim()) {
      throw new PageServiceError('user_instruction must quote what the user said', 400);
    }
    if (action === 'allow' && requester === 'guest') {
      throw new PageServiceError('Only the owner of the task can allow it again', 403);
    }
    if (action === 'decline') this.#declined.set(subChatId, said);
    if (action === 'allow') this.#declined.delete(subChatId);
    const [hosting, { page: entitlements }, page] = await Promise.all([
      account.getHosting(signal),
      account.userInfo(),
      directory.getBySessionId(chatId),
    ]);
    return {
      publish_dir: path.join(cwd, managedPagesDirectory(chatId)),
      reachable_from: hosting.reachableFrom,
      dynamic_pages: hosting.dynamicPages,
      databases: entitlements?.page_database_enabled === true,
      custom_hostnames: entitlements?.custom_hostname === true,
      updates_need_confirmation: !autoPublish.isEnabled(),
      declined: this.#declined.get(subChatId),
      published_url: page?.url,
    };
  }

  /** Checks a publication and asks the user about it. Returns whether it may go ahead. */
  async request(settings: ContentSettings, call: Parameters<ToolConfirmationHandler>[1]) {
    const { service, directory, autoPublish, getCurrentTurnId } = this.#deps;
    const { subChatId } = call;
    const turnId = getCurrentTurnId(subChatId) ?? '';
    this.#admitted.delete(subChatId);
    if (this.#declined.has(subChatId)) {
      throw new PageServiceError('The user has said not to publish from this conversation', 403);
    }
    await service.refreshEnterprisePublishingPolicyWithMode('if-due', 'publish');
    const content = await service.checkPublication(settings);
    const page = await directory.getBySessionId(settings.sessionId);
    if (page?.url && autoPublish.isEnabled()) {
      this.#admitted.set(subChatId, { turnId, content, expectedAction: 'update' });
      return true;
    }
    const payload = {
      presentation: pagesConfirmationPresentation,
      sessionId: settings.sessionId,
      turnId,
      current: readSelection(page),
    };
    const surfaceDetails = await this.#describe(content, page, call.signal);
    try {
      if (!(await call.ask({ surfaceDetails, payload }))) return false;
      // A surface that can only say yes or no chooses no audience. It never makes a page public.
      const access = this.#selections.get(subChatId) ?? (page?.url ? undefined : ownerOnly);
      this.#admitted.set(subChatId, {
        turnId,
        content,
        access,
        expectedAction: page?.url ? 'update' : undefined,
      });
      return true;
    } finally {
      this.#selections.delete(subChatId);
    }
  }

  /** Approves the pending card with the user's choice of who may open the page. */
  async confirm(reference: ConfirmationReference, data: unknown): Promise<void> {
    const { confirmation, approvals } = this.#deps;
    const { access_mode, access_members } = await confirmation.validatePagesConfirmationSelection(
      reference,
      data,
    );
    this.#selections.set(reference.subChatId, {
      accessMode: access_mode,
      accessMembers: access_members,
    });
    const approval = { kind: 'approval', toolUseId: reference.toolCallId, approved: true } as const;
    if (!approvals.respond(approval)) this.#selections.delete(reference.subChatId);
  }

  /** Returns what the user has agreed to for this call, once. Throws if they have not. */
  take(subChatId: string, turnId: string): Admission {
    const admission = this.#admitted.get(subChatId);
    this.#admitted.delete(subChatId);
    if (admission?.turnId === turnId) return admission;
    throw new PageServiceError('The user has not confirmed this publication', 403);
  }

  async #describe({ name, files }: PageContent, page: PageRecord | null, signal: AbortSignal) {
    const { reachableFrom } = await this.#deps.account.getHosting(signal);
    const access = page?.url ? readSelection(page) : ownerOnly;
    return {
      title: t(page?.url ? 'pages.confirm.update' : 'pages.confirm.publish', { name }),
      summary: t(`pages.reach.${reachableFrom}`),
      subject: files.map((file) => file.path).join('\n'),
      // The window's card has a choice in place of this.
      details: access && [
        { name: t('pages.confirm.who'), value: t(`pages.access.${access.accessMode}`) },
      ],
    };
  }
}

const ownerOnly: AccessSelection = { accessMode: 'only_me', accessMembers: [] };

function readSelection(page: PageRecord | null): AccessSelection | undefined {
  const accessMode = page?.url && page.sso ? accessModeOf(page.sso) : undefined;
  return accessMode && { accessMode, accessMembers: page?.sso?.ssoMembers ?? [] };
}
