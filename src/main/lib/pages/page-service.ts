import type { RefreshMode } from '#main/lib/remote-config/client-config/lanes/module-lane.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AccessSelection } from '#shared/pages/access.ts';
import { type Publication, publicationSchema } from '#shared/pages/records.ts';
import { PageServiceError } from './errors.ts';
import type { PageAccess } from './page-access.ts';
import { type ContentSettings, type PageContent, resolvePageContent } from './page-content.ts';
import { normalizeMigrationSql, type PageDatabases } from './page-databases.ts';
import type { PageDirectory, TargetRequest } from './page-directory.ts';
import { rememberLocalPageOrigin, type WorkSessionRef } from './page-origins.ts';
import {
  domainOf,
  normalizePageDomain,
  normalizePageName,
  type PageTarget,
} from './page-records.ts';
import { pagePath, type PagesClient, parseAnswer } from './pages-client.ts';
import type { PagesPublishingPolicyService } from './publishing-policy.ts';
import type { WorkSessions } from './work-sessions.ts';

export interface PageSwitches {
  isCapabilityOpen: (orgId: string | null) => boolean;
  isSessionReportEnabled: () => boolean;
  isDirectoryPublishEnabled: () => boolean;
}

interface Deps {
  client: PagesClient;
  directory: PageDirectory;
  access: PageAccess;
  databases: PageDatabases;
  workSessions: WorkSessions;
  policy: PagesPublishingPolicyService;
  switches: PageSwitches;
  refreshPolicy: (mode: RefreshMode, reason: string) => Promise<unknown>;
  log: CategoryLogger;
}

export interface PublishRequest
  extends
    ContentSettings,
    Pick<TargetRequest, 'legacySessionIds' | 'workSessionId' | 'expectedAction'> {
  workSessionRef?: WorkSessionRef;
  /** What the user has confirmed. Without it, the files are read now. */
  content?: PageContent;
  /** Who may open the page, as the user has confirmed it. Without it the page keeps its access. */
  access?: AccessSelection;
}

/** Publishes what a task has made, and provides the databases of dynamic pages. */
export class PageService {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  assertPagesAccessible(): void {
    const { switches, client } = this.#deps;
    if (!switches.isCapabilityOpen(client.user?.orgId ?? null)) {
      const message = 'Pages is unavailable for the current organization or profile';
      throw new PageServiceError(message, 403, 'pages-unavailable');
    }
    if (!switches.isSessionReportEnabled()) {
      const message = 'Pages requires desktop Session Management';
      throw new PageServiceError(message, 503, 'pages-session-management-unavailable');
    }
  }

