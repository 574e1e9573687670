import { getAuthTokenService } from '#main/auth/auth-token-service.ts';
import { getOpenApiBaseUrl } from '#main/auth/api/base-urls.ts';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getNuvikWorkClientHeaders } from '#main/lib/config/product-api/api-config.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import {
  type NotebookRequest,
  notebookServicePath,
  type OwnedNotebookPage,
  ownedNotebookPageSchema,
  type Retrieval,
  retrievalSchema,
  type SharedNotebookPage,
  sharedNotebookPageSchema,
} from '#shared/knowledge-bases/records.ts';
import { createNotebookRequest } from './notebook-request.ts';
import { waitForLomiraNotebookOrgId } from './organization.ts';

const uploadTimeoutMs = 10 * 60_000;

/** The operations of the notebook service that the main process needs itself. */
export interface NotebookClient {
  listNotebooks(request: {
    page: number;
    pageSize: number;
    orgId?: string;
  }): Promise<OwnedNotebookPage>;
  listSharedNotebooks(request: { page: number; pageSize: number }): Promise<SharedNotebookPage>;
  retrieveNotebookContext(
    notebookId: string,
    request: { query: string; topK: number; maxResults: number },
    context: { orgId?: string; userId: string },
  ): Promise<Retrieval>;
}

/** Returns a client that acts for the identity of the running operation, and fails once that has changed. */
export function getKbClient(): NotebookClient {
  return createNotebookClient(sendAsCurrentIdentity);
}

export function createNotebookClient(
  send: (request: NotebookRequest, orgId?: string) => Promise<unknown>,
): NotebookClient {
  return {
    async listNotebooks({ orgId, ...params }) {
      const answer = await send({ method: 'GET', url: '/notebooks', params }, orgId);
      return ownedNotebookPageSchema.parse(answer);
    },
    async listSharedNotebooks(params) {
      const answer = await send({ method: 'GET', url: '/shared-notebooks', params });
      return sharedNotebookPageSchema.parse(answer);
    },
    async retrieveNotebookContext(notebookId, params, { orgId, userId }) {
      const url = `/notebooks/${encodeURIComponent(notebookId)}/retrieve`;
      const answer = await send({ method: 'POST', url, params: { ...params, userId } }, orgId);
      return retrievalSchema.parse(answer);
    },
  };
}

/** Sends a page's request to the notebook service as the signed-in user. */
export async function sendNotebookRequest(request: NotebookRequest): Promise<unknown> {
  requireChatIdentityScope();
  return sendAsCurrentIdentity(request, await waitForLomiraNotebookOrgId());
}

async function sendAsCurrentIdentity(request: NotebookRequest, orgId?: string): Promise<unknown> {
  requireChatIdentityScope();
  const send = createNotebookRequest({
    apiBaseUrl: new URL(notebookServicePath, getOpenApiBaseUrl()).href,
    authTokenService: getAuthTokenService(),
    orgId,
    extraHeaders: getNuvikWorkClientHeaders(),
    ...(request.formData && { timeoutMs: uploadTimeoutMs }),
    // The time-out for the headers would also end a slow upload. Each request has its own time-out.
    fetchImpl: (url, init) =>
      getNetworkRuntime().getFetch()(url, { ...init, dovriRequestTimeoutMs: 0 }),
    log: createCategoryLogger('KnowledgeBase'),
  });
  return send(request);
}

/** Returns whether the request creates, renames or deletes a notebook. */
export function isNotebookListChange({ method, url }: NotebookRequest): boolean {
  return method !== 'GET' && /^\/notebooks(?:\/[^/]+)?$/.test(url);
}
