import * as z from 'zod';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { notebookRequestSchema } from '#shared/knowledge-bases/records.ts';
import { isNotebookListChange, sendNotebookRequest } from './notebook-client/notebook-client.ts';
import { getKnowledgeBaseService } from './service/knowledge-base-service.ts';

const service = getKnowledgeBaseService;

export const knowledgeBaseProcedures = router({
  /** Forwards a request to the notebook service with the user's credentials. */
  notebookRequest: identityProcedure.input(notebookRequestSchema).mutation(async ({ input }) => {
    const answer = await sendNotebookRequest(input);
    if (isNotebookListChange(input)) await service().syncAfterChange();
    return answer;
  }),
  /** Lists the notebooks that the agent can search, with their auto-search flags. */
  list: identityProcedure.query(async () => {
    await service().maybeRecoverFromOwnerMismatch();
    return service().getLocalKnowledgeBases();
  }),
  sync: identityProcedure.mutation(() => service().syncFromRemote()),
  setAutoSearch: identityProcedure
    .input(z.object({ notebookId: z.string(), enabled: z.boolean() }))
    .mutation(({ input }) => service().setAutoSearch(input.notebookId, input.enabled)),
  /** Returns the ids of the sources that match the query. */
  retrieveSourceIds: identityProcedure
    .input(z.object({ notebookId: z.string(), query: z.string().min(1), maxResults: z.int() }))
    .query(({ input: { notebookId, ...request } }) =>
      service().retrieveSourceIdsForNotebookFallback(notebookId, request),
    ),
});