  /** Throws if the publication cannot succeed, so that the user is not asked in vain. Returns its content. */
  async checkPublication(settings: ContentSettings) {
    this.#assertPublishingAllowed();
    return resolvePageContent(settings, this.#deps.switches.isDirectoryPublishEnabled());
  }

  async publish(request: PublishRequest): Promise<Publication> {
    const { directory, client } = this.#deps;
    const appModeId = directory.readSessionMode(request.sessionId, request.legacySessionIds);
    const assertCurrent = client.capturePagesOperation();
    request.signal?.throwIfAborted();
    this.assertPagesAccessible();
    const workSessionId = await this.#resolveWorkSession(request);
    assertCurrent();
    return this.#publishPrepared({ ...request, workSessionId }, appModeId);
  }

  /** Returns the session's page, bound to the work session that publishes it. */
  async resolveBoundSessionTarget(
    request: TargetRequest & { workSessionRef?: WorkSessionRef },
  ): Promise<PageTarget> {
    const { directory, client, workSessions } = this.#deps;
    const { credential, workSessionId, workSessionRef, signal } = request;
    try {
      const { isNew, ...target } = await directory.resolveSessionTarget(request);
      if (!workSessionId) return target;
      if (!isNew) {
        const path = pagePath(target.domain, '/work-session');
        const body = { work_session_id: workSessionId };
        await client.credentialRequest(credential, 'PUT', path, { body, signal });
      }
      credential.assertCurrent();
      if (workSessionRef) rememberLocalPageOrigin(target.pageId, workSessionId, workSessionRef);
      return target;
    } catch (error) {
      if (workSessionId && hasErrorCode(error, 'work-session-not-found')) {
        workSessions.invalidate(workSessionId);
      }
      throw error;
    }
  }

  async provisionDatabase(
    sessionId: string,
    legacySessionIds: readonly string[],
    name?: string,
    signal?: AbortSignal,
    workSessionRef?: WorkSessionRef,
  ): Promise<{ domain: string; state: 'ready' }> {
    const { directory, client, databases, log } = this.#deps;
    const appModeId = directory.readSessionMode(sessionId, legacySessionIds);
    signal?.throwIfAborted();
    this.assertPagesAccessible();
    const session = { sessionId, legacySessionIds, workSessionRef, signal };
    const workSessionId = await this.#resolveWorkSession(session);
    const credential = await client.getPublishCredential(signal, appModeId);
    const { domain } = await this.resolveBoundSessionTarget({
      ...session,
      credential,
      workSessionId,
      category: 'dynamic',
      withDatabase: true,
      pageName: normalizePageName(name),
    });
    signal?.throwIfAborted();
    directory.assertDomainPublishable(credential, domain);
    await databases.ensureDatabaseReady(credential, domain, signal);
    signal?.throwIfAborted();
    log.info('Pages database provisioned', { domain });
    return { domain, state: 'ready' };
  }

  /** Runs SQL on a page's database. A session can change only the database of its own page. */
  async migrateDatabase(given: string, text: string, signal?: AbortSignal, sessionId?: string) {
    const { directory, client, databases, log } = this.#deps;
    const appModeId = sessionId ? directory.readSessionMode(sessionId) : client.appModeId;
    signal?.throwIfAborted();
    this.assertPagesAccessible();
    const sql = normalizeMigrationSql(text);
    const domain = normalizePageDomain(given);
    if (!domain) throw new PageServiceError('The page domain is invalid', 400);
    const credential = await client.getPublishCredential(signal, appModeId);
    if (sessionId) {
      const own = await directory.findSessionPage(credential, sessionId, signal);
      if (!own || domainOf(own) !== domain) {
        const message = 'The domain is not the page of this session';
        throw new PageServiceError(message, 403, 'page-session-mismatch');
      }
    }
    const result = await databases.migrate(credential, domain, sql, signal);
    signal?.throwIfAborted();
    log.info('Pages database migration applied', { domain });
    return result;
  }

  /** Refreshes the organisation's rule about publishing. It never rejects. */
  async refreshEnterprisePublishingPolicyWithMode(mode: RefreshMode, reason: string) {
    const { refreshPolicy, log } = this.#deps;
    try {
      const result = await refreshPolicy(mode, reason);
      log.info('Pages enterprise publishing policy refresh completed', { reason, result });
    } catch (error) {
      log.warn('Pages enterprise publishing policy refresh failed unexpectedly', {
        reason,
        error: errorMessage(error),
      });
    }
  }

  async #publishPrepared(request: PublishRequest, appModeId: string): Promise<Publication> {
    const { client, directory, access } = this.#deps;
    const { signal, access: selection } = request;
    const credential = await client.getPublishCredential(signal, appModeId);
    this.#assertPublishingAllowed();
    const { files, ...content } = request.content ?? (await this.checkPublication(request));
    const encoded = files.map((file) => ({
      path: file.path,
      base64: file.content.toString('base64'),
    }));
    const body = { ...content, files: encoded };
    const { domain } = await this.resolveBoundSessionTarget({
      ...request,
      credential,
      pageName: content.name,
    });
    directory.assertDomainPublishable(credential, domain);
    const isPublic = selection?.accessMode === 'anyone';
    // A restriction goes first, so that the new files are never open to more people than were chosen.
    if (selection && !isPublic) await access.write(credential, domain, selection, signal);
    const path = pagePath(domain, '/deployments');
    const answer = await client.credentialRequest(credential, 'POST', path, { body, signal });
    const publication = parseAnswer(publicationSchema, answer, 'publication');
    if (isPublic) await access.ensurePublicPageAccess(credential, domain, signal);
    return publication;
  }

  async #resolveWorkSession(
    request: Pick<PublishRequest, 'sessionId' | 'workSessionRef' | 'workSessionId' | 'signal'>,
  ): Promise<string | undefined> {
    const { sessionId, workSessionRef, workSessionId, signal } = request;
    if (!workSessionRef) return workSessionId;
    return this.#deps.workSessions.prepareWorkSession(sessionId, workSessionRef, signal);
  }

  #assertPublishingAllowed(): void {
    const { policy, client } = this.#deps;
    if (policy.isPublishingAllowed(client.user?.orgId ?? null)) return;
    throw new PageServiceError(
      'The organization does not allow publishing',
      403,
      'pages-unavailable',
    );
  }
}
