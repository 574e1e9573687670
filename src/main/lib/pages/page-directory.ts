import { assertChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { type PageCategory, type PageRecord, pageRecordSchema } from '#shared/pages/records.ts';
import { deletionInProgressError, hasStatus, PageServiceError } from './errors.ts';
import {
  domainOf,
  normalizePageDomain,
  pageIdOf,
  type PageTarget,
  pageTargetFromResponse,
  unwrapPageList,
} from './page-records.ts';
import { pagePath, type PagesClient, parseAnswer, type PublishCredential } from './pages-client.ts';

interface Deps {
  client: PagesClient;
  getModeOfNamespace: (namespace: string) => string;
  log: CategoryLogger;
}

export interface TargetRequest {
  credential: PublishCredential;
  sessionId: string;
  /** Other ids under which the session may have published before. */
  legacySessionIds?: readonly string[];
  category: PageCategory;
  withDatabase?: boolean;
  pageName: string;
  /** Fails the request if the page has appeared or disappeared since the user agreed. */
  expectedAction?: 'create' | 'update';
  workSessionId?: string;
  signal?: AbortSignal;
}

/** What is known about the pages of one identity in one app mode. */
interface OwnerState {
  targets: Map<string, PageTarget>;
  missingUntil: Map<string, number>;
  deleting: Set<string>;
}

const missingMarkMs = 30_000;
export const listPageSize = 100;

/** Finds, creates and deletes pages, and remembers which session has which. */
export class PageDirectory {
  readonly #client: PagesClient;
  readonly #log: CategoryLogger;
  readonly #owners = new Map<string, OwnerState>();
  readonly #getModeOfNamespace: Deps['getModeOfNamespace'];

  constructor({ client, getModeOfNamespace, log }: Deps) {
    this.#getModeOfNamespace = getModeOfNamespace;
    this.#client = client;
    this.#log = log;
  }

  /** Returns the app mode of a session. Throws if it, or one of its legacy ids, belongs to another identity. */
  readSessionMode(sessionId: string, legacySessionIds: readonly string[] = []): string {
    for (const id of legacySessionIds) assertChatIdentityAccess(id);
    const namespace = getChatRow(sessionId)?.sessionNamespace;
    return namespace === undefined ? this.#client.appModeId : this.#getModeOfNamespace(namespace);
  }

  /** Returns the page of a task in the current app mode, if it has one. */
  async getBySessionId(sessionId: string): Promise<PageRecord | null> {
    const appModeId = this.readSessionMode(sessionId);
    if (appModeId !== this.#client.appModeId) return null;
    const credential = await this.#client.getPublishCredential(undefined, appModeId);
    const { targets, missingUntil } = this.#stateOf(credential);
    if (!targets.has(sessionId) && (missingUntil.get(sessionId) ?? 0) > Date.now()) return null;
    missingUntil.delete(sessionId);
    const page = await this.findSessionPage(credential, sessionId);
    if (!page) missingUntil.set(sessionId, Date.now() + missingMarkMs);
    return page;
  }

  /** Asks the service for the page of a session, whatever an earlier lookup has found. */
  async findSessionPage(credential: PublishCredential, sessionId: string, signal?: AbortSignal) {
    const domain = this.#stateOf(credential).targets.get(sessionId)?.domain;
    const pageId = pageIdOf(sessionId);
    const path = domain ? pagePath(domain) : `page/by-page-id/${pageId}`;
    try {
      const page = await this.#client.credentialRequest(credential, 'GET', path, { signal });
      return parseAnswer(pageRecordSchema.nullable(), page, 'page');
    } catch (error) {
      if (!hasStatus(error, 404)) throw error;
      const pages = unwrapPageList(await this.readList(credential, 1, signal));
      return pages.find((page) => domainOf(page) === domain || page.page_id === pageId) ?? null;
    }
  }

  readList(credential: PublishCredential, number: number, signal?: AbortSignal): Promise<unknown> {
    const path = `page?page_number=${number}&page_size=${listPageSize}`;
    return this.#client.credentialRequest(credential, 'GET', path, { signal });
  }

  /** Returns the session's page, after creating it if there is none. */
  async resolveSessionTarget(request: TargetRequest): Promise<PageTarget & { isNew: boolean }> {
    const { credential, sessionId, legacySessionIds = [], expectedAction, signal } = request;
    let existing: PageRecord | null = null;
    for (const id of [sessionId, ...legacySessionIds]) {
      existing ??= await this.findSessionPage(credential, id, signal);
    }
    if (expectedAction && expectedAction !== (existing ? 'update' : 'create')) {
      throw new PageServiceError('The page has changed since publishing was confirmed', 409);
    }
    const page = existing ?? (await this.#create(request));
    const target = pageTargetFromResponse(page, pageIdOf(sessionId), request.category);
    const { targets, missingUntil } = this.#stateOf(credential);
    targets.set(sessionId, target);
    missingUntil.delete(sessionId);
    return { ...target, isNew: !existing };
  }

  assertDomainPublishable(credential: PublishCredential, domain: string): void {
    if (this.#stateOf(credential).deleting.has(domain)) throw deletionInProgressError();
  }

  async delete(given: string): Promise<{ ownerKey: string }> {
    const domain = normalizePageDomain(given);
    if (!domain) throw new PageServiceError('The page domain is invalid', 400);
    const credential = await this.#client.getPublishCredential();
    const { targets, deleting } = this.#stateOf(credential);
    const startedAt = Date.now();
    deleting.add(domain);
    try {
      await this.#client.credentialRequest(credential, 'DELETE', pagePath(domain));
    } catch (error) {
      deleting.delete(domain);
      this.#log.warn('Pages page deletion failed', { domain, error: errorMessage(error) });
      throw error;
    }
    for (const [sessionId, target] of targets) {
      if (target.domain === domain) targets.delete(sessionId);
    }
    this.#log.info('Pages page deletion accepted', { domain, durationMs: Date.now() - startedAt });
    return { ownerKey: credential.ownerKey };
  }

  async #create({ credential, signal, ...request }: TargetRequest): Promise<PageRecord> {
    const body = {
      page_id: pageIdOf(request.sessionId),
      name: request.pageName,
      category: request.category,
      with_database: request.withDatabase,
      work_session_id: request.workSessionId,
    };
    const answer = await this.#client.credentialRequest(credential, 'POST', 'page', {
      body,
      signal,
    });
    const page = parseAnswer(pageRecordSchema, answer, 'page');
    // The service may hand out the domain of a deleted page again.
    this.#stateOf(credential).deleting.delete(domainOf(page));
    return page;
  }

  #stateOf({ ownerKey }: PublishCredential): OwnerState {
    const state: OwnerState = this.#owners.get(ownerKey) ?? {
      targets: new Map(),
      missingUntil: new Map(),
      deleting: new Set(),
    };
    this.#owners.set(ownerKey, state);
    return state;
  }
}
